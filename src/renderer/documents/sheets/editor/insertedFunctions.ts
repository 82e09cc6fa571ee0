/**
 * Inserts functions such as SUM with the toolbar or Alt+=. The editor would count subtotals twice, include headings such as 2025,
 * and take cells that only have a border for filled ones.
 */
import {
  DeviceInputEventType,
  IEditorService,
  IMenuManagerService,
  InsertFunctionCommand,
  InsertFunctionOperation,
  type ISelectionWithStyle,
  IShortcutService,
  type MenuSchemaType,
  RibbonFormulasGroup,
  SetCellEditVisibleOperation,
  SheetsSelectionsService,
  serializeRange,
} from '@univerjs/preset-sheets-core';
import {
  CommandType,
  DOCS_FORMULA_BAR_EDITOR_UNIT_ID_KEY,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  type ICommand,
  ICommandService,
  type Injector,
  type IRange,
  IUniverInstanceService,
  isNullCell,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { type AmountReader, amountReader } from './amountsForTotal.ts';
import { indexesFrom } from './formulaReferences.ts';
import type { Place } from './listHeadings.ts';

/** The shortcut has its own command. Otherwise, the tooltips of all buttons with functions would name it. */
const SUM_WITH_KEYS = 'sum-with-keys';

interface NewFunction {
  place: Place;
  /** The cells that it reads. */
  ranges: readonly IRange[];
}

export function correctInsertedFunctions(injector: Injector): void {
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
  commands.registerCommand = (command: ICommand) =>
    register(
      command.id === InsertFunctionOperation.id
        ? { ...command, handler: (_accessor, params) => insert((params as { value: string }).value) }
        : command,
    );

  function insert(name: string): boolean | Promise<boolean> {
    const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
    const sheet = workbook?.getActiveSheet();
    const selected = selections.getCurrentSelections();
    if (!sheet || selected.length === 0) return false;
    const reader = amountReader(injector, sheet);
    const isSum = name === 'SUM';
    const formulaOf = (ranges: readonly IRange[]) => `=${name}(${ranges.map(serializeRange).join()}`;

    const [{ range, primary }] = selected as [ISelectionWithStyle];
    const hasNumbers = selected.some((selection) => placesIn(selection.range).some(reader.hasNumber));
    const isArea = range.startRow < range.endRow && range.startColumn < range.endColumn;
    const isOneCell = placesIn(range).filter((place) => isVisible(sheet, place)).length === 1;
    const editFirst = () => {
      const place = { row: primary?.actualRow ?? range.startRow, column: primary?.actualColumn ?? range.startColumn };
      editCell(sheet, formulaOf(reader.amountsFor(place, isSum)));
      return true;
    };
    if (selected.length === 1 && (isOneCell || (isArea && !hasNumbers))) return editFirst();

    const added = selected.flatMap((selection) =>
      placesIn(selection.range).some(reader.hasNumber)
        ? totalsOfSelected(sheet, reader, selection.range, isSum)
        : placesIn(selection.range)
            .filter((place) => isEmpty(sheet, place))
            .map((place) => ({ place, ranges: reader.amountsFor(place, isSum) })),
    );
    const listOfRangeHasNumber = added
      .filter(({ ranges }) => ranges.length > 0)
      .map(({ place, ranges }) => ({ primary: place, formula: `${formulaOf(ranges)})` }));
    // If there are no amounts above or on the left, the user has to choose them.
    if (listOfRangeHasNumber.length === 0) return selected.length === 1 && !hasNumbers && editFirst();
    return commands.executeCommand(InsertFunctionCommand.id, { list: [], listOfRangeHasNumber });
  }

  /** The user can check the cells, or choose others. */
  function editCell(sheet: Worksheet, formula: string): void {
    const params = { visible: true, unitId: sheet.getUnitId(), eventType: DeviceInputEventType.Dblclick };
    commands.syncExecuteCommand(SetCellEditVisibleOperation.id, params);
    const editors = injector.get(IEditorService);
    editors.getEditor(DOCS_NORMAL_EDITOR_UNIT_ID_KEY)?.replaceText(formula);
    editors.getEditor(DOCS_FORMULA_BAR_EDITOR_UNIT_ID_KEY)?.replaceText(formula, false);
  }
}

/** Fills an empty last column of the selection with the totals of its rows, and an empty last row with those of its columns. */
function totalsOfSelected(sheet: Worksheet, reader: AmountReader, range: IRange, isSum: boolean): NewFunction[] {
  const { startRow, endRow, startColumn, endColumn } = range;
  const isEmptyArea = (area: IRange) => placesIn(area).every((place) => isEmpty(sheet, place));
  const isArea = startRow < endRow && startColumn < endColumn;
  const isWhole = endRow === sheet.getRowCount() - 1 || endColumn === sheet.getColumnCount() - 1;
  if (!isArea || isWhole || !isEmptyArea({ ...range, startColumn: endColumn }))
    return totalsOfLines(sheet, reader, range, isSum);
  const rowTotals = indexesFrom(startRow, endRow).flatMap((row) =>
    totalsOfLines(sheet, reader, { ...range, startRow: row, endRow: row }, isSum),
  );
  if (!isEmptyArea({ ...range, startRow: endRow })) return rowTotals;
  const place = { row: endRow, column: endColumn };
  return [
    ...rowTotals,
    ...totalsOfLines(sheet, reader, { ...range, endColumn: endColumn - 1 }, isSum),
    { place, ranges: reader.selectedAmounts(place, 'column', [startRow, endRow - 1], isSum) },
  ];
}

/** The totals of selected amounts are in the next empty row, or beside them if only one row is selected. */
function totalsOfLines(sheet: Worksheet, reader: AmountReader, range: IRange, isSum: boolean): NewFunction[] {
  const isRow = range.startRow === range.endRow;
  const [first, end, count] = isRow
    ? [range.startColumn, range.endColumn, sheet.getColumnCount()]
    : [range.startRow, range.endRow, sheet.getRowCount()];
  const numbers = placesIn(range).filter(reader.hasNumber);
  const lines = [...new Set(numbers.map(({ row, column }) => (isRow ? row : column)))];
  const placeOf = (line: number, index: number) =>
    isRow ? { row: line, column: index } : { row: index, column: line };
  // If whole columns are selected, the last row of the sheet would be far away.
  const last = end === count - 1 ? (numbers.at(-1)?.[isRow ? 'column' : 'row'] ?? end) : end;
  let total = last;
  while (total < count && !lines.every((line) => isEmpty(sheet, placeOf(line, total)))) total += 1;
  if (total === count) return [];
  return lines.map((line) => {
    const place = placeOf(line, total);
    return {
      place,
      ranges: reader.selectedAmounts(place, isRow ? 'row' : 'column', [first, Math.min(last, total - 1)], isSum),
    };
  });
}

function placesIn({ startRow, endRow, startColumn, endColumn }: IRange): Place[] {
  return indexesFrom(startRow, endRow).flatMap((row) =>
    indexesFrom(startColumn, endColumn).map((column) => ({ row, column })),
  );
}

/** Cells with a format, or with a text that was deleted, are empty, too. */
function isEmpty(sheet: Worksheet, place: Place): boolean {
  return isNullCell(sheet.getCellRaw(place.row, place.column)) && isVisible(sheet, place);
}

/** Returns false for cells that are covered by a merged one. */
function isVisible(sheet: Worksheet, { row, column }: Place): boolean {
  const merge = sheet.getMergedCell(row, column);
  return !merge || (merge.startRow === row && merge.startColumn === column);
}
