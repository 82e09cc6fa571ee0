import { XMLValidator } from 'fast-xml-parser';
import { expect, test } from 'vitest';
import { writeHwpx } from './hwpxWrite.ts';
import { partOf, partsOf } from './testParts.ts';

const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
const paragraph = (words: string, more = {}) => ({ type: 'paragraph', content: [text(words)], ...more });
const picture = (width: number, height: number) =>
  ({ ext: 'png', mime: 'image/png', width, height, data: Uint8Array.of(1, 2) }) as const;
const table = {
  type: 'table',
  content: { headerRows: 1, rows: [{ cells: [{ content: [text('a')] }, {}] }, { cells: [] }] },
};

const write = (blocks: object[], pictures = new Map()) =>
  writeHwpx({ title: 'A & b', blocks: blocks as never, pictures });
const sectionOf = (blocks: object[], pictures?: Map<string, unknown>) =>
  partOf(write(blocks, pictures), 'Contents/section0.xml');
/** Returns all values of an attribute, in document order. */
const valuesOf = (xml: string, tag: string, attribute: string) =>
  [...xml.matchAll(new RegExp(`<${tag} [^>]*?\\b${attribute}="([^"]*)"`, 'g'))].map(([, value]) => value);

const page = [
  { type: 'heading', props: { level: 1 }, content: [text('h')] },
  paragraph('a\tb\nc', {
    children: [{ type: 'bulletListItem', content: [text('x', { bold: true, textColor: 'red' })] }],
  }),
  { type: 'quote', props: { backgroundColor: 'red' }, content: [text('q')] },
  { type: 'callout', content: [text('c', { underline: true, strike: true, backgroundColor: 'blue' })] },
  { type: 'divider' },
  { type: 'image', id: 'p' },
  table,
];
const pictures = new Map([['p', picture(1000, 500)]]);

test('writes a complete, well-formed package, and equal pages give equal files', () => {
  const file = write(page, pictures);
  const parts = partsOf(file);
  expect(Object.keys(parts)).toEqual([
    'mimetype',
    'version.xml',
    'Contents/header.xml',
    'Contents/section0.xml',
    'BinData/image1.png',
    'Preview/PrvText.txt',
    'settings.xml',
    'META-INF/container.rdf',
    'Contents/content.hpf',
    'META-INF/container.xml',
    'META-INF/manifest.xml',
  ]);
  const notXml = ['mimetype', 'BinData/image1.png', 'Preview/PrvText.txt'];
  for (const [name, xml] of Object.entries(parts))
    if (!notXml.includes(name)) expect(XMLValidator.validate(xml)).toBe(true);
  // Readers expect this entry at a fixed position, uncompressed.
  expect(new TextDecoder().decode(file.subarray(30, 57))).toBe('mimetypeapplication/hwp+zip');
  expect(parts['Preview/PrvText.txt']).toBe('h\r\na\tb\nc\r\nx\r\nq\r\nc\r\n');
  expect(parts['Contents/content.hpf']).toContain('<opf:title>A &amp; b</opf:title>');
  expect(valuesOf(parts['Contents/content.hpf'] ?? '', 'opf:item', 'href')).toContain('BinData/image1.png');
  expect(write(page, pictures)).toEqual(file);
});

test('defines every shape that the text refers to in the header', () => {
  const parts = partsOf(write(page, pictures));
  const header = parts['Contents/header.xml'] ?? '';
  const section = parts['Contents/section0.xml'] ?? '';
  const lists = [
    ['charPr', 'charProperties', 'charPrIDRef'],
    ['paraPr', 'paraProperties', 'paraPrIDRef'],
    ['borderFill', 'borderFills', 'borderFillIDRef'],
    ['style', 'styles', 'styleIDRef'],
  ] as const;
  for (const [shape, list, reference] of lists) {
    const ids = valuesOf(header, `hh:${shape}`, 'id');
    expect(valuesOf(header, `hh:${list}`, 'itemCnt')).toEqual([String(ids.length)]);
    expect(new Set(ids).size).toBe(ids.length);
    const named = [...`${header}${section}`.matchAll(new RegExp(`${reference}="(\\d+)"`, 'g'))].map(([, id]) => id);
    // 4294967295 means that the numbers of the outline look like their text.
    expect(named.filter((id) => !ids.includes(id) && id !== '4294967295')).toEqual([]);
  }
});

test('writes an empty page as one paragraph with the page settings', () => {
  const empty = partsOf(write([]));
  expect(valuesOf(empty['Contents/section0.xml'] ?? '', 'hp:p', 'paraPrIDRef')).toEqual(['0']);
  expect(empty['Contents/section0.xml']).toContain('<hp:secPr ');
  expect(empty['Preview/PrvText.txt']).toBe('\r\n');
  const shapesOf = (parts: Record<string, string>) =>
    ['hh:charPr', 'hh:paraPr', 'hh:borderFill'].map(
      (tag) => valuesOf(parts['Contents/header.xml'] ?? '', tag, 'id').length,
    );
  const [chars, paragraphs, fills] = shapesOf(empty);
  expect(shapesOf(partsOf(write([{ type: 'paragraph' }])))).toEqual([chars, Number(paragraphs) + 1, fills]);
});

test('writes the spacing of headings in both units', () => {
  const header = partOf(write([{ type: 'heading', props: { level: 2 }, content: [text('h')] }]), 'Contents/header.xml');
  const [newer = '', older = ''] = header.slice(header.lastIndexOf('<hh:paraPr ')).split('<hp:default>');
  expect([valuesOf(newer, 'hc:prev', 'value'), valuesOf(newer, 'hc:next', 'value')]).toEqual([['1200'], ['400']]);
  expect([valuesOf(older, 'hc:prev', 'value'), valuesOf(older, 'hc:next', 'value')]).toEqual([['2400'], ['800']]);
  expect(valuesOf(newer, 'hh:breakSetting', 'keepWithNext')).toEqual(['1']);
  expect(valuesOf(header, 'hh:charPr', 'height').at(-1)).toBe('1500');
});

test.each([
  ['keeps rows on one page', 'a', 'TABLE'],
  ['splits rows that are higher than a page', 'a'.repeat(5_000), 'CELL'],
])('%s', (_case, words, pageBreak) => {
  const rows = [{ cells: ['b', words].map((content) => ({ content: [text(content)] })) }];
  expect(valuesOf(sectionOf([{ type: 'table', content: { rows } }]), 'hp:tbl', 'pageBreak')).toEqual([pageBreak]);
});

test('keeps seals beside the names, in lines and in cells', () => {
  const content = [text('Han'), { type: 'inlineImage', props: { id: 'seal', previewWidth: 48 } }, text('(seal)')];
  const table = { type: 'table', content: { rows: [{ cells: [{ type: 'tableCell', content }] }] } };
  const section = sectionOf([{ type: 'paragraph', content }, table], new Map([['seal', picture(96, 96)]]));
  const seal = (number: number) => `Han<.*<hp:curSz width="3600".*"image${number}".*\\(seal\\)<`;
  expect(section).toMatch(new RegExp(`${seal(1)}.*<hp:tc.*${seal(2)}.*</hp:tc>`));
});

test('shrinks a picture that is wider than its cell', () => {
  const cell = { type: 'tableCell', content: [{ type: 'inlineImage', props: { id: 'photo' } }] };
  const table = { type: 'table', content: { columnWidths: [120], rows: [{ cells: [cell] }] } };
  const section = sectionOf([table], new Map([['photo', picture(960, 480)]]));
  expect(section).toContain('<hp:curSz width="7980" height="3990"/>');
});

test('applies a page break to the next paragraph', () => {
  const breaks = (...blocks: object[]) => valuesOf(sectionOf(blocks), 'hp:p', 'pageBreak').join('');
  const pageBreak = { type: 'pageBreak' };
  expect(breaks(paragraph('a'), pageBreak, pageBreak, paragraph('b'))).toBe('01');
  expect(breaks(paragraph('a'), pageBreak)).toBe('01');
});

test('numbers the cells of a leading table first, and keeps the page settings in the paragraph around it', () => {
  const section = sectionOf([table, { type: 'image', id: 'p' }], new Map([['p', picture(10, 10)]]));
  expect(valuesOf(section, 'hp:p', 'id')).toEqual(['4', '0', '1', '2', '3', '5']);
  expect(section.indexOf('<hp:secPr ')).toBeLessThan(section.indexOf('<hp:tbl '));
  expect([valuesOf(section, 'hp:tbl', 'id'), valuesOf(section, 'hp:pic', 'id')]).toEqual([['1000'], ['1001']]);
  expect(valuesOf(section, 'hp:cellSz', 'width')).toEqual(Array(4).fill('21260'));
  expect(valuesOf(section, 'hp:tc', 'header')).toEqual(['1', '1', '0', '0']);
});

test.each([
  [1000, 500, undefined, [42_520, 21_260], ['0.566933', '0.566933']],
  [500, 3000, 500, [10_833, 65_000], ['0.28888', '0.288889']],
  [100, 50, 1000, [30_000, 15_000], ['4', '4']],
  [30_000, 1, undefined, [42_520, 1], ['0.018898', '0.013333']],
])('a picture of %i by %i pixels shown at %s', (width, height, previewWidth, size, factors) => {
  const section = sectionOf(
    [{ type: 'image', id: 'p', props: { previewWidth } }],
    new Map([['p', picture(width, height)]]),
  );
  expect([valuesOf(section, 'hp:curSz', 'width'), valuesOf(section, 'hp:curSz', 'height')].flat().map(Number)).toEqual(
    size,
  );
  expect([valuesOf(section, 'hc:scaMatrix', 'e1'), valuesOf(section, 'hc:scaMatrix', 'e5')].flat()).toEqual(factors);
});

test('keeps hanging indents and row heights', () => {
  const file = write([
    paragraph('제1조', { props: { spacing: 'i30 f-30' } }),
    { ...table, props: { rowHeights: '[null,80]' } },
  ]);
  const header = partOf(file, 'Contents/header.xml');
  expect(valuesOf(header, 'hc:intent', 'value')).toContain('-3000');
  expect(valuesOf(partOf(file, 'Contents/section0.xml'), 'hp:cellSz', 'height')).toEqual([
    '1400',
    '1400',
    '6000',
    '6000',
  ]);
});

test('keeps the addresses of links', () => {
  const link = { type: 'link', href: 'https://oak.example/?raw="a;b"', content: [{ type: 'text', text: 'Oak' }] };
  const page = { title: 'Oak', blocks: [{ type: 'paragraph', content: [link] }] };
  const section = partOf(writeHwpx(page), 'Contents/section0.xml');
  expect(section).toContain('>https\\://oak.example/?raw=&quot;a\\;b&quot;;1;0;0;</hp:stringParam>');
  expect(section).toMatch(/<hp:fieldBegin id="1".*Oak.*<hp:fieldEnd beginIDRef="1"/);
});
