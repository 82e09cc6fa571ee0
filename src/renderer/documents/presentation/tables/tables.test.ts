import { describe, expect, test } from 'vitest';
import type { TableCell, TableElement } from '../model/table.ts';
import { writeTableStylePartXml } from '../nalvePptxWriter.ts';
import { type DeckOptions, paragraphXml, readTestSlide } from '../testDecks.ts';
import { frameXml, tableXml } from '../testRichDeck.ts';
import { builtInTableStyleCatalogue } from './builtInStyles.ts';

const MEDIUM = '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}';
const GRID = [
  ['a', 'b'],
  ['c', 'd'],
  ['e', 'f'],
];

function readTable(table: string, options: DeckOptions = {}): TableElement {
  const [element] = readTestSlide({ ...options, slides: [{ elements: frameXml('table', table) }] }).elements;
  if (element?.type !== 'table') throw new Error('The slide has no table');
  return element;
}

const properties = (style: string, flags = '') =>
  `<a:tblPr ${flags}><a:tableStyleId>${style}</a:tableStyleId></a:tblPr>`;
const fillOf = (cell: TableCell | undefined) => (cell?.fill?.type === 'solid' ? cell.fill.color : cell?.fill);
const runOf = (cell: TableCell | undefined) => cell?.text?.paragraphs[0]?.runs[0];

test('draws a grid for tables without a style, unless cells set borders', () => {
  const plain = readTable(tableXml(GRID));
  const line = { fill: { type: 'solid', color: '#000000' }, width: 12_700 };
  expect(plain.styleId).toBeUndefined();
  expect(plain.rows[1]?.[0]?.borders).toEqual({ l: line, r: line, b: line });
  expect(
    readTable(tableXml(GRID).replace('<a:tcPr/>', '<a:tcPr><a:lnL/></a:tcPr>')).rows[1]?.[0]?.borders,
  ).toBeUndefined();
});

describe('built-in styles', () => {
  test('set the header, the bands and the borders', () => {
    const { rows } = readTable(tableXml(GRID, properties(MEDIUM, 'firstRow="1" bandRow="1"')));
    expect(rows.map(([cell]) => fillOf(cell))).toEqual(['#4472C4', '#B4C7E7', '#DAE3F3']);
    expect(runOf(rows[0]?.[0])).toMatchObject({ bold: true, color: '#FFFFFF', fontFamily: 'Body' });
    expect(rows[1]?.[0]?.borders?.r?.fill).toEqual({ type: 'solid', color: '#FFFFFF' });
  });

  test.each([
    ['Dark Style 1 - Accent 1', '#0E1727', '#FFFFFF'],
    ['Dark Style 1', '#CCCCCC', '#000000'],
    ['Medium Style 2 - Accent 2', '#FBE5D6', '#000000'],
  ])('%s', (name, fill, text) => {
    const id = builtInTableStyleCatalogue.find((style) => style.name === name)?.id ?? '';
    const cell = readTable(tableXml(GRID, properties(id))).rows[0]?.[0];
    expect([fillOf(cell), runOf(cell)?.color]).toEqual([fill, text]);
  });
});

test('cell properties override the table style', () => {
  const table = tableXml(GRID, properties(MEDIUM)).replace(
    '<a:tcPr/>',
    '<a:tcPr marL="7" anchor="ctr"><a:lnB w="0"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:lnB><a:lnR><a:noFill/></a:lnR><a:noFill/></a:tcPr>',
  );
  const cell = readTable(table).rows[0]?.[0];
  expect(cell?.fill).toBeUndefined();
  expect(cell?.text).toMatchObject({ anchor: 'middle', insets: { l: 7, t: 45_720 } });
  expect(cell?.borders?.b?.fill).toEqual({ type: 'solid', color: '#FFFFFF' });
  expect(cell?.borders?.r).toBeUndefined();
});

test('prefers a style of the presentation over the built-in one with the same id', () => {
  const style = (content: string) => ({
    parts: {
      'ppt/tableStyles.xml': `<a:tblStyleLst><a:tblStyle styleId="${MEDIUM}">${content}</a:tblStyle></a:tblStyleLst>`,
    },
  });
  const part = writeTableStylePartXml('wholeTbl', { text: '112233', fill: 'ABCDEF', bold: true });
  const table = tableXml(GRID, properties(MEDIUM));
  const own = readTable(table, style(part)).rows[0]?.[0];
  expect([fillOf(own), runOf(own)?.color, runOf(own)?.bold]).toEqual(['#ABCDEF', '#112233', true]);
  expect(fillOf(readTable(table, style('')).rows[0]?.[0])).toBe('#DAE3F3');
  expect(writeTableStylePartXml('firstRow', { bold: true })).toBe(
    '<a:firstRow><a:tcTxStyle b="on"></a:tcTxStyle></a:firstRow>',
  );
});

test('finds the column of cells behind a merged cell when covered cells are omitted', () => {
  const cell = (attributes: string) =>
    `<a:tc ${attributes}><a:txBody><a:bodyPr/>${paragraphXml('a')}</a:txBody><a:tcPr/></a:tc>`;
  const columns = '<a:gridCol w="1"/>'.repeat(3);
  const rows = `<a:tr h="1">${cell('gridSpan="2"')}${cell('')}</a:tr><a:tr h="1">${cell('rowSpan="2"')}${cell('hMerge="1"')}${cell('')}</a:tr>`;
  const table = readTable(
    `<a:tbl>${properties(MEDIUM, 'lastCol="1"')}<a:tblGrid>${columns}</a:tblGrid>${rows}</a:tbl>`,
  );
  expect(table.rows[0]?.map((each) => [each.gridSpan, fillOf(each)])).toEqual([
    [2, '#DAE3F3'],
    [undefined, '#4472C4'],
  ]);
  expect(table.rows[1]?.map(({ rowSpan, merged }) => [rowSpan, merged])).toEqual([
    [2, undefined],
    [undefined, true],
    [undefined, undefined],
  ]);
});

test('keeps a table without columns as a passthrough element', () => {
  const slide = readTestSlide({ slides: [{ elements: frameXml('table', '<a:tbl><a:tblGrid/></a:tbl>') }] });
  expect(slide.elements).toMatchObject([{ type: 'passthrough', kind: 'table' }]);
});
