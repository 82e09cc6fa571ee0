/**
 * Adds rows or columns when the user moves on from the last one of a full sheet. After a long list was pasted, the sheet ends
 * with it. Enter would stay in the last row, and the next text would replace an item.
 */
import {
  type JumpOver,
  MoveSelectionCommand,
  MoveSelectionEnterAndTabCommand,
  SetWorksheetColumnCountMutation,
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
import { SHEET_MAX_COLUMNS, SHEET_MAX_ROWS } from '../../../../shared/office/workbookSnapshot.ts';

const [ADDED_ROWS, ADDED_COLUMNS] = [100, 10];
const MOVES = [MoveSelectionCommand.id, MoveSelectionEnterAndTabCommand.id];

export function addCellsAtEnd(injector: Injector, isEditable: () => boolean): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  commands.beforeCommandExecuted(({ id, params }) => {
    if (!MOVES.includes(id)) return;
    const { direction, jumpOver } = params as { direction: Direction; jumpOver?: JumpOver };
    // Ctrl+Down leads to the last item, and must not lead to the last empty row if it is pressed again.
    if ((direction !== Direction.DOWN && direction !== Direction.RIGHT) || jumpOver) return;
    const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getActiveSheet();
    const cell = selections.getCurrentLastSelection()?.primary;
    if (!workbook || !sheet || !cell || !isEditable()) return;
    const ids = { unitId: workbook.getUnitId(), subUnitId: sheet.getSheetId() };
    // The cells are saved with the next edit. Otherwise, reading to the end would lock the sheet for colleagues.
    const setCount = (id: string, count: object) =>
      commands.syncExecuteCommand(id, { ...ids, ...count }, { onlyLocal: true });
    if (direction === Direction.DOWN) {
      const rows = sheet.getRowCount();
      if (cell.endRow < rows - 1 || sheet.getLastRowWithContent() < rows - 1) return;
      setCount(SetWorksheetRowCountMutation.id, { rowCount: Math.min(rows + ADDED_ROWS, SHEET_MAX_ROWS) });
    } else {
      const columns = sheet.getColumnCount();
      if (cell.endColumn < columns - 1 || sheet.getLastColumnWithContent() < columns - 1) return;
      setCount(SetWorksheetColumnCountMutation.id, {
        columnCount: Math.min(columns + ADDED_COLUMNS, SHEET_MAX_COLUMNS),
      });
    }
  });
}
