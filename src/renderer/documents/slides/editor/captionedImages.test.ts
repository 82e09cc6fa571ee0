// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest';
import type { Rect as Box } from '../../../../shared/board/geometry/rects.ts';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import { textStyleOf } from '../../../board/text/textStyle.ts';
import { captionedImages } from './captionedImages.ts';

// Node.js does not have this function yet.
beforeAll(() => {
  Object.assign(Uint8Array, { fromBase64: (base64: string) => Uint8Array.from(Buffer.from(base64, 'base64')) });
});

const PAGE = { width: 1684, height: 1191 };
const photo = (name: string) => `<img alt="${name}" src="data:image/png;base64,${'AAAA'.repeat(600)}">`;
const TABLE = '<table><tr><td>Oak</td><td>12</td></tr></table>';
const LONG = `Ash${' with white oil'.repeat(9)}`;

test.each([
  ['above', `<p>Oak</p>${photo('oak')}<p>Ash</p>${photo('ash')}`, ['Oak', 'image_0', 'Ash', 'image_1']],
  ['below', `${photo('oak')}<p>Oak</p>${photo('ash')}<p>Ash</p>`, ['image_0', 'Oak', 'image_1', 'Ash']],
  [
    'below, and a title above all',
    `<h1>Floors</h1>${photo('oak')}<p>Oak</p>${photo('ash')}<p>Ash</p>`,
    ['Floors', 'image_0', 'Oak', 'image_1', 'Ash'],
  ],
  [
    'above, even if one has several lines',
    `<p>Oak</p>${photo('oak')}<p>${LONG}</p>${photo('ash')}`,
    ['Oak', 'image_0', LONG, 'image_1'],
  ],
  [
    'above, also with a table',
    `<p>Oak</p>${photo('oak')}${TABLE}${photo('ash')}`,
    ['Oak', 'image_0', 'table_2', 'image_1'],
  ],
])('places photos beside each other with their captions %s', async (_case, html, order) => {
  const copied = captionedImages(html, PAGE);
  const items = copied?.scene.items ?? [];
  const nameOf = ({ node }: (typeof items)[number]) => String(node.data.textHtml ?? node.id);
  expect(items.map(nameOf).map((name) => name.replace(/<[^>]+>/g, ''))).toEqual(order);
  const columns = Map.groupBy(items, ({ x }) => x);
  const [first = [], second = []] = columns.values();
  expect([columns.size, second.length]).toEqual([2, 2]);
  for (const column of [first, second])
    for (const [index, { y, height }] of column.entries())
      expect(column[index + 1]?.y ?? Infinity).toBeGreaterThanOrEqual(y + height);
  const files = await copied?.readImagesById();
  expect([...(files ?? [])].map(([id, { name }]) => [id, name])).toEqual([
    ['image_0', 'oak.png'],
    ['image_1', 'ash.png'],
  ]);
});

test('places everything below each other if texts could belong to either photo', () => {
  const { scene } = captionedImages(`<p>Floors</p>${photo('oak')}<p>Oak</p>${photo('ash')}<p>Ash</p>`, PAGE) ?? {};
  expect(scene?.items.map(({ x, y }) => [x, y])).toEqual([0, 56, 320, 376, 640].map((y) => [0, y]));
});

test.each([
  ['a list above', ['<ul><li>Oak</li></ul>', '<p>Oak</p>', '<p>Ash</p>'], ['left', 'center', 'center']],
  ['a paragraph', ['<h1>Floors</h1>', '<p>Oak</p>', `<p>${LONG}</p>`], ['center', 'left', 'left']],
  ['a caption with two lines', ['', '<p>Oak</p>', '<p>Ash</p><p>12 mm</p>'], ['left', 'left']],
])('centers short captions, but not %s', (_case, texts, expected) => {
  const items = captionedImages(texts.join(photo('oak')), PAGE)?.scene.items ?? [];
  const nodes = items.map(({ node }) => node).filter(({ type }) => type === 'textNode');
  expect(nodes.map((node) => textStyleOf(node).textAlign)).toEqual(expected);
});

test('places the photos of a material table on their cells, and the heading above it', async () => {
  const row = (name: string, words = '') => `<tr><td>${photo(name)}${words}</td><td>${name}</td><td>12,000</td></tr>`;
  const rows = `<tr><th>Photo</th><th>Name</th><th>Price</th></tr>${row('oak')}${row('ash', '<br>Sample')}`;
  const copied = captionedImages(
    `<h1>Floors</h1><table>${rows}</table><p>Below</p><table><tr><td>${photo('room')}</td></tr></table>`,
    PAGE,
  );
  const items = copied?.scene.items ?? [];
  const boxOf = (id: string) => items.find((item) => item.id === id) ?? { x: 0, y: 0, width: 0, height: 0 };
  const order = ['text_0', 'table_1', 'image_0', 'image_1', 'text_4', 'image_2'];
  expect(items.map(({ id }) => id)).toEqual(order);
  const [table, oak, ash] = ['table_1', 'image_0', 'image_1'].map(boxOf) as [Box, Box, Box];
  const model = items[1]?.node.data.table as TableModel;
  expect(model.cells.map((cell) => cell?.text)).toEqual([
    'Photo',
    'Name',
    'Price',
    '',
    'oak',
    '12,000',
    'Sample',
    'ash',
    '12,000',
  ]);
  const [title = 0, first = 0, second = 0] = model.rowHeights;
  const tops = [table.y + title, table.y + title + first, table.y + title + first + second];
  for (const [index, { x, y, width, height }] of [oak, ash].entries()) {
    expect(y).toBeGreaterThan(tops[index] ?? Infinity);
    expect(y + height).toBeLessThan(tops[index + 1] ?? 0);
    expect([x > table.x, x + width < table.x + table.width]).toEqual([true, true]);
  }
  const files = await copied?.readImagesById();
  expect([...(files ?? [])].map(([id, { name }]) => [id, name])).toEqual([
    ['image_0', 'oak.png'],
    ['image_1', 'ash.png'],
    ['image_2', 'room.png'],
  ]);
});

test.each([
  ['one text', `<p>Oak</p>${photo('oak')}${photo('ash')}`],
  ['a long text', `<p>Oak</p>${photo('oak')}<p>${'Ash '.repeat(100)}</p>`],
  ['a long table', `<p>Oak</p>${photo('oak')}${TABLE.replace(/<tr.*tr>/, (row) => row.repeat(30))}`],
  [
    'a long table, also if they are in it',
    `<table>${`<tr><td>${photo('oak')}</td><td>Oak</td></tr>`.repeat(40)}</table>`,
  ],
  ['a long text and in a table', `<p>${'Ash '.repeat(100)}</p>${TABLE.replace('12', photo('ash'))}`],
])('leaves photos with %s to the usual paste', (_case, html) => {
  expect(captionedImages(html, PAGE)).toBeNull();
});
