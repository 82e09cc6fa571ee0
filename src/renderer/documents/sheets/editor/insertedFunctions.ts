/**
 * Finds the amounts of a total that is added with the toolbar or Alt+=. The editor would include headings such as 2025 or the
 * number of a month, and prefer another table far above to the amounts beside the cell.
 */
import {
  FormulaDataModel,
  IMenuManagerService,
  InsertFunctionOperation,
  IShortcutService,
  type MenuSchemaType,
  RibbonFormulasGroup,
  SheetsSelectionsService,
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  CommandType,
  type ICommand,
  ICommandService,
  type Injector,
  IUniverInstanceService,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { isDate, isDateHeading, isYearHeading, namesRow } from './columnNames.ts';
import { readsOtherRows } from './formulaReferences.ts';

interface Place {
  row: number;
  column: number;
}

/** The shortcut has its own command. Otherwise, the tooltips of all buttons with functions would name it. */
const SUM_WITH_KEYS = 'sum-with-keys';

export function leaveOutHeadings(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const shortcuts = injector.get(IShortcutService);
  const formulas = injector.get(FormulaDataModel);

  // The editor registers its command and the shortcut when the first workbook is drawn.
  const registerShortcut = shortcuts.registerShortcut.bind(shortcuts);
  shortcuts.registerShortcut = (shortcut) =>
    registerShortcut(shortcut.id === InsertFunctionOperation.id ? { ...shortcut, id: SUM_WITH_KEYS } : shortcut);
  commands.registerCommand({
    id: SUM_WITH_KEYS,
    type: CommandType.OPERATION,
    handler: (_accessor, params?: object) => commands.executeCommand(InsertFunctionOperation.id, params),
  });

  // The list of this button begins with the most common functions, such as SUM.
  const sumButton: MenuSchemaType = {
    order: 0,
    customizeMenuItem: (_, item) => ({ ...item, commandId: SUM_WITH_KEYS }),
  };
  injector
    .get(IMenuManagerService)
    .mergeMenu({ [RibbonFormulasGroup.BASIC]: { [`${InsertFunctionOperation.id}.common`]: sumButton } });

  const register = commands.registerCommand.bind(commands);
  commands.registerCommand = (command: ICommand) => {
    if (command.id !== InsertFunctionOperation.id) return register(command);
    const handler: ICommand['handler'] = (accessor, params) => {
      const sheet = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET)?.getActiveSheet();
      if (!sheet) return false;
      const totals = selections.getCurrentSelections().map(({ range, primary }) => ({
        row: primary?.actualRow ?? range.startRow,
        column: primary?.actualColumn ?? range.startColumn,
      }));
      const isOmitted = (row: number, column: number) =>
        totals.some((total) => total.row === row)
          ? namesRow(sheet, row, column)
          : totals.some((total) => total.column === column && isBesideAmount(sheet, total)) ||
            isDateHeading(sheet, row, column) ||
            (!isDate(sheet, row, column) && isYearHeading(sheet, row, column));
      return withoutCells(sheet, isOmitted, () => command.handler(accessor, params));
    };
    return register({ ...command, handler });
  };

  /** Such a total belongs to its row. The editor would add up the numbers of another table further above. */
  function isBesideAmount(sheet: Worksheet, { row, column }: Place): boolean {
    const isNumber = (ofRow: number, ofColumn: number) => typeof sheet.getCellRaw(ofRow, ofColumn)?.v === 'number';
    if (isNumber(row - 1, column) || !isNumber(row, column - 1)) return false;
    // Beside the total of another column, it belongs to its own column.
    const before = formulas.getFormulaStringByCell(row, column - 1, sheet.getSheetId(), sheet.getUnitId()) ?? '';
    return !readsOtherRows(before, { row, column: column - 1 });
  }
}

/** Lets `insert` take some cells for texts. */
function withoutCells<Result>(
  sheet: Worksheet,
  isOmitted: (row: number, column: number) => boolean,
  insert: () => Result,
): Result {
  const cells = sheet.getCellMatrix();
  const getValue = (row: number, column: number) =>
    isOmitted(row, column) ? { v: '', t: CellValueType.STRING } : cells.getValue(row, column);
  const restore = () => Reflect.deleteProperty(sheet, 'getCellMatrix');
  // The command reads the cells once, before its first pause.
  sheet.getCellMatrix = () => {
    restore();
    return Object.create(cells, { getValue: { value: getValue } });
  };
  try {
    return insert();
  } finally {
    restore();
  }
}
