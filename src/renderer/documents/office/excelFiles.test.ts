/*
 * Checks the template for estimates in two ways: as an exported xlsx file whose formulas ExcelJS
 * reads back, and as a workbook in Univer that is edited through commands and calculates for
 * itself. Indexes passed to the workbook count from 0, while formulas count rows from 1, so index
 * 6 is row 7. Tests with Univer write cells first, wait for the calculation whenever they read a
 * result, and close the instance at the end.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AutoFillCommand,
  FormulaCalculationSessionService,
  InsertRowCommand,
  SetRangeValuesCommand,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import {
  Direction,
  ICommandService,
  IUniverInstanceService,
  type IWorkbookData,
  LifecycleService,
  LifecycleStages,
  LocaleType,
  RANGE_TYPE,
  Univer,
  UniverInstanceType,
  type Workbook,
} from '@univerjs/presets';
import ExcelJS from 'exceljs';
import { beforeAll, expect, it, vi } from 'vitest';
import { estimateAmountFormula, estimateSumFormula } from '../../../shared/pages/estimateAmounts.ts';
import { i18n } from '../../locales/index.ts';
import { sheetSnapshotToXlsx } from '../sheets/export/sheetSnapshotToXlsx.ts';
import { estimateTemplate } from './excelFiles.ts';

beforeAll(() => {
  vi.spyOn(i18n, 't').mockImplementation(((key: string) => key) as never);
});

it('calculates the amounts of an estimate from its rows', async () => {
  const book = new ExcelJS.Workbook();
  await book.xlsx.load((await sheetSnapshotToXlsx(estimateTemplate())).buffer as ArrayBuffer);
  const formulas: string[] = [];
  book.worksheets[0]?.eachRow((row) =>
    row.eachCell((cell) => cell.formula && formulas.push(`${cell.address} ${cell.formula}`)),
  );
  // Without a supplier the head takes 6 rows, so the items start in row 7. ExcelJS returns
  // formulas without the equals sign, which slice(1) removes here.
  expect(formulas.slice(0, 2)).toEqual([7, 8].map((row) => `E${row} ${estimateAmountFormula(row).slice(1)}`));
  // The very last formula belongs to the note below the sums, so -1 leaves it out.
  expect(formulas.slice(-4, -1)).toEqual([
    `E22 ${estimateSumFormula(6, 22).slice(1)}`,
    'E23 ROUND(E22/10,0)',
    'E24 E22+E23',
  ]);
});

it('fills in the saved company above the items', () => {
  const { cellData } = estimateTemplate({ name: 'Oak Studio', ceo: 'Kim', regNo: '1234567890' }).sheets.sheet1 ?? {};
  // The company takes two lines, so the head grows to 7 rows and the first item moves to row 8,
  // which is index 7.
  expect([3, 4].map((row) => cellData?.[row]?.[1]?.v)).toEqual(['Oak Studio', 'Kim · 123-45-67890']);
  // The formulas move down with the items.
  expect(cellData?.[7]?.[4]?.f).toBe(estimateAmountFormula(8));
});

const NOTE = 'estimate:noAmountNote';

// An amount that can't be calculated stays empty and is left out of the subtotal. An item without
// a quantity counts its price once: 3 × 1000 - 7 = 2993.
it.each([
  [
    'a price in words',
    [
      ['Oak', 3, 'm2', 1000],
      ['Transport', 1, '', 'TBD'],
    ],
    ['', 3000],
    NOTE,
  ],
  [
    'a quantity with a unit',
    [
      ['Oak', 3, 'm2', 1000],
      ['Lamp', '2EA', '', 500],
    ],
    ['', 3000],
    NOTE,
  ],
  [
    'a lump sum',
    [
      ['Oak', 3, 'm2', 1000],
      ['Discount', null, '', -7],
    ],
    [-7, 2993],
    '',
  ],
])('adds the visible amounts of a new Excel estimate with %s', async (_case, items, [amount, subtotal], note) => {
  const { write, result, close } = openTemplate();
  write(6, 0, items);
  expect(await result(7, 4)).toBe(amount);
  expect(await result(21, 4)).toBe(subtotal);
  expect(await result(24, 0)).toBe(note);
  close();
});

it('includes the amounts of inserted rows in the total, and says if one is missing', async () => {
  const { insertRow, write, fillDown, result, close } = openTemplate();
  write(6, 0, [['Oak', 2, '', 50]]);
  // The new rows go to both edges of the items, where a sum could miss them. This one moves Oak to
  // index 7, and the next one moves the subtotal to index 23. The first subtotal is the typed 100
  // plus 2 × 50, because the last row has no amount yet.
  await insertRow(6);
  write(6, 0, [['First', null, '', null, 100]]);
  await insertRow(22);
  write(22, 0, [['Last', 3, '', 1000]]);
  expect([await result(23, 4), await result(25, 4), await result(26, 0)]).toEqual([200, 220, NOTE]);
  // This is what the note asks for.
  await fillDown(21, 4, 22);
  // The copied formula adds 3 × 1000 to the 200, and a tenth of 3200 on top makes 3520.
  expect([await result(23, 4), await result(25, 4), await result(26, 0)]).toEqual([3200, 3520, '']);
  close();
});

/** Opens the template in a spreadsheet without a screen, and returns functions that edit it like a user. */
function openTemplate() {
  const univer = new Univer({ locale: LocaleType.EN_US, locales: { [LocaleType.EN_US]: {} } });
  for (const plugin of [UniverSheetsPlugin, UniverFormulaEnginePlugin, UniverSheetsFormulaPlugin])
    univer.registerPlugin(plugin as typeof UniverSheetsPlugin);
  const workbook = univer.createUnit<Partial<IWorkbookData>, Workbook>(UniverInstanceType.UNIVER_SHEET, {
    ...(estimateTemplate() as unknown as IWorkbookData),
    id: 'w',
  });
  const injector = univer.__getInjector();
  // Nothing is drawn here that would bring Univer to this stage, so it is set by hand for the
  // parts that wait for it.
  injector.get(LifecycleService).stage = LifecycleStages.Rendered;
  injector.get(IUniverInstanceService).focusUnit('w');
  const commands = injector.get(ICommandService);
  const ids = { unitId: 'w', subUnitId: 'sheet1' };
  const area = (startRow: number, startColumn: number, endRow = startRow, endColumn = startColumn) => ({
    startRow,
    startColumn,
    endRow,
    endColumn,
  });
  return {
    write(row: number, column: number, rows: (string | number | null)[][]): void {
      // Both ends belong to the range, hence the -1. Rows of four values leave the amount formula
      // in column 4 alone, while a fifth value replaces it.
      const range = area(row, column, row + rows.length - 1, column + (rows[0]?.length ?? 1) - 1);
      const value = rows.map((values) => values.map((v) => ({ v })));
      commands.syncExecuteCommand(SetRangeValuesCommand.id, { ...ids, range, value });
    },
    insertRow(row: number) {
      const range = { ...area(row, 0, row, 25), rangeType: RANGE_TYPE.ROW };
      return commands.executeCommand(InsertRowCommand.id, { ...ids, range, direction: Direction.UP });
    },
    fillDown: (row: number, column: number, endRow: number) =>
      commands.executeCommand(AutoFillCommand.id, {
        ...ids,
        sourceRange: area(row, column),
        targetRange: area(row, column, endRow),
        applyType: AUTO_FILL_APPLY_TYPE.COPY,
      }),
    async result(row: number, column: number) {
      // The calculation may still be running after a command, so reading at once could return an
      // old value.
      await injector.get(FormulaCalculationSessionService).waitForLatestApplied();
      return workbook.getActiveSheet()?.getCellRaw(row, column)?.v ?? null;
    },
    close: () => univer.dispose(),
  };
}
