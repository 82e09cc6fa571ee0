import { XMLParser, XMLValidator } from 'fast-xml-parser';
import { expect, test } from 'vitest';
import { writeDocx } from './docxWrite.ts';
import { partOf, partsOf } from './testParts.ts';

const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
const bodyOf = (...blocks: object[]) => {
  const document = partOf(writeDocx({ title: 't', blocks: blocks as never }), 'word/document.xml');
  return /<w:body>(.*)<w:sectPr>/s.exec(document)?.[1] ?? '';
};
const table = (columnWidths: unknown[], headerRows = 0) => {
  const cells = columnWidths.map(() => ({ type: 'tableCell', content: [text('c')] }));
  return { type: 'table', content: { headerRows, columnWidths, rows: [{ cells }, { cells }] } };
};
const gridOf = (block: object) =>
  [...bodyOf(block).matchAll(/<w:gridCol w:w="(\d+)"\/>/g)].map(([, width]) => Number(width));

test('writes a complete, well-formed package, and equal pages give equal files', () => {
  const page = { title: 'A & <b>\u0001', blocks: [{ type: 'paragraph', content: [text('a\u0000b\ud83d')] }] };
  const parts = partsOf(writeDocx(page));
  expect(Object.keys(parts)).toEqual([
    '[Content_Types].xml',
    '_rels/.rels',
    'word/document.xml',
    'word/_rels/document.xml.rels',
    'word/styles.xml',
    'docProps/core.xml',
  ]);
  for (const xml of Object.values(parts)) expect(XMLValidator.validate(xml)).toBe(true);
  const core = new XMLParser().parse(parts['docProps/core.xml'] ?? '');
  expect(core['cp:coreProperties']).toEqual({ 'dc:title': 'A & <b>', 'dc:creator': 'Tarvexbrd' });
  expect(parts['word/document.xml']).toContain('<w:t xml:space="preserve">ab</w:t>');
  expect(writeDocx(page)).toEqual(writeDocx(page));
});

test('writes the cells of a header column like those of a header row', () => {
  const cells = ['name', 'oak'].map((words) => ({ type: 'tableCell', content: [text(words)] }));
  const [head = '', cell = ''] = bodyOf({ type: 'table', content: { headerCols: 1, rows: [{ cells }] } }).split(
    '</w:tc>',
  );
  for (const look of ['<w:b/>', 'w:fill="EBECED"']) {
    expect(head).toContain(look);
    expect(cell).not.toContain(look);
  }
});

test.each([
  ['no blocks', [], '<w:p/>'],
  ['an empty paragraph', [{ type: 'paragraph' }], '<w:p></w:p>'],
  [
    'tabs and line breaks',
    [{ type: 'paragraph', content: [text('a\tb\nc', { bold: true })] }],
    '<w:p><w:r><w:rPr><w:b/></w:rPr><w:t xml:space="preserve">a</w:t><w:tab/><w:t xml:space="preserve">b</w:t><w:br/><w:t xml:space="preserve">c</w:t></w:r></w:p>',
  ],
  [
    'a red list item',
    [{ type: 'numberedListItem', props: { textColor: 'red' }, content: [text('x')] }],
    '<w:p><w:pPr><w:ind w:left="400"/></w:pPr><w:r><w:rPr><w:color w:val="E03E3E"/></w:rPr><w:t xml:space="preserve">1. </w:t></w:r><w:r><w:rPr><w:color w:val="E03E3E"/></w:rPr><w:t xml:space="preserve">x</w:t></w:r></w:p>',
  ],
  [
    'a quote',
    [{ type: 'quote', props: { textAlignment: 'justify' }, content: [text('x')] }],
    '<w:p><w:pPr><w:pStyle w:val="Quote"/><w:pBdr><w:left w:val="single" w:sz="18" w:space="8" w:color="9B9A97"/></w:pBdr><w:ind w:left="400"/><w:jc w:val="both"/></w:pPr><w:r><w:t xml:space="preserve">x</w:t></w:r></w:p>',
  ],
  [
    'an article of a contract',
    [{ type: 'paragraph', props: { spacing: 'i30 f-30' }, content: [text('x')] }],
    '<w:p><w:pPr><w:ind w:left="600" w:hanging="600"/></w:pPr><w:r><w:t xml:space="preserve">x</w:t></w:r></w:p>',
  ],
])('%s', (_case, blocks, xml) => {
  expect(bodyOf(...blocks)).toBe(xml);
});

test.each([
  [
    [null, null, null],
    [3008, 3008, 3008],
  ],
  [Array(20).fill(null), Array(20).fill(451)],
  [
    [100, 200],
    [1500, 3000],
  ],
  [
    [400, 400, 400],
    [3008, 3008, 3008],
  ],
  [
    [480, null, null],
    [6017, 1504, 1504],
  ],
])('columns of %j pixels', (pixels, widths) => {
  expect(gridOf(table(pixels))).toEqual(widths);
});

test('shrinks the text of a table that is too wide for the page, so that amounts do not break', () => {
  const sizes = (widths: (number | null)[]) =>
    [...bodyOf(table(widths)).matchAll(/<w:sz w:val="(\d+)"/g)].map(([, size]) => size);
  expect(sizes([300, 300])).toEqual([]);
  expect(sizes([600, 600])).toEqual(['11', '11', '11', '11']);
  expect(bodyOf(table([600, 600]))).toContain('<w:left w:w="50" w:type="dxa"/>');
  expect(new Set(sizes(Array(11).fill(null)))).toEqual(new Set(['10']));
});

test('writes a table in the size that the user has chosen', () => {
  const half = { ...table([200, 100]), props: { zoom: '0.5' } };
  expect(gridOf(half)).toEqual([1500, 750]);
  expect(bodyOf(half)).toContain('<w:sz w:val="11"');
  expect(gridOf({ ...half, props: { zoom: 'wrong' } })).toEqual([3000, 1500]);
});

test('makes header rows bold and shaded, and repeats them on every page', () => {
  const [header = '', row = ''] = bodyOf(table([100], 1)).split('</w:tr>');
  for (const mark of ['<w:tblHeader/>', 'w:fill="EBECED"', '<w:b/>']) {
    expect(header).toContain(mark);
    expect(row).not.toContain(mark);
  }
});

test('keeps rows, and the totals of an estimate, on one page', () => {
  const { type, content } = table([100]);
  const rows = Array(5).fill(content.rows[0]);
  const written = bodyOf({ type, content: { ...content, footerRows: 2, rows } })
    .split('</w:tr>')
    .slice(0, -1);
  expect(written.map((row) => row.includes('<w:cantSplit/>'))).toEqual(Array(5).fill(true));
  expect(written.map((row) => row.includes('<w:keepNext/>'))).toEqual([false, false, true, true, false]);
});

test('keeps the row heights of forms', () => {
  const [first, second] = bodyOf({ ...table([100]), props: { rowHeights: '[null,80]' } }).split('</w:tr>');
  expect(first).not.toContain('w:trHeight');
  expect(second).toContain('<w:trPr><w:cantSplit/><w:trHeight w:val="1200"/></w:trPr>');
});

test('rejects a page with a picture that was not passed in', () => {
  expect(() => bodyOf({ type: 'image', id: 'a' })).toThrow('office_page_block_unsupported');
});

test('shows the given pictures within the page width, and rejects others', () => {
  const picture = { ext: 'jpg', mime: 'image/jpeg', width: 3_000, height: 1_500, data: new Uint8Array([1]) } as const;
  const blocks = [{ id: 'a', type: 'image', props: {} }];
  const parts = partsOf(writeDocx({ title: 't', blocks, pictures: new Map([['a', picture]]) }));
  expect(parts['word/document.xml']).toMatch(/<wp:extent cx="5724525" cy="2862263"\/>.*r:embed="rId2"/);
  expect(parts['word/_rels/document.xml.rels']).toMatch(/Id="rId2"[^>]*Target="media\/image1.jpg"/);
  expect(parts['[Content_Types].xml']).toContain('PartName="/word/media/image1.jpg" ContentType="image/jpeg"');
  expect(() => writeDocx({ title: 't', blocks })).toThrow('office_page_block_unsupported');
});

test('keeps a seal beside the name in its cell', () => {
  const seal = { ext: 'jpg', mime: 'image/jpeg', width: 96, height: 96, data: new Uint8Array([1]) } as const;
  const content = [text('Han'), { type: 'inlineImage', props: { id: 'seal', previewWidth: 48 } }, text('(seal)')];
  const blocks = [{ type: 'table', content: { rows: [{ cells: [{ type: 'tableCell', content }] }] } }];
  const document = partOf(writeDocx({ title: 't', blocks, pictures: new Map([['seal', seal]]) }), 'word/document.xml');
  expect(document).toMatch(/Han<.*<wp:extent cx="457200" cy="457200"\/>.*\(seal\)<.*<\/w:tc>/);
});

test('shrinks a picture that is wider than its cell', () => {
  const photo = { ext: 'jpg', mime: 'image/jpeg', width: 960, height: 480, data: new Uint8Array([1]) } as const;
  const cell = { type: 'tableCell', content: [{ type: 'inlineImage', props: { id: 'photo' } }] };
  const blocks = [{ type: 'table', content: { columnWidths: [120], rows: [{ cells: [cell] }] } }];
  const parts = partsOf(writeDocx({ title: 't', blocks, pictures: new Map([['photo', photo]]) }));
  // The cell has 120 pixels, and a margin of 100 twips on both sides.
  expect(parts['word/document.xml']).toContain('<wp:extent cx="1016000" cy="508000"/>');
});

test('keeps the addresses of links', () => {
  const link = { type: 'link', href: 'https://oak.example/?raw="a;b"', content: [{ type: 'text', text: 'Oak' }] };
  const page = { title: 'Oak', blocks: [{ type: 'paragraph', content: [link] }] };
  expect(partOf(writeDocx(page), 'word/document.xml')).toContain(
    ' HYPERLINK &quot;https://oak.example/?raw=%22a;b%22&quot; ',
  );
});
