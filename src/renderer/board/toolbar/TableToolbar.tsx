import {
  BetweenHorizontalStart,
  BetweenVerticalStart,
  Bold,
  CopyPlus,
  Lock,
  type LucideIcon,
  TableCellsMerge,
  TableCellsSplit,
  TableColumnsSplit,
  TableRowsSplit,
  Trash2,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { TableCommand } from '../../../shared/board/table/tableCommands.ts';
import {
  cellIndex,
  contains,
  EMPTY_CELL,
  MAX_TABLE_COLUMNS,
  MAX_TABLE_ROWS,
  rectOf,
  type TableModel,
  type TableSelection,
} from '../../../shared/board/table/tableModel.ts';
import { readableTextColorOn } from '../nodes/colors.ts';
import { ColorButton, FontSizeField, TextAlignButton } from './controls.tsx';
import styles from './NodeToolbar.module.css';
import { NodeDangerButton, NodeIconButton } from './nodeButtons.tsx';

interface TableToolbarProps {
  locked: boolean;
  table: TableModel;
  selection: TableSelection | null;
  onChange: (command: TableCommand) => void;
  onDuplicate?: () => void;
  onDelete: () => void;
  onToggleLock?: () => void;
}

export function TableToolbar({ locked, table, selection, onChange, ...actions }: TableToolbarProps) {
  const { t } = useTranslation('canvas');
  const { onDuplicate, onDelete, onToggleLock } = actions;
  const hasDuplicate = onDuplicate !== undefined;
  const hasToggleLock = onToggleLock !== undefined;
  const tableSettings = selection && <TableSettings table={table} selection={selection} onChange={onChange} />;
  return (
    <>
      {!locked && tableSettings}
      {hasDuplicate && (
        <NodeIconButton icon={CopyPlus} label={t('actions.duplicate')} shortcut="Mod+D" onClick={onDuplicate} />
      )}
      {hasToggleLock && (
        <NodeIconButton
          icon={Lock}
          label={t(locked ? 'nodeToolbar.unlock' : 'nodeToolbar.lock')}
          shortcut="Mod+Shift+L"
          pressed={locked}
          onClick={onToggleLock}
        />
      )}
      <NodeDangerButton
        icon={Trash2}
        // While cells are selected, the Delete key only clears them.
        label={t(locked ? 'nodeToolbar.unlockFirst' : selection ? 'table.deleteTable' : 'delete')}
        {...(!locked && !selection && { shortcut: 'Delete' })}
        aria-disabled={locked}
        onClick={() => !locked && onDelete()}
      />
    </>
  );
}

type SettingsProps = Pick<TableToolbarProps, 'table' | 'onChange'> & { selection: TableSelection };

function TableSettings({ table, selection, onChange }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const { row, column, endRow, endColumn } = selection;
  const cell = table.cells[cellIndex(table, row, column)] ?? EMPTY_CELL;
  const isRange = endRow > row || endColumn > column;
  const isMerged = table.merges.some((merge) => contains(rectOf(merge), selection));
  const change = (payload: Partial<typeof cell>) => onChange({ action: 'change-cells', payload });
  const [rowCount, columnCount] = [endRow - row + 1, endColumn - column + 1];
  const buttons: readonly (readonly [LucideIcon, string, TableCommand, isPossible: boolean])[] = [
    [
      BetweenHorizontalStart,
      t('table.insertRow'),
      { action: 'insert-row', payload: { position: 'after' } },
      table.rows < MAX_TABLE_ROWS,
    ],
    [
      BetweenVerticalStart,
      t('table.insertColumn'),
      { action: 'insert-column', payload: { position: 'after' } },
      table.columns < MAX_TABLE_COLUMNS,
    ],
    // A table keeps at least one row and one column.
    [TableRowsSplit, t('table.deleteRows'), { action: 'delete-rows' }, rowCount < table.rows],
    [TableColumnsSplit, t('table.deleteColumns'), { action: 'delete-columns' }, columnCount < table.columns],
  ];
  return (
    <span className={styles.cells} data-board-table-settings>
      <FontSizeField value={cell.fontSize} onChange={(fontSize) => change({ fontSize })} />
      <NodeIconButton
        icon={Bold}
        label={t('style.bold')}
        shortcut="Mod+B"
        pressed={cell.fontWeight >= 600}
        onClick={() => change({ fontWeight: cell.fontWeight >= 600 ? 400 : 700 })}
      />
      <TextAlignButton value={cell.textAlign} onChange={(textAlign) => change({ textAlign })} />
      <ColorButton
        label={t('style.textColour')}
        of="letters"
        value={cell.textColor}
        none={t('style.themeColour')}
        shownWithout={readableTextColorOn(cell.backgroundColor) || 'var(--sorn-ink)'}
        onPick={(textColor) => change({ textColor })}
      />
      <ColorButton
        label={t('style.background')}
        value={cell.backgroundColor}
        none={t('style.noColour')}
        onPick={(backgroundColor) => change({ backgroundColor })}
      />
      <span className={styles.line} />
      {buttons.map(([icon, label, command, isPossible]) => (
        <NodeIconButton
          key={label}
          icon={icon}
          label={label}
          aria-disabled={!isPossible}
          onClick={() => onChange(command)}
        />
      ))}
      {isRange && (
        <NodeIconButton
          icon={isMerged ? TableCellsSplit : TableCellsMerge}
          label={t(isMerged ? 'table.split' : 'table.merge')}
          onClick={() => onChange({ action: isMerged ? 'split-cells' : 'merge-cells' })}
        />
      )}
      <span className={styles.line} />
    </span>
  );
}
