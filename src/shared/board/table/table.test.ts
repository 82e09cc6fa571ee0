import { expect, it } from 'vitest';
import { listOf } from '../../records/looseValues.ts';
import { cloneBoardRecord } from '../content/plainValues.ts';
import {
  applyTableCommand,
  growTableForPaste,
  insertTableColumn,
  insertTableRow,
  moveTableSelection,
  resizeAdjacentTracks,
  type TableCommand,
} from './tableCommands.ts';
import { tableCellHtml, tableKeyCommand } from './tableInput.ts';
import {
  cellIndex,
  createTable,
  EMPTY_CELL,
  expandRectToMerges,
  MAX_TABLE_ROWS,
  normalizeTable,
  type TableCell,
  type TableModel,
  visibleTableCells,
  withFontSizes,
} from './tableModel.ts';
import { tablePart, tableToHtml, tableToText, textToLines } from './tableTransfer.ts';

const merge = { row: 0, column: 0, rowSpan: 2, columnSpan: 2 };
const merged = normalizeTable({ ...createTable(3, 3), merges: [merge] });
const placeOf = ({ row, column }: { row: number; column: number }) => [row, column];

/** Creates a table in which each cell contains its original position. */
function labelled(rows: number, columns: number, merges: TableModel['merges'] = []): TableModel {
  const cells = Array.from({ length: rows * columns }, (_, index) => ({
    text: `${Math.floor(index / columns)}${index % columns}`,
  }));
  return normalizeTable({ rows, columns, cells, merges });
}
const textsOf = (table: TableModel | undefined) => table && visibleTableCells(table).map(({ cell }) => cell.text);
const run = (table: TableModel, selection: object, command: TableCommand) =>
  applyTableCommand(table, selection, command);

it('returns a merged cell once and never selects only a part of it', () => {
  const cells = visibleTableCells(merged);
  expect(cells.map(placeOf)).toEqual([
    [0, 0],
    [0, 2],
    [1, 2],
    [2, 0],
    [2, 1],
    [2, 2],
  ]);
  expect(cells[0]).toMatchObject({ rowSpan: 2, columnSpan: 2 });
  const rect = { row: 1, column: 1, endRow: 1, endColumn: 2 };
  expect(expandRectToMerges(rect, cells)).toEqual({ row: 0, column: 0, endRow: 1, endColumn: 2 });
});

it.each([
  [{ row: 1, column: 1 }, 'down', [2, 0]],
  [{ row: 0, column: 0 }, 'right', [0, 2]],
  [{ row: 2, column: 2 }, 'next', [0, 0]],
  [{ row: 0, column: 0 }, 'previous', [2, 2]],
  [{ row: 2, column: 0 }, 'up', [0, 0]],
  [{ row: 2, column: 2 }, 'down', [2, 2]],
])('moves from %j "%s" to %j', (selection, direction, target) => {
  expect(placeOf(moveTableSelection(selection, merged, direction))).toEqual(target);
});

it('continues in the next row after the last column, and in a new row after the last cell', () => {
  const table = labelled(2, 2);
  expect(run(table, { row: 0, column: 1 }, { action: 'next' })?.selection).toMatchObject({ row: 1, column: 0 });
  const grown = run(table, { row: 1, column: 1 }, { action: 'next' });
  expect([grown?.model.rows, grown?.selection]).toMatchObject([3, { row: 2, column: 0 }]);
  expect(run(table, { row: 0, column: 0 }, { action: 'previous' })).toBeNull();
});

it.each(['up', 'left'] as const)(
  'stays in the first cell with "%s", so that the next letter replaces nothing',
  (action) => {
    expect(run(labelled(2, 2), { row: 0, column: 0 }, { action })).toBeNull();
  },
);

it.each([
  [
    { key: 'Tab', shiftKey: true },
    { type: 'move', direction: 'previous' },
  ],
  [{ key: 'Enter' }, { type: 'move', direction: 'down' }],
  [{ key: 'Enter', altKey: true }, { type: 'newline' }],
  [{ key: 'Enter', nativeEvent: { isComposing: true } }, undefined],
  [{ key: 'a' }, undefined],
])('converts the key %j into a command', (event, command) => {
  expect(tableKeyCommand(event)).toEqual(command);
});

it('escapes the text and styles of a cell in HTML', () => {
  const html = tableCellHtml({ text: 'a < b', underline: true, linethrough: true, fontFamily: 'x"; color: red' });
  expect(html).toContain('text-decoration:underline line-through');
  expect(html).toContain('>a &lt; b</td>');
  expect(html).not.toContain('red');
  expect(tableCellHtml({ backgroundColor: 'url(https://example.com/x)' })).not.toContain('example');
});

it.each<[readonly number[], number, number, readonly number[]]>([
  [[1, 1], 1, 0.4, [1.8, 0.2]],
  [[1, 1], 1, 0.6, [1.95, 0.05]],
  [[1, 1], 0, 0.4, [1, 1]],
  [[1, 1], 2, 0.4, [1, 1]],
  [[1, 1], 1, Number.NaN, [1, 1]],
])('with sizes %j, moves border %d by %d', (sizes, border, delta, expected) => {
  const resized = resizeAdjacentTracks(sizes, border, delta);
  expect(resized.map((size) => Number(size.toFixed(9)))).toEqual(expected);
});

it('widens the table when a column border is dragged, instead of squeezing the next column', () => {
  const drag = (delta: number) =>
    run(labelled(1, 2), { row: 0, column: 0 }, { action: 'resize-column', payload: { border: 1, delta } });
  expect(drag(0.5)?.model.columnWidths).toEqual([2, 1]);
  expect(drag(-3)?.model.columnWidths).toEqual([0.05, 1]);
});

it('keeps the styles of single words beside their letters when the text of a cell changes', () => {
  const cell = { text: 'Oak floor 12 m²', textRuns: [{ start: 4, end: 9, fontWeight: 700, textColor: '#f00' }] };
  const table = normalizeTable({ rows: 1, columns: 1, cells: [cell] });
  const changed = (payload: Partial<TableCell>) => {
    const { textRuns, text = '' } =
      run(table, { row: 0, column: 0 }, { action: 'change-cells', payload })?.model.cells[0] ?? {};
    return textRuns?.map(({ start, end, ...style }) => ({ words: text.slice(start, end), ...style }));
  };
  const look = { fontWeight: 700, textColor: '#f00' };
  expect(changed({ text: 'White oak floor 12 m²' })).toEqual([{ words: 'floor', ...look }]);
  expect(changed({ text: 'Oak flooring 12 m²' })).toEqual([{ words: 'flooring', ...look }]);
  expect(changed({ text: 'Oak 12 m²' })).toBeUndefined();
  expect(changed({ textColor: '#00f' })).toEqual([{ words: 'floor', fontWeight: 700 }]);
});

it('enlarges the table for pasted cells and keeps existing ones in place', () => {
  const grown = growTableForPaste(labelled(3, 3), { row: 2, column: 2 }, { rows: 2, columns: 2 });
  expect([grown.rows, grown.columns, grown.rowHeights]).toEqual([4, 4, [1, 1, 1, 1]]);
  expect(grown.cells[cellIndex(grown, 2, 1)]?.text).toBe('21');
  const pasted = run(
    labelled(2, 2),
    { row: 1, column: 1 },
    {
      action: 'paste-cells',
      payload: { cells: [[{ text: 'a' }, { text: 'b' }]] },
    },
  );
  expect(textsOf(pasted?.model)).toEqual(['00', '01', '', '10', 'a', 'b']);
  expect(pasted?.selection).toMatchObject({ row: 1, column: 1, endColumn: 2 });
  const large = withFontSizes(labelled(1, 1), () => 40);
  const { cells } = growTableForPaste(large, { row: 0, column: 0 }, { rows: 2, columns: 2 });
  expect(cells.map((cell) => cell?.fontSize)).toEqual([40, 40, 40, 40]);
});

it('pastes below the last row if that was just finished with Enter, and keeps the cell of a full table open', () => {
  const entered = run(labelled(1, 2), { row: 0, column: 1 }, { action: 'enter' });
  const pasted = run(entered!.model, entered!.selection, {
    action: 'paste-cells',
    payload: { cells: [[{ text: 'a' }]] },
  });
  expect(textsOf(pasted?.model)).toEqual(['00', '01', '', 'a']);
  expect(run(labelled(MAX_TABLE_ROWS, 1), { row: MAX_TABLE_ROWS - 1 }, { action: 'enter' })).toBeNull();
});

it('inserts rows and columns inside merged cells, up to the maximum size', () => {
  const table = labelled(3, 3, [merge]);
  expect(insertTableRow(table, 0).merges).toEqual([{ ...merge, rowSpan: 3 }]);
  expect(insertTableColumn(table, 0, { position: 'before' }).merges).toEqual([{ ...merge, column: 1 }]);
  const tall = createTable(MAX_TABLE_ROWS, 2);
  expect(insertTableRow(tall)).toEqual(tall);
  expect(insertTableColumn(tall).columns).toBe(3);
});

it('adds rows as high as the smallest one, and not as one with a long text', () => {
  const table = { ...labelled(2, 2), rowHeights: [1, 9] };
  expect(run(table, { row: 1, column: 0 }, { action: 'insert-row' })?.model.rowHeights).toEqual([1, 9, 1]);
  expect(run(table, { row: 1, column: 1 }, { action: 'next' })?.model.rowHeights).toEqual([1, 9, 1]);
});

it('keeps the text of merged cells when rows or columns are deleted', () => {
  const table = labelled(3, 3, [merge]);
  const rows = run(table, { row: 0, column: 2 }, { action: 'delete-rows' });
  expect(textsOf(rows?.model)).toEqual(['00', '12', '20', '21', '22']);
  const columns = run(table, { row: 2, column: 0 }, { action: 'delete-columns' });
  expect(textsOf(columns?.model)).toEqual(['00', '02', '12', '21', '22']);
  expect(run(table, { mode: 'table' }, { action: 'delete-rows' })).toBeNull();
});

it('keeps all texts when cells are merged', () => {
  const joined = run(labelled(2, 2), { row: 0, column: 0, endColumn: 1 }, { action: 'merge-cells' });
  expect(textsOf(joined?.model)).toEqual(['00\n01', '10', '11']);
  const split = run(joined!.model, joined!.selection, { action: 'split-cells' });
  expect(textsOf(split?.model)).toEqual(['00\n01', '', '10', '11']);
});

it('converts cells to spreadsheet text and back, with line breaks, tabs and quotes', () => {
  const texts = ['Oak', 'two\nlines', 'a\tb', 'say "hi"', '"', ''];
  const table = normalizeTable({ rows: 3, columns: 2, cells: texts.map((text) => ({ text })) });
  expect(textToLines(tableToText(table)).flat()).toEqual(texts);
  expect(textToLines('a "b" c\t"open\r\nlast\t\r\n')).toEqual([
    ['a "b" c', '"open'],
    ['last', ''],
  ]);
  expect(textToLines('"natural"')).toEqual([['"natural"']]);
  // Quotes also repeat the cell above.
  expect(textToLines('Paint\t"\nTiles\t"\t9')).toEqual([
    ['Paint', '"'],
    ['Tiles', '"', '9'],
  ]);
  const part = tablePart(labelled(3, 3, [merge]), { row: 0, column: 0, endRow: 1, endColumn: 2 });
  expect([textsOf(part), part.merges]).toEqual([['00', '02', '12'], [merge]]);
  expect(tableToHtml(part)).toContain('<td rowspan="2" colspan="2" style=');
});

it.each([
  ...['00123', '3-5', '1/2', '8801234567890123'].map((text) => [text, true] as const),
  ...['1,200', '0.5', '2026-12-29', 'Oak 3-5'].map((text) => [text, false] as const),
])('copies "%s" with text format for spreadsheets: %s', (text, isText) => {
  const html = tableToHtml(normalizeTable({ rows: 1, columns: 1, cells: [{ text }] }));
  expect(html.includes(`<td style="mso-number-format:'\\@';`)).toBe(isText);
});

it('keeps unchanged cells as the same objects and normalizes the others', () => {
  const cells = [{ ...EMPTY_CELL, text: 'Oak' }, { ...EMPTY_CELL, text: 'Linen' }, { text: 'Cork' }];
  const stored = cloneBoardRecord({ rows: 1, columns: 3, cells });
  const next = applyTableCommand(stored, null, { action: 'change-cells', payload: { text: 'Ash' } });
  expect(next?.model.cells).toEqual(['Ash', 'Linen', 'Cork'].map((text) => ({ ...EMPTY_CELL, text })));
  expect(next?.model.cells[1]).toBe(listOf(stored.cells)[1]);
});

it('rejects tables of a newer version', () => {
  expect(() => normalizeTable({ rows: 2, columns: 2, schemaVersion: 2 })).toThrow('table_schema_unsupported');
  expect(() => normalizeTable({ rows: 0, columns: 2 })).toThrow('table_schema_unsupported');
});
