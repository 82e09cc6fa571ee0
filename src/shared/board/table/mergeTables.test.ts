/*
 * Checks how two changed copies of a table are merged over their common base, above all that a
 * text stays in its row. Tables are written as lines with | between the cells, usually changed
 * through the table commands, merged in the order base, own, other, and turned back into lines for
 * comparison. Fixed cases pin down single rules, while the property tests try random sequences of
 * changes with a fixed seed. The last cases follow a selected cell into a table that somebody else
 * has changed.
 */
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { followTableRect, mergeTables } from './mergeTables.ts';
import { applyTableCommand, awaitedCell, type TableCommand } from './tableCommands.ts';
import { normalizeTable, type TableModel } from './tableModel.ts';

/**
 * The lines need equal numbers of cells, because the columns are the total divided by the lines:
 * the six cells of base in three lines give two columns.
 */
const table = (...lines: string[]): TableModel => {
  const cells = lines.flatMap((line) => line.split('|').map((text) => ({ text })));
  return normalizeTable({ rows: lines.length, columns: cells.length / lines.length, cells });
};
const linesOf = ({ rows, columns, cells }: TableModel) =>
  Array.from({ length: rows }, (_, row) =>
    cells
      .slice(row * columns, (row + 1) * columns)
      .map((cell) => cell?.text ?? '')
      .join('|'),
  );
/**
 * Each command gets the selection that the previous one returned, so insert-row followed by write
 * fills the new row below the given one. A command without a result leaves the state as it was.
 */
const after = (model: TableModel, row: number, column: number, ...commands: TableCommand[]) => {
  let state = { model, selection: { row, column } as object };
  for (const command of commands) state = applyTableCommand(state.model, state.selection, command) ?? state;
  return state.model;
};
const write = (text: string): TableCommand => ({ action: 'change-cells', payload: { text } });

const base = table('sofa|2', 'lamp|1', 'rug|');

// Each case lists the own table, the other person's and the expected lines. New rows at the same
// place are both kept, the other person's first. ㅌ is what an input method shows on the way to 타,
// so it yields to 타일, and 41 yields to 41000 as its beginning. 방 is no beginning of 바닥, so the
// cell keeps both as 바닥방. An edit outweighs the removal of its row.
it.each<[string, TableModel, TableModel, string[]]>([
  ['different cells', after(base, 0, 1, write('3')), after(base, 2, 1, write('1')), ['sofa|3', 'lamp|1', 'rug|1']],
  [
    'one cell',
    after(base, 1, 0, write('red lamp')),
    after(base, 1, 0, write('lamp oak')),
    ['sofa|2', 'red lamp oak|1', 'rug|'],
  ],
  [
    'a new row above an edited cell',
    after(base, 1, 1, write('9')),
    after(base, 0, 0, { action: 'insert-row' }, write('bed')),
    ['sofa|2', 'bed|', 'lamp|9', 'rug|'],
  ],
  [
    'a price between rows that the other person added in two places',
    after(base, 1, 1, write('9')),
    table('sofa|2', 'bed|', 'lamp|1', 'rug|', 'desk|'),
    ['sofa|2', 'bed|', 'lamp|9', 'rug|', 'desk|'],
  ],
  [
    'rows that both people added at the end',
    after(base, 2, 0, { action: 'insert-row' }, write('mine')),
    after(base, 2, 0, { action: 'insert-row' }, write('theirs')),
    ['sofa|2', 'lamp|1', 'rug|', 'theirs|', 'mine|'],
  ],
  [
    'new rows whose items begin alike',
    after(base, 2, 0, { action: 'insert-row' }, write('문')),
    after(base, 2, 0, { action: 'insert-row' }, write('문틀')),
    ['sofa|2', 'lamp|1', 'rug|', '문틀|', '문|'],
  ],
  [
    'a new row that contains the first letter of an item with the finished one',
    after(base, 2, 0, { action: 'insert-row' }, write('타일')),
    after(base, 2, 0, { action: 'insert-row' }, write('ㅌ')),
    ['sofa|2', 'lamp|1', 'rug|', '타일|'],
  ],
  [
    'a price with its first digits in an empty cell',
    after(base, 2, 1, write('41000')),
    after(base, 2, 1, write('41')),
    ['sofa|2', 'lamp|1', 'rug|41000'],
  ],
  [
    'words that begin alike in one empty cell',
    after(base, 2, 1, write('방')),
    after(base, 2, 1, write('바닥')),
    ['sofa|2', 'lamp|1', 'rug|바닥방'],
  ],
  [
    'empty rows that both people added at the same place',
    after(base, 0, 0, { action: 'insert-row' }),
    after(base, 0, 0, { action: 'insert-row' }),
    ['sofa|2', '|', '|', 'lamp|1', 'rug|'],
  ],
  [
    'a new column and a removed row',
    after(base, 0, 0, { action: 'insert-column' }, write('new')),
    after(base, 1, 0, { action: 'delete-rows' }),
    ['sofa|new|2', 'rug||'],
  ],
  [
    'a removed row and a removed column',
    after(base, 1, 0, { action: 'delete-rows' }),
    after(base, 0, 1, { action: 'delete-columns' }),
    ['sofa', 'rug'],
  ],
  [
    'a removed row that the other person edited',
    after(base, 1, 0, { action: 'delete-rows' }),
    after(base, 1, 1, write('5')),
    ['sofa|2', 'lamp|5', 'rug|'],
  ],
])('merges %s', (_, mine, theirs, merged) => {
  expect(linesOf(mergeTables(base, mine, theirs))).toEqual(merged);
});

it('keeps every text in its row if three people begin to write in an empty table', () => {
  // The two writers fill different empty rows. rug disappears because the third table cleared it
  // and the own one left it alone.
  const merged = mergeTables(table('', '', 'rug'), table('', 'lamp', 'rug'), table('sofa', '', ''));
  expect(linesOf(merged)).toEqual(['sofa', 'lamp', '']);
});

it('keeps a text in an empty row below a row that somebody else has inserted', () => {
  const before = table('sofa|2', 'lamp|1', '|', '|');
  const mine = after(before, 0, 0, { action: 'insert-row' }, write('bed'));
  // The two empty rows look alike, so their place has to tell which one got rug. It moves from row
  // 2 to row 3, and one empty row remains below.
  const merged = mergeTables(before, mine, after(before, 2, 0, write('rug')));
  expect(linesOf(merged)).toEqual(['sofa|2', 'bed|', 'lamp|1', 'rug|', '|']);
});

it('keeps a price beside its item after a row was inserted and all rows were numbered anew', () => {
  const before = table('1|sofa|', '2|lamp|', '3|rug|');
  // bed takes over the number 1 and the old lines are renumbered, so matching by the first column
  // would put the 9 beside bed instead of sofa.
  const theirs = table('1|bed|', '2|sofa|', '3|lamp|', '4|rug|');
  const merged = mergeTables(before, after(before, 0, 2, write('9')), theirs);
  expect(linesOf(merged)).toEqual(['1|bed|', '2|sofa|9', '3|lamp|', '4|rug|']);
});

it.each([1, 2, 3])('keeps every price beside its item if two people change many rows (seed %i)', async (seed) => {
  type Change = [place: number, isNew: boolean];
  // Each price starts as a copy of its item, so that a price beside the wrong item can be
  // recognized at the end.
  const start = table(...['sofa', 'lamp', 'rug', 'bed', 'desk'].map((item) => `${item}|${item}`));
  const changed = (person: string, changes: readonly Change[]) =>
    changes.reduce((model, [place, isNew], index) => {
      const row = place % model.rows;
      const item = `${person}${index}`;
      // insert-row adds the row below, so the price goes to row + 1.
      if (isNew) return after(after(model, row, 0, { action: 'insert-row' }, write(item)), row + 1, 1, write(item));
      // The name is appended after a space, so the first word of the price is still the item.
      return after(model, row, 1, write(`${linesOf(model)[row]?.split('|')[1]} ${person}`));
    }, start);
  const changes = fc.array(fc.tuple(fc.nat(20), fc.boolean()), { maxLength: 6 });
  const merges = fc.property(changes, changes, (own, others) => {
    const merged = linesOf(mergeTables(start, changed('mine', own), changed('theirs', others)));
    // Nobody removes rows here, so each insertion has to appear as one more row.
    expect(merged).toHaveLength(start.rows + [...own, ...others].filter(([, isNew]) => isNew).length);
    for (const [item, price] of merged.map((line) => line.split('|'))) expect(price?.split(' ')[0]).toBe(item);
  });
  await fc.assert(merges, { seed });
});

it.each([1, 2, 3])(
  'keeps every text in its row if three people fill their own columns downwards (seed %i)',
  async (seed) => {
    const rows = 8;
    // The unit is the same in all rows and the numbers repeat after three, so only the first
    // column tells the rows apart.
    const textOf = (row: number, column: number) => [`item ${row}`, `${(row % 3) + 1}`, 'm²'][column] ?? '';
    const write = (model: TableModel, row: number, column: number) => {
      // One new row is enough, since each person goes down one row at a time.
      const grown = row < model.rows ? model : after(model, model.rows - 1, 0, { action: 'insert-row' });
      return after(grown, row, column, { action: 'change-cells', payload: { text: textOf(row, column) } });
    };
    const turns = fc.array(fc.tuple(fc.nat(2), fc.integer({ min: 1, max: 3 })), { minLength: 30, maxLength: 40 });
    const merges = fc.property(fc.integer({ min: 1, max: 4 }), turns, (startRows, order) => {
      const start = table(...Array.from({ length: startRows }, () => '||'));
      let server = start;
      // base is the server's table that the person last received, own is that table with the texts
      // typed since, and next is the row to fill next.
      const people = [0, 1, 2].map((column) => ({ column, base: start, own: start, next: 0 }));
      // At the end everybody finishes their column; the second round merges again with nothing new
      // to write.
      const everybody = [0, 1, 2, 0, 1, 2].map((person) => [person, rows] as const);
      for (const [index, count] of [...order, ...everybody]) {
        const person = people[index] as (typeof people)[number];
        // last is computed once, before next moves, or the end would move along with it. From row
        // 6 with a count of 3 it is 8, not 9.
        for (const last = Math.min(person.next + count, rows); person.next < last; person.next += 1) {
          person.own = write(person.own, person.next, person.column);
        }
        server = mergeTables(person.base, person.own, server);
        // The person goes on from the merged table, so that the next merge sees just the texts
        // typed afterwards as their change.
        Object.assign(person, { base: server, own: server });
      }
      const filled = Array.from({ length: rows }, (_, row) => [0, 1, 2].map((column) => textOf(row, column)).join('|'));
      expect(linesOf(server)).toEqual(filled);
    });
    await fc.assert(merges, { seed, numRuns: 30 });
  },
);

it('keeps as many own rows as fit, if two people have filled the table', () => {
  const lines = (name: string, count: number) => Array.from({ length: count }, (_, row) => `${name} ${row}`);
  const [first, ...rest] = [table('sofa'), lines('mine', 199), lines('theirs', 5)] as const;
  const [mine, theirs] = rest.map((added) => table('sofa', ...added)) as [TableModel, TableModel];
  const merged = linesOf(mergeTables(first, mine, theirs));
  // The result ends at 200 rows: the common one, all 5 of the other person and the first 194 of
  // the own 199.
  expect(merged).toEqual(['sofa', ...lines('theirs', 5), ...lines('mine', 194)]);
});

it('keeps a row high enough for both texts if two people write in different cells of it', () => {
  const [mine, theirs] = [1.7, 2.4].map((height) => ({ ...base, rowHeights: [height, 1, 1] })) as [
    TableModel,
    TableModel,
  ];
  expect(mergeTables(base, mine, theirs).rowHeights).toEqual([2.4, 1, 1]);
});

it('keeps merged cells around the same texts', () => {
  const merged = after(base, 1, 0, { action: 'merge-cells' });
  const own = applyTableCommand(merged, { row: 1, column: 0, endRow: 1, endColumn: 1 }, { action: 'merge-cells' });
  const theirs = after(base, 0, 0, { action: 'insert-row' }, write('bed'));
  // bed pushes the lamp row from 1 to 2, and the merged cell has to move with it.
  expect(mergeTables(base, own?.model ?? base, theirs).merges).toEqual([
    { row: 2, column: 0, rowSpan: 1, columnSpan: 2 },
  ]);
});

it('keeps the cells that two people merge in different places, and those that one of them splits separate', () => {
  const change = (model: TableModel, row: number, action: 'merge-cells' | 'split-cells') =>
    applyTableCommand(model, { row, column: 0, endRow: row, endColumn: 1 }, { action })?.model ?? model;
  const before = change(base, 0, 'merge-cells');
  const mine = change(change(before, 0, 'split-cells'), 1, 'merge-cells');
  const theirs = after(change(before, 2, 'merge-cells'), 0, 0, { action: 'insert-row' }, write('bed'));
  // bed becomes row 1, which moves the own merged cell from row 1 to 2 and the other person's from
  // 2 to 3. Row 0 is absent because one person split it, although the other still has it merged.
  const merges = [2, 3].map((row) => ({ row, column: 0, rowSpan: 1, columnSpan: 2 }));
  expect(mergeTables(before, mine, theirs).merges).toEqual(merges);
  // Swapping the two tables may change the order of the list, so it is sorted before the
  // comparison.
  expect(mergeTables(before, theirs, mine).merges.toSorted((a, b) => a.row - b.row)).toEqual(merges);
});

it('shows a text that was written in a cell while somebody else merged it with others', () => {
  const selection = { row: 0, column: 0, endRow: 1, endColumn: 1 };
  const theirs = applyTableCommand(base, selection, { action: 'merge-cells' })?.model ?? base;
  const mine = after(base, 1, 1, write('1 oak'));
  for (const merged of [mergeTables(base, mine, theirs), mergeTables(base, theirs, mine)]) {
    // The late text follows the four joined ones in the first cell, because its own cell is now
    // covered by the merged one. The pattern leaves open how it is joined, and the s flag lets the
    // dot match line breaks.
    expect(linesOf(merged)).toEqual([expect.stringMatching(/^sofa\n2\nlamp\n1\n.*oak\|$/s), '|', 'rug|']);
  }
});

it('finds the edited cell after others have added or removed rows', () => {
  const cell = { row: 1, column: 1, endRow: 1, endColumn: 1 };
  const added = after(base, 0, 0, { action: 'insert-row' });
  expect(followTableRect(cell, base, added)).toEqual({ row: 2, column: 1, endRow: 2, endColumn: 1 });
  expect(followTableRect(cell, base, after(base, 1, 0, { action: 'delete-rows' }))).toBeNull();
});

it.each([
  ['m²', 'm'],
  ['바나나', '반'],
])('finds the row of the half-written text below "%s" after that text was entered there', (text, half) => {
  const last = { row: 1, column: 0, endRow: 1, endColumn: 0 };
  // The half-written text also stands in row 2 now, but the edited row is row 1, where it was
  // completed. 반 is a stage of typing 바나나 whose last consonant then moves to the next syllable, so
  // a plain prefix test wouldn't connect the two.
  expect(followTableRect(last, table(text, half), table(text, text, half))).toEqual(last);
});

it('writes below the merged cell that somebody else has added after the last entered text', () => {
  const merges = [{ row: 1, column: 0, rowSpan: 2, columnSpan: 1 }];
  const later = normalizeTable({ ...table('sofa', 'lamp', '', ''), merges });
  // Row 1 holds lamp and row 2 lies under the same merged cell, so the next free cell is in row 3.
  expect(awaitedCell(later, { row: 0, column: 0, endRow: 0, endColumn: 0 })).toMatchObject({ row: 3, mode: 'cell' });
});
