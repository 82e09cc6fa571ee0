/**
 * Leaves headings such as 2025 or the number of a month out when the toolbar or Alt+= adds a total. The editor would include
 * every number above the cell, or on its left.
 */
import {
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

/** The shortcut has its own command. Otherwise, the tooltips of all buttons with functions would name it. */
const SUM_WITH_KEYS = 'sum-with-keys';

export function leaveOutHeadings(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  const selections = injector.get(SheetsSelectionsService);
  const commands = injector.get(ICommandService);
  const shortcuts = injector.get(IShortcutService);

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
      const rows = selections.getCurrentSelections().map(({ range, primary }) => primary?.actualRow ?? range.startRow);
      return withoutHeadings(sheet, rows, () => command.handler(accessor, params));
    };
    return register({ ...command, handler });
  };
}

/** `rows` are those of the new totals. */
function withoutHeadings<Result>(sheet: Worksheet, rows: readonly number[], insert: () => Result): Result {
  const cells = sheet.getCellMatrix();
  const isHeading = (row: number, column: number) =>
    rows.includes(row)
      ? namesRow(sheet, row, column)
      : isDateHeading(sheet, row, column) || (!isDate(sheet, row, column) && isYearHeading(sheet, row, column));
  const getValue = (row: number, column: number) =>
    isHeading(row, column) ? { v: '', t: CellValueType.STRING } : cells.getValue(row, column);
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
