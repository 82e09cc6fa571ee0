/** Pastes cells into a table. */
import type { TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { normalizeTableSelection, type TableModel, type TableRect } from '../../../../shared/board/table/tableModel.ts';
import { readCells } from './readCells.ts';

export interface TablePaste {
  event: Pick<ClipboardEvent, 'clipboardData' | 'defaultPrevented' | 'preventDefault' | 'stopPropagation'>;
  locked: boolean;
  readOnly: boolean;
  selection: Partial<TableRect> | null;
  table: TableModel;
  row: number;
  column: number;
  nodeId: string;
  onTableChange: (nodeId: string, change: Extract<TableCommand, { action: 'paste-cells' }>, target: TableRect) => void;
}

/**
 * Returns true if cells were pasted, false if the clipboard contains none, and null if the table must ignore the event.
 */
export function handleTablePaste(paste: TablePaste): boolean | null {
  const { event, selection, table, row, column, nodeId, onTableChange } = paste;
  const transfer = event.clipboardData;
  if (!transfer || event.defaultPrevented) return null;
  const block = readCells(transfer);
  if (paste.locked || paste.readOnly) return null;
  if (!block) return false;
  const target = normalizeTableSelection(selection ?? { row, column }, table);
  event.preventDefault();
  event.stopPropagation();
  onTableChange(nodeId, { action: 'paste-cells', payload: block }, target);
  return true;
}
