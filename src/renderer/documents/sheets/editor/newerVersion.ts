/**
 * Keeps what the user is typing when a newer version of the sheet arrives, for example after the computer has slept. The
 * editor drops the open cell together with the old version, so that "1250000" would become "0000". The newer version
 * therefore waits until the cell is finished, and then receives its value.
 */
import { type ISetRangeValuesCommandParams, SetRangeValuesCommand } from '@univerjs/preset-sheets-core';
import { type FUniver, type ICellData, type IObjectMatrixPrimitiveType, ObjectMatrix } from '@univerjs/presets';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';

type Cells = IObjectMatrixPrimitiveType<ICellData | null>;

export interface NewerVersionOptions {
  container: HTMLElement;
  /** Copies the workbook that is shown. */
  snapshot: () => WorkbookSnapshot;
  replace: (workbook: WorkbookSnapshot) => void;
  isEditable: () => boolean;
  /** Called with a typed text if its cell was moved or changed in the newer version, or can't be edited any more. */
  onNotEntered: (text: string, reason: 'changed' | 'readOnly') => void;
}

export function createNewerVersion(
  api: FUniver,
  { container, snapshot, replace, isEditable, onNotEntered }: NewerVersionOptions,
) {
  let newer: WorkbookSnapshot | null = null;
  let before: WorkbookSnapshot | null = null;
  let typed: ISetRangeValuesCommandParams[] = [];
  const isTyping = () => api.getActiveWorkbook()?.isCellEditing() === true;

  function showIfFinished(): void {
    if (!newer || !before || isTyping()) return;
    const [workbook, old, entries] = [newer, before, typed];
    newer = null;
    before = null;
    typed = [];
    replace(workbook);
    const current = entries.length > 0 ? snapshot() : workbook;
    for (const { range, value, ...ids } of entries) {
      // Ctrl+Enter writes several cells with one command.
      const cells = new ObjectMatrix((range ? { [range.startRow]: { [range.startColumn]: value } } : value) as Cells);
      const tab = ids.subUnitId ?? '';
      const [oldCells, newCells] = [cellsOf(old, tab), cellsOf(current, tab)];
      let text = '';
      // The cells of an empty tab look the same after the tab was deleted, and the text would be lost without a warning.
      let isSame = tab in old.sheets === tab in current.sheets;
      cells.forValue((row, column, cell) => {
        if (!cell) return;
        text ||= textOf(cell);
        isSame &&= cellKey(oldCells, row, column, cell) === cellKey(newCells, row, column, cell);
        // An id of a style belongs to the old version.
        cells.setValue(row, column, withoutStyleId(cell));
      });
      if (!isSame || !isEditable()) onNotEntered(text, isEditable() ? 'changed' : 'readOnly');
      else api.syncExecuteCommand(SetRangeValuesCommand.id, { ...ids, value: cells.getMatrix() });
    }
  }

  api.addEvent(api.Event.CommandExecuted, ({ id, params }) => {
    if (newer && id === SetRangeValuesCommand.id) typed.push(structuredClone(params as ISetRangeValuesCommandParams));
  });
  // The editor still moves the selection after this event.
  api.addEvent(api.Event.SheetEditEnded, () => void setTimeout(showIfFinished));

  return {
    /** Returns false if no cell is open, so that the workbook can be shown at once. */
    waitForTyping(workbook: WorkbookSnapshot): boolean {
      // Right after a cell was closed, the previous version is still waiting. It must not replace this one.
      if (!isTyping() && !newer) return false;
      before ??= snapshot();
      newer = workbook;
      // The user has clicked a button or the title, and may not return to the cell.
      if (!container.contains(document.activeElement)) {
        void api.getActiveWorkbook()?.endEditingAsync(true);
        showIfFinished();
      }
      return true;
    },
    /** Until then, changes belong to the old version and must not be saved. */
    isWaiting: () => newer !== null,
    showIfFinished,
  };
}

const cellsOf = (workbook: WorkbookSnapshot, tab: string) => (workbook.sheets[tab]?.cellData ?? {}) as Cells;

/**
 * Identifies a cell by its content, the top of its column and the beginning of its row. They differ if rows or columns were
 * inserted, deleted or sorted. A formula can refer to any row, so all of them have to be the same.
 */
export function cellKey(cells: Cells, row: number, column: number, { f }: ICellData): string {
  const rows = Object.keys(cells).map(Number);
  const starts = rows.flatMap((index) => {
    const start = Object.entries(cells[index] ?? {}).find(([, cell]) => textOf(cell) !== '');
    return start ? [[index, start[0], textOf(start[1])]] : [];
  });
  const top = rows.find((index) => textOf(cells[index]?.[column]) !== '');
  return JSON.stringify([
    textOf(cells[row]?.[column]),
    top,
    top === undefined ? '' : textOf(cells[top]?.[column]),
    f ? starts : starts.findLast(([index]) => Number(index) <= row),
  ]);
}

function textOf(cell: ICellData | null | undefined): string {
  return String(cell?.f ?? cell?.p?.body?.dataStream.trimEnd() ?? cell?.v ?? '');
}

const withoutStyleId = ({ s, ...cell }: ICellData): ICellData => (typeof s === 'string' ? cell : { ...cell, s });
