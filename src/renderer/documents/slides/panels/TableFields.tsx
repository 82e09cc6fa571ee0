import {
  BetweenHorizontalEnd,
  BetweenVerticalEnd,
  Columns2,
  Rows2,
  TableCellsMerge,
  TableCellsSplit,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../ui/index.ts';
import { useEditor, useWorkspace } from '../workspaceContext.ts';
import { ColorField } from './LookFields.tsx';
import styles from './PropertyPanel.module.css';

/** They work on the chosen cells. Without any, nobody can say which rows would be deleted. */
export function TableFields() {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
  const { cells } = useEditor((state) => state);
  const change = editor.changeTable;
  const insert = { position: 'after', trackSizing: 'copy' } as const;
  return (
    <>
      <div className={styles.actions}>
        <IconButton
          icon={BetweenHorizontalEnd}
          size="sm"
          label={t('table.rowBelow')}
          onClick={() => change({ action: 'insert-row', payload: insert })}
        />
        <IconButton
          icon={BetweenVerticalEnd}
          size="sm"
          label={t('table.columnRight')}
          onClick={() => change({ action: 'insert-column', payload: insert })}
        />
        <IconButton
          icon={Rows2}
          size="sm"
          label={t('table.deleteRows')}
          disabled={!cells}
          onClick={() => change({ action: 'delete-rows' })}
        />
        <IconButton
          icon={Columns2}
          size="sm"
          label={t('table.deleteColumns')}
          disabled={!cells}
          onClick={() => change({ action: 'delete-columns' })}
        />
        <IconButton
          icon={TableCellsMerge}
          size="sm"
          label={t('table.merge')}
          disabled={!cells}
          onClick={() => change({ action: 'merge-cells' })}
        />
        <IconButton
          icon={TableCellsSplit}
          size="sm"
          label={t('table.split')}
          disabled={!cells}
          onClick={() => change({ action: 'split-cells' })}
        />
      </div>
      {!cells && <p className={styles.quiet}>{t('table.chooseCell')}</p>}
      <ColorField
        label={t('table.cellColor')}
        color="#FFFFFF"
        onChange={(backgroundColor) => change({ action: 'change-cells', payload: { backgroundColor } })}
      />
    </>
  );
}
