/** Cells that are pasted into a table. */
import type { TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import {
  normalizeTableSelection,
  type TableCell,
  type TableModel,
  type TableRect,
} from '../../../../shared/board/table/tableModel.ts';

export type PasteRefusal = { ok: false; reason: 'team_clipboard_unsupported' };

type PasteCells = Extract<TableCommand, { action: 'paste-cells' }>;

export interface TablePaste {
  event: Pick<ClipboardEvent, 'clipboardData' | 'defaultPrevented' | 'preventDefault' | 'stopPropagation'>;
  /** The board takes no files from the clipboard. */
  clipboardRestricted: boolean;
  locked: boolean;
  readOnly: boolean;
  selection: Partial<TableRect> | null;
  table: TableModel;
  row: number;
  column: number;
  nodeId: string;
  onTableChange: (nodeId: string, change: PasteCells, target: TableRect) => void;
}

/** Null when the paste is not the table's, false when it brings no cells, true when they are in the table. */
export function handleTablePaste(paste: TablePaste): boolean | PasteRefusal | null {
  const { event, selection, table, row, column, nodeId, onTableChange } = paste;
  const transfer = event.clipboardData;
  if (!transfer || event.defaultPrevented) return null;
  if (paste.clipboardRestricted && transfer.files.length) return { ok: false, reason: 'team_clipboard_unsupported' };
  if (paste.locked || paste.readOnly) return null;
  const cells = readCells(transfer);
  if (!cells) return false;
  const target = normalizeTableSelection(selection ?? { row, column }, table);
  event.preventDefault();
  event.stopPropagation();
  onTableChange(nodeId, { action: 'paste-cells', payload: { cells } }, target);
  return true;
}

/** As spreadsheets write them: a table in markup, or lines with tabs. */
export function readCells(transfer: Pick<DataTransfer, 'getData'>): Partial<TableCell>[][] | null {
  const { body } = new DOMParser().parseFromString(transfer.getData('text/html'), 'text/html');
  const rows = [...body.querySelectorAll('tr')].map((row) => [...row.querySelectorAll('td, th')].map(textOfCell));
  if (rows.some((row) => row.length)) return rows;
  const text = transfer.getData('text/plain').replace(/\r?\n$/, '');
  return text ? text.split(/\r?\n/).map((line) => line.split('\t').map((cell) => ({ text: cell }))) : null;
}

function textOfCell(cell: Element): Partial<TableCell> {
  return { text: (cell.textContent ?? '').trim() };
}
