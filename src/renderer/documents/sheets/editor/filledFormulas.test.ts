import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../tests/support/seededRandom.ts';
import { columnName } from '../../../../shared/office/sheetFormulas.ts';
import { storeFilledFormulas } from './filledFormulas.ts';
import { keepMovedReferences } from './movedReferences.ts';
import { keepSortedReferences } from './sortedReferences.ts';
import { openEditedWorkbook } from './testWorkbook.ts';

/** A reference points to the cell itself, wherever that is moved. */
interface Cell {
  formula: Reference[] | null;
}
interface Reference {
  tab: Tab;
  cell: Cell;
  isFixed: boolean;
}
type Tab = 'Estimate' | 'Prices';
type Grid = Cell[][];

const SIZE = 30;
const COLUMNS = 30;
const newCells = (count: number): Cell[] => Array.from({ length: count }, () => ({ formula: null }));

function placeIn(grid: Grid, cell: Cell): [row: number, column: number] | null {
  const row = grid.findIndex((cells) => cells.includes(cell));
  return row < 0 ? null : [row, grid[row]?.indexOf(cell) ?? 0];
}

test.each(Array.from({ length: 12 }, (_, seed) => seed))(
  'reads the same cells after random edits of filled formulas (%i)',
  async (seed) => {
    const random = seededRandom(String(seed));
    const below = (count: number) => Math.floor(random() * count);
    const tabs: Tab[] = seed % 2 === 0 ? ['Estimate', 'Prices'] : ['Prices', 'Estimate'];
    const [shown = 'Estimate'] = tabs;
    const grids: Record<Tab, Grid> = {
      Estimate: Array.from({ length: SIZE }, () => newCells(COLUMNS)),
      Prices: Array.from({ length: SIZE }, () => newCells(COLUMNS)),
    };
    const workbook = openEditedWorkbook(Object.fromEntries(tabs.map((tab) => [tab, [['Item']]])), (injector) => {
      storeFilledFormulas(injector);
      keepMovedReferences(injector);
      keepSortedReferences(injector);
    });

    const textOf = (formula: Reference[], ofTab: Tab) => {
      const names = formula.map(({ tab, cell, isFixed }) => {
        const place = placeIn(grids[tab], cell);
        if (!place) return '#REF!';
        const [row, column] = place;
        const fix = isFixed ? '$' : '';
        return `${tab === ofTab ? '' : `${tab}!`}${fix}${columnName(column)}${fix}${row + 1}`;
      });
      return `=${names.join('+')}`;
    };
    const listed = (formulaAt: (tab: Tab, row: number, column: number) => string | null | undefined) =>
      tabs.flatMap((tab) =>
        Array.from({ length: 20 * 12 }, (_, index) => [Math.floor(index / 12), index % 12] as const).flatMap(
          ([row, column]) => {
            const formula = formulaAt(tab, row, column);
            return formula ? `${tab} ${columnName(column)}${row + 1} ${formula.replace(/\w+!#REF!/g, '#REF!')}` : [];
          },
        ),
      );
    const actual = () => listed((tab, row, column) => workbook.formula(row, column, tab));
    const expected = () =>
      listed((tab, row, column) => {
        const formula = grids[tab][row]?.[column]?.formula;
        return formula && textOf(formula, tab);
      });
    /** The formula as if it was copied from one row of the shown tab to another. */
    const copied = (formula: Reference[], rows: number) =>
      formula.map((reference) => {
        const place = placeIn(grids[reference.tab], reference.cell);
        if (reference.isFixed || !place) return reference;
        return { ...reference, cell: grids[reference.tab][place[0] + rows]?.[place[1]] ?? { formula: null } };
      });

    const log: string[] = [];
    for (let step = 0; step < 25; step += 1) {
      const grid = grids[shown];
      const [row, column, other] = [1 + below(10), below(4), 1 + below(10)];
      const count = 1 + below(4);
      const width = grid[0]?.length ?? 0;
      const before = actual();
      const action = pickFrom(
        ['fill', 'fill', 'insertRow', 'removeRow', 'insertColumn', 'removeColumn', 'drag', 'dragColumn', 'cut', 'sort'],
        random,
      );
      log.push(`${action} row ${row} column ${column} other ${other} count ${count}`);
      if (action === 'fill') {
        const formula = Array.from({ length: 1 + below(2) }, () => {
          const tab = pickFrom(tabs as [Tab, Tab], random);
          const cell = grids[tab][random() < 0.6 ? row : below(10)]?.[5 + below(3)] ?? { formula: null };
          return { tab, cell, isFixed: random() < 0.3 };
        });
        const end = row + 1 + below(5);
        workbook.write(row, column, [[textOf(formula, shown)]]);
        await workbook.fillDown(row, column, end);
        for (let target = row; target <= end; target += 1) {
          const cell = grid[target]?.[column];
          if (cell) cell.formula = copied(formula, target - row);
        }
      } else if (action === 'insertRow') {
        await workbook.insertRow(row, row + count - 1);
        grid.splice(row, 0, ...Array.from({ length: count }, () => newCells(width)));
      } else if (action === 'removeRow') {
        await workbook.removeRow(row, row + count - 1);
        grid.splice(row, count);
        grid.push(...Array.from({ length: count }, () => newCells(width)));
      } else if (action === 'insertColumn') {
        await workbook.insertColumn(column, column + count - 1);
        for (const cells of grid) cells.splice(column, 0, ...newCells(count));
      } else if (action === 'removeColumn') {
        await workbook.removeColumn(column, column + count - 1);
        for (const cells of grid) {
          cells.splice(column, count);
          cells.push(...newCells(count));
        }
      } else if (action === 'dragColumn') {
        const to = below(10);
        if (to >= column && to <= column + count) continue;
        await workbook.dragColumn(column, to, column + count - 1);
        for (const cells of grid) cells.splice(to > column ? to - count : to, 0, ...cells.splice(column, count));
      } else if (action === 'drag') {
        if (other >= row && other <= row + count) continue;
        await workbook.dragRows(row, other, row + count - 1);
        const moved = grid.splice(row, count);
        grid.splice(other > row ? other - count : other, 0, ...moved);
      } else if (action === 'cut') {
        const [toColumn, height, span] = [below(5), below(3), below(2)];
        if (other === row && toColumn === column) continue;
        await workbook.cut(
          workbook.cell(row, column, row + height, column + span),
          workbook.cell(other, toColumn, other + height, toColumn + span),
        );
        const references = Object.values(grids)
          .flat(2)
          .flatMap(({ formula }) => formula ?? []);
        const moved = grid
          .slice(row, row + height + 1)
          .map((cells) => cells.splice(column, span + 1, ...newCells(span + 1)));
        // Formulas that read the overwritten cells read the moved ones.
        for (const [index, cells] of moved.entries()) {
          const overwritten = grid[other + index]?.splice(toColumn, span + 1, ...cells) ?? [];
          for (const reference of references)
            reference.cell = cells[overwritten.indexOf(reference.cell)] ?? reference.cell;
        }
      } else {
        const [first, last] = [Math.min(row, other), Math.max(row, other)];
        const lastColumn = 3 + below(6);
        if (first === last) continue;
        await workbook.reorder(workbook.cell(first, 0, last, lastColumn), { [first]: last, [last]: first });
        const [top = [], bottom = []] = [grid[first], grid[last]];
        const sorted = top.splice(0, lastColumn + 1, ...bottom.slice(0, lastColumn + 1));
        bottom.splice(0, lastColumn + 1, ...sorted);
      }
      const after = actual();
      expect(after, log.join('\n')).toEqual(expected());
      workbook.undo();
      if (action === 'fill') workbook.undo();
      expect(actual(), log.join('\n')).toEqual(before);
      workbook.redo();
      if (action === 'fill') workbook.redo();
      expect(actual(), log.join('\n')).toEqual(after);
    }
    workbook.close();
  },
);
