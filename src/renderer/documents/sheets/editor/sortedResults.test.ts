/*
 * Builds random cost estimates, sorts each by a random column and checks that no item, subtotal or
 * summary cell gets another result. The generator writes rows of values and formulas and notes
 * whether a refusal is acceptable. Those rows become a snapshot that is calculated, opened,
 * sorted, saved and calculated again. Both calculated snapshots are then reduced to items by name
 * and other rows by position, so an item may change its row but not its numbers.
 */
import { SheetsSelectionsService } from '@univerjs/preset-sheets-core';
import { IResourceLoaderService, type IWorksheetData } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { pickFrom, seededRandom } from '../../../../../tests/support/seededRandom.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { calculateFormulas } from './calculateFormulas.ts';
import { keepSortedReferences } from './sortedReferences.ts';
import { keepsResults } from './sortedResults.ts';
import { sortTable } from './sortRows.ts';
import { openTestWorkbook, type Value } from './testWorkbook.ts';

/** `dependsOnOrder` is true if a formula might have another result after sorting. */
function randomEstimate(random: () => number) {
  // Returns a whole number from 0 to `end` - 1, so `1 + below(3)` gives 1 to 3.
  const below = (end: number) => Math.floor(random() * end);
  const isChosen = (chance = 0.5) => random() < chance;
  const running = pickFrom([null, 'total', 'balance'], random);
  const costs = pickFrom(['none', 'all', 'one'], random);
  let dependsOnOrder = costs === 'one';
  // Choosing a formula here also sets the flag, so this may run only for a formula that really
  // ends up in the workbook.
  const dependent = (formulas: readonly [string, ...string[]]) => {
    dependsOnOrder = true;
    return pickFrom(formulas, random);
  };

  const rows: Value[][] = [['Rate', null, 1_300]];
  if (isChosen()) rows.push([]);
  rows.push(['Item', 'Quantity', 'Price', 'Amount', running && 'So far']);
  if (isChosen()) rows.push([null, '(m²)', '(won/m²)', '(won)']);
  const items: number[] = [];
  const subtotals: string[] = [];
  const sections = 1 + below(3);
  const hasTitles = sections > 1 && isChosen();
  for (let section = 1; section <= sections; section += 1) {
    if (hasTitles) rows.push([`Section ${section}`]);
    // Formulas count rows from 1, so the next row to be pushed is `rows.length` + 1. With two rows
    // above, the first item is in row 3.
    const first = rows.length + 1;
    for (const index of Array(2 + below(4)).keys()) {
      const row = rows.length + 1;
      // Only earlier items are read, so prices can't form a circle. The very first item has none
      // and falls back to the rate in C1.
      const other = items[below(items.length)] ?? 1;
      // The choices are functions because only the chosen one may run. Otherwise `dependent` would
      // set its flag for every item.
      const price = pickFrom<() => Value>(
        [
          () => (1 + below(90)) * 1_000,
          () => 'TBD',
          () => `=${1 + below(40)}*$C$1`,
          () => pickFrom([`=C${other}`, `=$C$${other}*1.2`], random),
          () => `=VLOOKUP(A${row},prices!A1:B26,2,0)`,
          () =>
            isChosen(0.3) && index > 0
              ? dependent(['=INDEX(prices!B1:B99,ROW())', `=OFFSET(A${row},-1,2)+500`, `=C${row - 1}+B${row}`])
              : 5_000,
        ],
        random,
      )();
      // A price can be "TBD" or an error based on it. Such an item counts as 0, so that the sums
      // below stay numbers.
      const amount = `=IF(ISNUMBER(C${row}),B${row}*C${row},0)`;
      const balance = index === 0 ? `=D${row}` : `=E${row - 1}+D${row}`;
      const soFar = running && (running === 'total' ? `=SUM(D$${first}:D${row})` : balance);
      const hasCosts = costs === 'all' || (costs === 'one' && index === 1);
      // The null leaves column F empty, which puts the cost in G and the margin in H, behind a
      // gap.
      const margin = hasCosts ? [null, (1 + below(9)) * 1_000, `=D${row}-G${row}`] : [];
      // Steps of 7 give the names A, H, O, V, C and so on, which are unsorted. They don't repeat
      // within 26 items, and there are at most 15.
      rows.push([nameOf(items.length * 7), 1 + below(30), price, amount, soFar, ...margin]);
      items.push(row);
    }
    if (sections > 1 || isChosen()) {
      rows.push(['Subtotal', null, null, `=SUM(D${first}:D${rows.length})`]);
      // The subtotal is already pushed, so `rows.length` is now its own row, while in the formula
      // above it was still the last item.
      subtotals.push(`D${rows.length}`);
    }
  }
  if (subtotals.length > 1) rows.push(['Total', null, null, `=${subtotals.join('+')}`]);
  const [first = 0, last = 0] = [items[0], items.at(-1)];
  const summary = [`=s!D${items[below(items.length)]}`, `=SUM(s!D${first}:D${last})`];
  if (isChosen(0.2))
    summary.push(
      dependent([`=INDEX(s!D${first}:D${last},2)`, `=SUM(s!D${first}:D${first + 1})`, `=INDIRECT("s!D${first}")`]),
    );
  const prices = Array.from({ length: 26 }, (_, index) => [nameOf(index), 500 * (index + 3)]);
  return { tabs: { s: rows, summary: [summary], prices }, items, dependsOnOrder };
}

const nameOf = (index: number) => `Item ${String.fromCharCode(65 + (index % 26))}`;

function workbookOf(tabs: Record<string, Value[][]>): WorkbookSnapshot {
  const toCell = (value: Value) => (String(value).startsWith('=') ? { f: String(value) } : { v: value });
  const sheets = Object.entries(tabs).map(([id, rows]) => {
    const cellData = Object.fromEntries(rows.map((row, index) => [index, { ...row.map(toCell) }]));
    return [id, { id, name: id, rowCount: 99, columnCount: 9, cellData }];
  });
  return { id: 'w', sheetOrder: Object.keys(tabs), sheets: Object.fromEntries(sheets) };
}

const COLUMNS = ['name', 'quantity', 'price', 'amount', 'soFar', 'gap', 'cost', 'margin'] as const;

/** Returns the results of each item except its running total, and those of all other rows. */
function resultsIn({ sheets }: WorkbookSnapshot, items: readonly number[]) {
  const valuesIn = (tab: string, row: number) =>
    Object.fromEntries(
      COLUMNS.map((name, column) => {
        const value = sheets[tab]?.cellData?.[row]?.[column]?.v ?? null;
        return [name, typeof value === 'number' ? Math.round(value) : value];
      }),
    );
  const rows = Object.keys(sheets.s?.cellData ?? {}).map(Number);
  // Item rows count from 1, but the snapshot from 0. Running totals belong to the position rather
  // than the item, so they are left out.
  const ofItems = items.map((row) => ({ ...valuesIn('s', row - 1), soFar: null }) as { name?: string });
  return {
    items: Object.fromEntries(ofItems.map((item) => [item.name, item])),
    others: rows.filter((row) => !items.includes(row + 1)).map((row) => valuesIn('s', row)),
    summary: valuesIn('summary', 0),
  };
}

test('sorts random estimates only if no item and no sum changes', async () => {
  for (let seed = 1; seed <= 25; seed += 1) {
    const random = seededRandom(`estimate ${seed}`);
    const { tabs, items, dependsOnOrder } = randomEstimate(random);
    const before = await calculateFormulas(workbookOf(tabs));
    const { injector, close } = openTestWorkbook(
      structuredClone(before.sheets) as Record<string, Partial<IWorksheetData>>,
    );
    // This must be registered before sorting, because it adds its corrections of the formulas when
    // the reorder command runs.
    keepSortedReferences(injector);
    const row = (items[Math.floor(random() * items.length)] ?? 1) - 1;
    const column = Math.floor(random() * 4);
    const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
    injector.get(SheetsSelectionsService).setSelections([{ range, primary: null, style: null }]);
    const problem = await sortTable(injector, random() < 0.5, { isEditable: () => true, keepsResults });
    const sorted = injector.get(IResourceLoaderService).saveUnit('w') as unknown as WorkbookSnapshot;
    const after = await calculateFormulas(sorted);
    close();
    expect(resultsIn(after, items), `seed ${seed}`).toEqual(resultsIn(before, items));
    // A refused sorting leaves the results as they were and passes the check above, so here it
    // counts as a failure unless the estimate depends on the order.
    if (!dependsOnOrder) expect(problem, `seed ${seed}`).toBeNull();
  }
}, 120_000);
