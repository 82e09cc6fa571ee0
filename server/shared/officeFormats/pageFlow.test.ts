import { expect, test } from 'vitest';
import { type FlowItem, type FlowParagraph, type FlowTable, pageFlow } from './pageFlow.ts';
import { readPicture } from './pictureInfo.ts';

const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
const block = (type: string, words = '', more = {}) => ({ type, content: words ? [text(words)] : [], ...more });
const asText = (flow: readonly FlowItem[]) =>
  flow.map((item) => {
    if (item.type !== 'paragraph') return item.type;
    return `${item.indent}${item.prefix ?? ''}|${item.runs.map((run) => run.text).join('')}`;
  });

test('numbers list items and chooses bullets by depth', () => {
  const item = (words: string, children: object[] = []) => block('numberedListItem', words, { children });
  const deep = ['a', 'b', 'c', 'd', 'e'].reduceRight<object[]>(
    (children, words) => [block('bulletListItem', words, { children })],
    [],
  );
  const flow = pageFlow([
    item('one', [item('inner')]),
    item('two'),
    block('paragraph', 'between'),
    item('again'),
    block('paragraph', 'an aside'),
    block('numberedListItem', 'continued', { props: { start: 3 } }),
    item('next'),
    ...(deep as ReturnType<typeof block>[]),
    block('checkListItem', 'done', { props: { checked: true } }),
    block('heading', 'h', { children: [block('paragraph', 'p')] }),
    item('last', [block('paragraph', 'a) clause')]),
  ]);
  expect(asText(flow)).toEqual([
    '11.|one',
    '21.|inner',
    '12.|two',
    '0|between',
    '11.|again',
    '0|an aside',
    '13.|continued',
    '14.|next',
    '1•|a',
    '2◦|b',
    '3▪|c',
    '4▫|d',
    '5•|e',
    '1☑|done',
    '0|h',
    '1|p',
    '11.|last',
    '2|a) clause',
  ]);
});

test('takes colors from the palette, and only safe addresses of links', () => {
  const content = [
    text('a', { bold: 'true', italic: true, textColor: 'red' }),
    { type: 'link', href: 'file:///etc', content: [text('file')] },
    { type: 'link', href: 'https://oak.example', content: [text('link')] },
    { type: 'inlineImage' },
  ];
  const props = { textAlignment: 'middle', textColor: 'constructor', backgroundColor: 'blue' };
  const [paragraph] = pageFlow([{ type: 'paragraph', props, content }]) as FlowParagraph[];
  expect(paragraph).toMatchObject({ align: 'left', color: null, background: 'DDEBF1' });
  expect(paragraph?.runs).toMatchObject([
    { text: 'a', bold: false, italic: true, color: 'E03E3E' },
    { text: 'file', color: null },
    { text: 'link', href: 'https://oak.example', underline: true },
  ]);
  expect(paragraph?.runs[1]).not.toHaveProperty('href');
  const [callout] = pageFlow([{ type: 'callout', props: { tone: 'warning', backgroundColor: 'red' } }]);
  expect(callout).toMatchObject({ role: 'callout', background: 'FBF3DB' });
  const levels = [0, 1, 5, 'x'].map((level) => pageFlow([{ type: 'heading', props: { level } }])[0]);
  expect(levels.map((heading) => (heading as FlowParagraph).role)).toEqual([
    'heading1',
    'heading1',
    'heading3',
    'heading1',
  ]);
});

test('keeps the columns of cells next to merged cells', () => {
  const cell = (words: string, props: object = {}) => ({ type: 'tableCell', props, content: [text(words)] });
  const rows = [
    { cells: [cell('a', { colspan: 2 }), cell('b', { rowspan: 2 })] },
    { cells: [cell('c'), cell('d')] },
    { cells: [cell('e')] },
  ];
  const [table] = pageFlow([{ type: 'table', content: { rows } }]) as FlowTable[];
  expect(
    table?.rows.map((row) =>
      row.map(({ runs, column, colSpan, rowSpan }) => [runs[0]?.text ?? '', column, colSpan, rowSpan].join()),
    ),
  ).toEqual([
    ['a,0,2,1', 'b,2,1,2'],
    ['c,0,1,1', 'd,1,1,1'],
    ['e,0,1,1', ',1,1,1', ',2,1,1'],
  ]);
});

test('writes white text on the dark cells of an imported table', () => {
  const cell = (backgroundColor: string) => ({ type: 'tableCell', props: { backgroundColor }, content: [text('a')] });
  const rows = [{ cells: [cell('#1f3864'), cell('blue'), cell('#ffffff')] }];
  const [table] = pageFlow([{ type: 'table', content: { rows } }]) as FlowTable[];
  expect(table?.rows[0]?.map(({ background, color }) => [background, color])).toEqual([
    ['1F3864', 'FFFFFF'],
    ['DDEBF1', null],
    [null, null],
  ]);
});

test('fills short table rows up to the widest row', () => {
  const cell = (words: string) => ({ type: 'tableCell', props: { textAlignment: 'right' }, content: [text(words)] });
  const rows = [{ cells: [cell('a'), [text('b')]] }, { cells: [cell('c')] }, {}];
  const content = { rows, headerRows: 1, columnWidths: [0, 120, 5] };
  const [table] = pageFlow([{ type: 'table', content }]) as FlowTable[];
  expect(table).toMatchObject({ headerRows: 1, columnWidths: [null, 120] });
  expect(table?.rows.map((row) => row.map(({ align, runs }) => align + (runs[0]?.text ?? '')))).toEqual([
    ['righta', 'left'],
    ['rightc', 'left'],
    ['left', 'left'],
  ]);
});

test('ignores the empty paragraph at the end of the page', () => {
  expect(asText(pageFlow([block('paragraph', 'a'), block('divider'), block('paragraph'), block('quote')]))).toEqual([
    '0|a',
    'divider',
  ]);
  expect(asText(pageFlow([block('paragraph')]))).toEqual(['0|']);
  expect(pageFlow([])).toEqual([]);
});

const picture = { ext: 'png', mime: 'image/png', width: 10, height: 10, data: new Uint8Array() } as const;

test('puts captions and indented text below pictures, and rejects pages with unsupported blocks', () => {
  const children = [block('paragraph', 'note')];
  const image = { type: 'image', id: 'a', props: { caption: ' c ', previewWidth: 300 }, children };
  const item = block('numberedListItem', 'x');
  const flow = pageFlow([item, image, item], { pictures: new Map([['a', picture]]) });
  expect(asText(flow)).toEqual(['11.|x', 'picture', '0|c', '1|note', '11.|x']);
  expect(flow[1]).toEqual({ type: 'picture', picture, width: 300 });
  for (const type of [
    'image',
    'imageRow',
    'toggleListItem',
    'codeBlock',
    'estimate',
    'officeFileLink',
    'constructor',
  ]) {
    expect(() => pageFlow([{ type }])).toThrow('office_page_block_unsupported');
  }
});

const bytes = (...parts: (string | number[])[]) => {
  const all = parts.flatMap((part) =>
    typeof part === 'string' ? [...part].map((letter) => letter.charCodeAt(0)) : part,
  );
  return Uint8Array.from([...all, ...Array(Math.max(0, 40 - all.length)).fill(0)]);
};
const png = (width: number[]) => bytes('\x89PNG\r\n\x1a\n', [0, 0, 0, 13], 'IHDR', width, [0, 0, 0, 9]);
const tables = [0xff, 0xc4, 0, 4, 1, 1];

test.each([
  ['png', png([0, 0, 0x75, 0x30]), [30_000, 9]],
  ['a png too wide', png([0, 0, 0x75, 0x31]), null],
  ['jpg', bytes([0xff, 0xd8, 0xff, 0xff, ...tables.slice(1), 0xff, 0xc2, 0, 11, 8, 0, 5, 1, 0]), [256, 5]],
  ['a jpg without a frame', bytes([0xff, 0xd8, ...tables]), null],
  ['gif', bytes('GIF89a', [2, 1, 3, 0]), [258, 3]],
  ['bmp', bytes('BM', Array(16).fill(0), [4, 0, 0, 0], [0x20, 0xfe, 0xff, 0xff]), [4, 480]],
  ['a webp', bytes('RIFF....WEBP'), null],
  ['a short png', png([0, 0, 0, 9]).subarray(0, 25), null],
])('%s', (_case, file, size) => {
  const info = readPicture(file);
  expect(info && [info.width, info.height]).toEqual(size);
});
