/**
 * Gives inserted cells the stored format of their neighbors. The editor copies the displayed one, so the highlight of a
 * conditional format would stay in the new cells for ever.
 */
import {
  type IInsertRowCommandParams,
  InsertColCommand,
  InsertRangeMoveDownCommand,
  InsertRangeMoveRightCommand,
  InsertRowCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import {
  type ICellData,
  type Injector,
  type IRange,
  type IStyleData,
  IUniverInstanceService,
  ObjectMatrix,
  Range,
  UniverInstanceType,
  type Workbook,
  type Worksheet,
} from '@univerjs/presets';
import { hasAmount } from './columnNames.ts';
import { patternAt } from './formulaFormats.ts';

/** The cell whose format the editor copies. */
const SOURCES: Readonly<Record<string, (range: IRange, row: number, column: number) => [row: number, column: number]>> =
  {
    [InsertRowCommand.id]: ({ startRow }, _row, column) => [startRow - 1, column],
    [InsertColCommand.id]: ({ startColumn }, row) => [row, startColumn - 1],
    [InsertRangeMoveDownCommand.id]: (_range, row, column) => [row, column],
    [InsertRangeMoveRightCommand.id]: (_range, row, column) => [row, column],
  };

export function keepHighlightsOutOfInsertedCells(injector: Injector): void {
  const units = injector.get(IUniverInstanceService);
  injector.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      const workbook = units.getCurrentUnitOfType<Workbook>(UniverInstanceType.UNIVER_SHEET);
      const sheet = workbook?.getActiveSheet();
      const sourceOf = SOURCES[id];
      const redos: { id: string; params: object }[] = [];
      if (!workbook || !sheet || !sourceOf) return { redos, undos: [] };
      const { range } = params as Pick<IInsertRowCommandParams, 'range'>;
      const [cleared, restored] = [new ObjectMatrix<ICellData>(), new ObjectMatrix<ICellData>()];
      Range.foreach(range, (row, column) => {
        const source = sourceOf(range, row, column);
        const stored =
          (id === InsertRowCommand.id && formatOfItems(workbook, sheet, ...source)) ||
          (sheet.getCellRaw(...source)?.s ?? null);
        if ((sheet.getCell(...source)?.s ?? null) === stored) return;
        cleared.setValue(row, column, { s: null });
        restored.setValue(row, column, { s: stored });
      });
      // A format is merged with the previous one, so clear that first.
      if (cleared.getLength() > 0)
        for (const cells of [cleared, restored])
          redos.push({
            id: SetRangeValuesMutation.id,
            params: { unitId: sheet.getUnitId(), subUnitId: sheet.getSheetId(), cellValue: cells.getMatrix() },
          });
      return { redos, undos: [] };
    },
  });
}

/**
 * A discount of 10% is often the only percentage among the quantities. Below it, the quantity 12 would become 12%. Returns null
 * if the new row can have the same format as this cell.
 */
function formatOfItems(workbook: Workbook, sheet: Worksheet, row: number, column: number): IStyleData | null {
  const isPercentage = (of: number) => patternAt(sheet, of, column)?.includes('%') === true;
  const items = [row - 1, row + 1].filter((of) => hasAmount(sheet.getCellRaw(of, column)));
  const [item] = items;
  if (item === undefined || !isPercentage(row) || items.some(isPercentage)) return null;
  const { n: _percentage, ...style } = workbook.getStyles().getStyleByCell(sheet.getCellRaw(row, column)) ?? {};
  const pattern = patternAt(sheet, item, column);
  return pattern ? { ...style, n: { pattern } } : style;
}
