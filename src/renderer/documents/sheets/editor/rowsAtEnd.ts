/**
 * Adds rows when the user moves down from the last row of a full sheet. After a long list was pasted, the sheet ends with it.
 * Enter would stay in the last row, and the next text would replace an item.
 */
import {
  type JumpOver,
  MoveSelectionCommand,
  MoveSelectionEnterAndTabCommand,
  SetWorksheetRowCountMutation,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  Direction,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import { SHEET_MAX_ROWS } from '../../../../shared/office/workbookSnapshot.ts';

const ADDED_ROWS = 100;
const MOVES = [MoveSelectionCommand.id, MoveSelectionEnterAndTabCommand.id];

export function addRowsAtEnd(injector: Injector, isEditable: () => boolean): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  commands.beforeCommandExecuted(({ id, params }) => {
    if (!MOVES.includes(id)) return;
    const { direction, jumpOver } = params as { direction: Direction; jumpOver?: JumpOver };
    // Ctrl+Down leads to the last item, and must not lead to the last empty row if it is pressed again.
    if (direction !== Direction.DOWN || jumpOver) return;
    const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getActiveSheet();
    if (!workbook || !sheet || !isEditable()) return;
    const lastRow = sheet.getRowCount() - 1;
    const isAtEnd = selections.getCurrentLastSelection()?.primary?.endRow === lastRow;
    if (!isAtEnd || sheet.getLastRowWithContent() < lastRow) return;
    const rowCount = Math.min(lastRow + 1 + ADDED_ROWS, SHEET_MAX_ROWS);
    const ids = { unitId: workbook.getUnitId(), subUnitId: sheet.getSheetId() };
    // The rows are saved with the next edit. Otherwise, reading to the end would lock the sheet for colleagues.
    commands.syncExecuteCommand(SetWorksheetRowCountMutation.id, { ...ids, rowCount }, { onlyLocal: true });
  });
}
