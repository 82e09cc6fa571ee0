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
import { useWorkspace } from '../workspaceContext.ts';
import { ColorField } from './LookFields.tsx';
import styles from './PropertyPanel.module.css';

/** They work on the chosen cells. */
export function TableFields() {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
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
          onClick={() => change({ action: 'delete-rows' })}
        />
        <IconButton
          icon={Columns2}
          size="sm"
          label={t('table.deleteColumns')}
          onClick={() => change({ action: 'delete-columns' })}
        />
        <IconButton
          icon={TableCellsMerge}
          size="sm"
          label={t('table.merge')}
          onClick={() => change({ action: 'merge-cells' })}
        />
        <IconButton
          icon={TableCellsSplit}
          size="sm"
          label={t('table.split')}
          onClick={() => change({ action: 'split-cells' })}
        />
      </div>
      <ColorField
        label={t('table.cellColor')}
        color="#FFFFFF"
        onChange={(backgroundColor) => change({ action: 'change-cells', payload: { backgroundColor } })}
      />
    </>
  );
}
