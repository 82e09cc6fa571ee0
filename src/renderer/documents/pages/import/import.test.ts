/*
 * Imports small Word and Hangul documents that are written as XML in the tests, and compares the
 * resulting page blocks, images and omissions with the expected ones. The helpers at the top build
 * an archive in memory from paths and texts, so no real files are needed. Most tests go through a
 * whole import and reduce the blocks to short lines with `outline`. A few call a single step
 * directly, such as the reading of numberings, spacing or column widths.
 */
import { expect, test } from 'vitest';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { withRoomForWords } from './columnWidths.ts';
import { readDocxNumbering } from './docx/docxNumbering.ts';
import { findDocxPageBreakSections } from './docx/docxSections.ts';
import { importDocxToPageBlocks } from './docx/importDocxToPageBlocks.ts';
import { separateTitle } from './finishBlocks.ts';
import { readHwpxPicture } from './hwpx/hwpxPicture.ts';
import { classifyHwpxParagraph, readHwpxParagraphSpacing } from './hwpx/hwpxShapes.ts';
import { importHwpxToPageBlocks } from './hwpx/importHwpxToPageBlocks.ts';
import type { OfficeArchive } from './officeArchive.ts';
import { placeImages } from './placeImages.ts';

/**
 * An archive is a map from paths to bytes. Images can be the single letter "a", because the import
 * passes their bytes on without drawing them.
 */
const archiveOf = (parts: Record<string, string>): OfficeArchive =>
  new Map(Object.entries(parts).map(([path, text]) => [path, new TextEncoder().encode(text)]));

/**
 * Wraps the body in a Word document. The other parts come last, so a test could also replace the
 * document itself.
 */
const docx = (body: string, parts: Record<string, string> = {}) =>
  importDocxToPageBlocks(
    archiveOf({ 'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>`, ...parts }),
  );
/**
 * A Word paragraph with one run. The text goes into the XML as it is, so it must not contain signs
 * such as < or &.
 */
const line = (text: string, properties = '') =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`;
/**
 * A list paragraph. Levels start at 0, and `list` is the id of the `w:num`, not of the abstract
 * numbering behind it.
 */
const item = (text: string, level: number, list = 1) =>
  line(text, `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${list}"/></w:numPr>`);

/**
 * Joins all text inside a value. It looks for text first, then goes down through the content, rows
 * and cells. Nothing is put between cells, so 마루 and 도장 in one row would become 마루도장.
 */
const textIn = (value: unknown): string =>
  Array.isArray(value)
    ? value.map(textIn).join('')
    : String(
        recordOf(value).text ?? textIn(recordOf(value).content ?? recordOf(value).rows ?? recordOf(value).cells ?? []),
      );

/** Returns one line for each block, indented by its level. */
function outline(blocks: readonly PageBlock[], indent = ''): string[] {
  // Children are indented by two spaces, and a list that doesn't start at its default shows its
  // start, as in "numberedListItem 천장 from 3". The end is trimmed, so a block without text is just
  // its type. Tables show their text only; spans and colors need checks of their own.
  return blocks.flatMap(({ type, props, content, children = [] }) => {
    const { level = '', start } = recordOf(props);
    const own = `${indent}${type}${level} ${textIn(content ?? [])}${start ? ` from ${start}` : ''}`;
    return [own.trimEnd(), ...outline(children, `${indent}  `)];
  });
}

/**
 * List 1 has numbers on its first level and no format on its second. List 2 refers to the abstract
 * numbering 8, which doesn't exist, to test that case as well.
 */
const LISTS = `<w:numbering>
  <w:abstractNum w:abstractNumId="7"><w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/></w:lvl><w:lvl w:ilvl="1"/></w:abstractNum>
  <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="8"/></w:num>
</w:numbering>`;

// The style is recognized by its name "heading 2", as its id is just "a1". Inserted text is kept
// and deleted text isn't.
test('keeps the headings, lists and order of a Word file, without deleted text', async () => {
  const styles = '<w:styles><w:style w:styleId="a1"><w:name w:val="heading 2"/></w:style></w:styles>';
  const { blocks } = await docx(
    [
      line('마감재', '<w:pStyle w:val="a1"/>'),
      item('바닥', 0) + item('오크', 1) + item('벽', 0),
      line('설명'),
      item('천장', 0),
      '<w:p><w:r><w:t>남은 </w:t></w:r><w:del><w:r><w:delText>지운 </w:delText></w:r></w:del><w:ins><w:r><w:t>말</w:t></w:r></w:ins></w:p>',
      '<w:p><w:r><w:t>앞</w:t><w:br w:type="page"/><w:t>뒤</w:t></w:r></w:p>',
    ].join(''),
    { 'word/styles.xml': styles, 'word/numbering.xml': LISTS },
  );
  // 바닥 is 1 and 벽 is 2. The paragraph 설명 interrupts the list, so 천장 must say that it starts at 3.
  // The page break in the middle of a run splits its paragraph in two.
  expect(outline(blocks)).toEqual([
    'heading2 마감재',
    'numberedListItem 바닥',
    '  bulletListItem 오크',
    'numberedListItem 벽',
    'paragraph 설명',
    'numberedListItem 천장 from 3',
    'paragraph 남은 말',
    'paragraph 앞',
    'pageBreak',
    'paragraph 뒤',
  ]);
});

/**
 * One numbered level that starts at 1. In the template, %1 stands for the number of the first
 * level and %2 for that of the second. `more` can tie the level to a paragraph style.
 */
const numberedLevel = (level: number, text: string, more = '') =>
  `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="decimal"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`;

// Covers numbers that the editor's lists can't show by themselves, and counts that go on across
// other blocks.
test('keeps the numbers of chapters, articles and lists in a Word file', async () => {
  // The mark of this paragraph is deleted along with its text, so it must not use up a number.
  // Otherwise 정의 would become 제3조.
  const deletedItem = `<w:p><w:pPr><w:numPr><w:numId w:val="2"/></w:numPr><w:rPr><w:del/></w:rPr></w:pPr>
    <w:del><w:r><w:delText>해지</w:delText></w:r></w:del></w:p>`;
  // Lists 3 and 4 share the abstract numbering 3 and therefore one count, but list 4 sets its
  // start to 10.
  const numbering = `<w:numbering>
    <w:abstractNum w:abstractNumId="1">${numberedLevel(0, '%1.', '<w:pStyle w:val="h1"/>')}</w:abstractNum>
    <w:abstractNum w:abstractNumId="2">${numberedLevel(0, '제%1조')}${numberedLevel(1, '%2.')}</w:abstractNum>
    <w:abstractNum w:abstractNumId="3">${numberedLevel(0, '%1.')}</w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num>
    <w:num w:numId="2"><w:abstractNumId w:val="2"/></w:num>
    <w:num w:numId="3"><w:abstractNumId w:val="3"/></w:num>
    <w:num w:numId="4"><w:abstractNumId w:val="3"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="10"/></w:lvlOverride></w:num>
  </w:numbering>`;
  // The heading has its number from the style, as the paragraphs themselves don't name a list.
  const styles = `<w:styles><w:style w:styleId="h1"><w:name w:val="heading 1"/>
    <w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style></w:styles>`;
  const { blocks } = await docx(
    [
      line('총칙', '<w:pStyle w:val="h1"/>') + line('계약', '<w:pStyle w:val="h1"/>'),
      item('목적', 0, 2) + deletedItem + item('정의', 0, 2) + item('갑', 1, 2) + item('을', 1, 2),
      item('하나', 0, 3) + item('', 0, 3) + item('열', 0, 4) + item('열하나', 0, 4),
      line('설명') + item('열둘', 0, 3),
      `<w:tbl><w:tr><w:tc>${item('대금', 0, 2)}</w:tc></w:tr></w:tbl>`,
    ].join(''),
    { 'word/styles.xml': styles, 'word/numbering.xml': numbering },
  );
  // Numbers such as 제1조 become part of the text, and so do those of headings. In the shared list,
  // 하나 is 1, the empty item is 2, 열 jumps to 10 and 열하나 is 11. 열둘 belongs to list 3 again and
  // still gets 12. The article inside the table continues with 제3조.
  expect(outline(blocks)).toEqual([
    'heading1 1. 총칙',
    'heading1 2. 계약',
    'paragraph 제1조 목적',
    'paragraph 제2조 정의',
    '  numberedListItem 갑',
    '  numberedListItem 을',
    'numberedListItem 하나',
    'numberedListItem',
    // The editor can't jump from 2 to 10 in a list.
    'paragraph 10. 열',
    'numberedListItem 열하나 from 11',
    'paragraph 설명',
    'numberedListItem 열둘 from 12',
    'table 제3조 대금',
    'paragraph',
  ]);
});

// Notes, readings, symbols, charts and lines are each placed in a paragraph of their own, so the
// expected blocks can be matched one by one.
test('keeps the notes and readings of a Word file, and lists what a page cannot show', async () => {
  const run = (content: string) => `<w:p><w:r>${content}</w:r></w:p>`;
  // Word puts a reference to the note's own number at the start of its text. The result must show
  // it as the same mark as in the paragraph.
  const note = (kind: string, id: number, text: string) =>
    `<w:${kind} w:id="${id}">${run(`<w:${kind}Ref/><w:t> ${text}</w:t>`)}</w:${kind}>`;
  const { blocks, omissions } = await docx(
    [
      run('<w:t>오크</w:t><w:endnoteReference w:id="1"/><w:t>, 석재</w:t><w:footnoteReference w:id="7"/>'),
      run('<w:ruby><w:rt><w:r><w:t>とう</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>東</w:t></w:r></w:rubyBase></w:ruby>'),
      run('<w:sym w:font="Wingdings" w:char="F0FE"/><w:t> 동의</w:t><w:commentReference w:id="0"/>'),
      run('<w:drawing><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/chart"/></w:drawing>'),
      run('<w:pict><v:rect o:hr="t"/></w:pict>'),
    ].join(''),
    {
      'word/footnotes.xml': `<w:footnotes>${note('footnote', 7, '국산')}</w:footnotes>`,
      'word/endnotes.xml': `<w:endnotes>${note('endnote', 1, '수입')}</w:endnotes>`,
      'word/header1.xml': `<w:hdr>${run('<w:t>회사</w:t>')}</w:hdr>`,
      'word/footer1.xml': `<w:ftr>${run('<w:t>3</w:t>')}</w:ftr>`,
    },
  );
  // The mark counts the notes and ignores their ids: footnote 7 becomes [1]. Endnotes use small
  // Roman numbers and come after the footnotes, although this endnote is mentioned first. The
  // first divider is the horizontal rule of the document, the second separates the notes. The
  // chart leaves an empty paragraph behind.
  expect(outline(blocks)).toEqual([
    'paragraph 오크[i], 석재[1]',
    'paragraph 東(とう)',
    'checkListItem 동의',
    'paragraph',
    'divider',
    'divider',
    'paragraph [1] 국산',
    'paragraph [i] 수입',
  ]);
  // The header contains a word and the footer just a digit, and a single entry covers them.
  expect(omissions).toEqual(['comment', 'chart', 'headerFooter']);
});

// The parts can be found only through the relationships, since neither has its usual name. One
// target starts with a slash and counts from the root, the other is relative to the folder of the
// document.
test('finds the text of a Word file whose parts have other names, and names embedded documents', async () => {
  const types = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  const relationship = (type: string, target: string) =>
    `<Relationships><Relationship Id="1" Type="${types}/${type}" Target="${target}"/></Relationships>`;
  const { blocks, omissions } = await importDocxToPageBlocks(
    archiveOf({
      '_rels/.rels': relationship('officeDocument', '/word/document2.xml'),
      'word/_rels/document2.xml.rels': relationship('numbering', 'numbering2.xml'),
      'word/numbering2.xml': LISTS,
      'word/document2.xml': `<w:document><w:body>${item('바닥', 0)}<w:altChunk r:id="2"/></w:body></w:document>`,
    }),
  );
  expect(outline(blocks)).toEqual(['numberedListItem 바닥']);
  // The embedded document isn't read but is listed as an object.
  expect(omissions).toEqual(['object']);
});

// The box at the start of a line decides the type and the state of the item. ☒ counts as checked,
// like ☑.
test('reads the check boxes of Word as a list', async () => {
  const { blocks } = await docx(line('☒ 전기') + line('☐ 설비'));
  expect(blocks.map(({ type, props }) => [type, recordOf(props).checked])).toEqual([
    ['checkListItem', true],
    ['checkListItem', false],
  ]);
});

// The style gives its first row, its odd bands and its last column different fills, so that each
// color shows where it came from.
test('keeps the colors that a table style gives to rows and columns', async () => {
  const part = (type: string, fill: string) =>
    `<w:tblStylePr w:type="${type}"><w:rPr><w:b/></w:rPr><w:tcPr><w:shd w:fill="${fill}"/></w:tcPr></w:tblStylePr>`;
  const style = `${part('firstRow', '1F3864')}${part('band1Horz', 'FFFF00')}${part('lastCol', 'FF0000')}`;
  const cell = (text: string, own = '') => `<w:tc><w:tcPr>${own}</w:tcPr>${line(text)}</w:tc>`;
  // The look of the table leaves the last column out, which is why no cell turns red. The cell
  // with 1,000 has a fill of its own, "auto", which must clear the color of the band.
  const { blocks } = await docx(
    `<w:tbl><w:tblPr><w:tblStyle w:val="t"/><w:tblLook w:val="0420"/></w:tblPr>
     <w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="2000"/></w:tblGrid>
     <w:tr>${cell('품목')}${cell('금액')}</w:tr><w:tr>${cell('마루')}${cell('1,000', '<w:shd w:fill="auto"/>')}</w:tr>
     <w:tr>${cell('벽지')}${cell('2,000')}</w:tr></w:tbl>`,
    { 'word/styles.xml': `<w:styles><w:style w:type="table" w:styleId="t">${style}</w:style></w:styles>` },
  );
  const rows = listOf(recordOf(blocks[0]?.content).rows).map((row) => listOf(recordOf(row).cells).map(recordOf));
  // The bands are counted below the header row, so 마루 lies in the first band and is yellow, while
  // 벽지 lies in the second and has no color.
  expect(rows.map((cells) => cells.map(({ props }) => recordOf(props).backgroundColor ?? ''))).toEqual([
    ['#1f3864', '#1f3864'],
    ['yellow', ''],
    ['', ''],
  ]);
  // Bold text comes from the same parts of the style as the fills, so the third row has neither.
  expect(rows.map(([first]) => recordOf(recordOf(listOf(first?.content)[0]).styles).bold ?? false)).toEqual([
    true,
    true,
    false,
  ]);
});

// Sizes are in half points: 70 is 35 points and 20 is 10 points. Both frames are tables with a
// single cell, and only the one with the large text becomes a heading. The last empty paragraph
// follows the table.
test('reads a large title in a frame as a heading, and keeps other frames', async () => {
  const sized = (text: string, size: number) =>
    `<w:p><w:r><w:rPr><w:sz w:val="${size}"/></w:rPr><w:t>${text}</w:t></w:r></w:p>`;
  const frame = (content: string) => `<w:tbl><w:tr><w:tc>${content}</w:tc></w:tr></w:tbl>`;
  const { blocks } = await docx(frame(sized('공사 계약서', 70)) + frame(sized('• 현장 사진을 첨부한다.', 20)));
  expect(outline(blocks)).toEqual(['heading1 공사 계약서', 'table • 현장 사진을 첨부한다.', 'paragraph']);
});

// Digits that are raised or lowered become characters like ³ and ₂, which stay readable without a
// style for the position.
test('keeps small raised and lowered digits readable', async () => {
  const run = (text: string, position: string) =>
    `<w:r><w:rPr><w:vertAlign w:val="${position}"/></w:rPr><w:t>${text}</w:t></w:r>`;
  const word = await docx(`<w:p>${run('10', 'baseline')}${run('3', 'superscript')}${run('2', 'subscript')}</w:p>`);
  expect(textIn(word.blocks[0]?.content)).toBe('10³₂');
  // Raises or lowers a run by an offset instead of naming a position. Offset and size are both in
  // half points.
  const moved = (text: string, offset: number, size: number) =>
    `<w:r><w:rPr><w:position w:val="${offset}"/><w:sz w:val="${size}"/></w:rPr><w:t>${text}</w:t></w:r>`;
  const large = '<w:pPr><w:pStyle w:val="Body"/></w:pPr>';
  const styles =
    '<w:styles><w:style w:type="paragraph" w:styleId="Body"><w:rPr><w:sz w:val="24"/></w:rPr></w:style></w:styles>';
  // The text size of the style is 24. The 1 is raised but has the full size, so it stays a normal
  // digit. The 3 and the 2 are smaller, with size 19, and become ³ and ₂.
  const web = await docx(`<w:p>${large}${moved('1', 8, 24)}${moved('3', 8, 19)}${moved('2', -2, 19)}</w:p>`, {
    'word/styles.xml': styles,
  });
  expect(textIn(web.blocks[0]?.content)).toBe('1³₂');
  // The first run names no character format and must still be read. The second one refers to the
  // format with the raised position.
  const hangul = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/header.xml': '<hh:head><hh:charPr id="1"><hh:supscript/></hh:charPr></hh:head>',
      'Contents/section0.xml':
        '<hs:sec><hp:p><hp:run><hp:t>m</hp:t></hp:run><hp:run charPrIDRef="1"><hp:t>2</hp:t></hp:run></hp:p></hs:sec>',
    }),
  );
  expect(textIn(hangul.blocks[0]?.content)).toBe('m²');
});

test('keeps the photos, captions and tables that a Word or Hangul file contains in table cells', async () => {
  // Puts a drawing in front of the empty text of a paragraph. `replace` changes just the first
  // match, which is the text element of the run.
  const photo = line('').replace('<w:t', '<w:drawing><a:blip r:embed="a"/></w:drawing><w:t');
  // Each cell gets a row of its own, so the table has one column. A single argument gives a frame
  // with one cell.
  const table = (...cells: string[]) =>
    `<w:tbl><w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('</w:tr><w:tr>')}</w:tr></w:tbl>`;
  const title = `<w:p><w:r><w:rPr><w:sz w:val="70"/></w:rPr><w:t>제안서</w:t></w:r></w:p>`;
  const word = await docx(
    table(photo, title) +
      table(line('현장'), table(photo, line('거실'))) +
      table(line('양식') + table(photo, line('끝'))),
    {
      'word/_rels/document.xml.rels': '<Relationships><Relationship Id="a" Target="media/a.png"/></Relationships>',
      'word/media/a.png': 'a',
    },
  );
  // The first table holds a photo next to the large title, so it stays a table. In the second, the
  // inner table is dissolved into the cell, with its text on a new line. The third has one cell
  // with text and a table, so the frame is dropped and both stand on the page.
  expect(outline(word.blocks)).toEqual(['table 제안서', 'table 현장\n거실', 'paragraph 양식', 'table 끝', 'paragraph']);
  // The photo is used three times but stored once, so all three places point to image 0.
  expect(JSON.stringify(word.blocks).match(/"importedImage":0/g)).toHaveLength(3);

  const paragraph = (content: string) => `<hp:subList><hp:p><hp:run>${content}</hp:run></hp:p></hp:subList>`;
  const picture = `<hp:pic><hc:img binaryItemIDRef="image1"/><hp:caption>${paragraph('<hp:t>주방</hp:t>')}</hp:caption></hp:pic>`;
  const hangul = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/section0.xml': `<hs:sec><hp:p><hp:run><hp:tbl><hp:tr><hp:tc>${paragraph(picture)}</hp:tc></hp:tr></hp:tbl></hp:run></hp:p></hs:sec>`,
      'BinData/image1.png': 'a',
    }),
  );
  // The picture itself has no text, so the line in front of its caption is empty.
  expect(outline(hangul.blocks)[0]).toBe('table \n주방');
  expect(JSON.stringify(hangul.blocks)).toContain('"importedImage":0');
});

// Checks that the import notes the view of an image. The image itself isn't drawn here.
test('keeps how images are cropped, rotated and mirrored', async () => {
  // The size is 1,905,000 by 952,500 units, which is 200 by 100 pixels at 9525 units each. Angles
  // are stored in 1/60,000 degree. A rotated image is also mirrored here.
  const image = (crop: string, angle: number) =>
    `<w:drawing><wp:inline><wp:extent cx="1905000" cy="952500"/><pic:pic><pic:blipFill><a:blip r:embed="1"/><a:srcRect ${crop}/>
     </pic:blipFill><pic:spPr><a:xfrm rot="${angle * 60_000}" flipH="${angle ? 1 : 0}"/></pic:spPr></pic:pic></wp:inline></w:drawing>`;
  const word = await docx(`<w:p><w:r>${image('', 0)}${image('l="25000" b="-5000"', 270)}</w:r></w:p>`, {
    'word/_rels/document.xml.rels': '<Relationships><Relationship Id="1" Target="a.png"/></Relationships>',
    'word/a.png': 'a',
  });
  const crop = { left: 0, top: 0, right: 0, bottom: 0 };
  // An image without changes has no view at all. A crop of 25000 is a quarter of the width, and
  // the negative value at the bottom would add a border, so it counts as 0. 270 degrees are three
  // quarter turns.
  expect(word.images.map(({ view }) => view)).toEqual([
    undefined,
    { crop: { ...crop, left: 0.25 }, quarterTurns: 3, isFlippedX: true },
  ]);
  // After the turn, the old height of 100 pixels is the width of the second image.
  expect(word.blocks.slice(0, 2).map(({ props }) => recordOf(props).previewWidth)).toEqual([200, 100]);

  // The clip names the edges of the visible part: it ends at 300 of 400, which hides (400 - 300) /
  // 400 = 0.25 at the right. At the bottom it ends at 100 of 100 and hides nothing.
  const picture = '<hc:img binaryItemIDRef="a"/><hp:imgClip right="300" bottom="100"/><hp:rotationInfo angle="90"/>';
  const hangul = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/section0.xml': `<hs:sec><hp:p><hp:run><hp:pic>${picture}<hp:imgDim dimwidth="400" dimheight="100"/></hp:pic></hp:run></hp:p></hs:sec>`,
      'BinData/a.png': 'a',
    }),
  );
  expect(hangul.images.map(({ view }) => view)).toEqual([{ crop: { ...crop, right: 0.25 }, quarterTurns: 1 }]);
});

// Each row has a name, the content of one paragraph and the text expected from it. In the row with
// nested fields, names like "begin" become field marks and single letters become text. The x is
// the result of a field inside a command, so just the y of the outer result may remain.
test.each([
  [
    'a fraction',
    '<m:oMath><m:f><m:num><m:r><m:t>3</m:t></m:r></m:num><m:den><m:r><m:t>4</m:t></m:r></m:den></m:f></m:oMath>',
    '3/4',
  ],
  ['a power', '<m:sSup><m:e><m:r><m:t>x</m:t></m:r></m:e><m:sup><m:r><m:t>a+1</m:t></m:r></m:sup></m:sSup>', 'x^(a+1)'],
  ['hidden text of a style', '<w:pPr><w:pStyle w:val="cost"/></w:pPr><w:r><w:t>500,000</w:t></w:r>', ''],
  [
    'the result of a field within the command of another',
    ['begin', '', 'begin', 'separate', 'x', 'end', 'separate', 'y', 'end']
      .map((part) => `<w:r>${part.length > 1 ? `<w:fldChar w:fldCharType="${part}"/>` : `<w:t>${part}</w:t>`}</w:r>`)
      .join(''),
    'y',
  ],
  [
    'check boxes and signs of symbol fonts',
    [
      ['Wingdings 2', 'F052'],
      ['Wingdings 2', '00A3'],
      ['Symbol', 'F0B4'],
      ['Wingdings 3', 'F052'],
      ['Arial', '00D7'],
      ['Arial', 'FFFF00D7'],
    ]
      .map(([font, code]) => `<w:r><w:t>a</w:t><w:sym w:font="${font}" w:char="${code}"/></w:r>`)
      .join(''),
    'a☑a☐a×a□a×a×',
  ],
  [
    'lines for signatures',
    `<w:pPr><w:tabs><w:tab w:val="clear" w:pos="800"/><w:tab w:pos="900"/><w:tab w:leader="underscore" w:pos="5000"/></w:tabs></w:pPr>
     <w:r><w:t>갑</w:t><w:tab/><w:t>서명</w:t><w:tab/></w:r>`,
    `갑\t서명${'_'.repeat(20)}`,
  ],
  [
    'a line for a signature behind an underlined tab',
    `<w:pPr><w:tabs><w:tab w:pos="900"/><w:tab w:leader="underscore" w:pos="5000"/></w:tabs></w:pPr>
     <w:r><w:t>갑</w:t></w:r><w:r><w:rPr><w:u w:val="single"/></w:rPr><w:tab/></w:r><w:r><w:t>서명</w:t><w:tab/></w:r>`,
    `갑${'\u00a0'.repeat(20)}서명${'_'.repeat(20)}`,
  ],
  ['text after a field without an end', '<w:r><w:fldChar w:fldCharType="begin"/></w:r><w:r><w:t>x</w:t></w:r>', 'x'],
])('reads %s in a Word file', async (_, content, text) => {
  const styles = '<w:styles><w:style w:styleId="cost"><w:rPr><w:vanish/></w:rPr></w:style></w:styles>';
  // The line behind the paragraph shows that an open field or hidden text doesn't swallow what
  // follows.
  const { blocks } = await docx(`<w:p>${content}</w:p>${line('end')}`, { 'word/styles.xml': styles });
  expect(blocks.map(({ content: words }) => textIn(words))).toEqual([text, 'end']);
});

test('leaves out deleted rows and covered cells of a Word table, and reads relative widths', async () => {
  const cell = (text: string, looks = '') => `<w:tc><w:tcPr>${looks}</w:tcPr>${line(text)}</w:tc>`;
  // Word stores these percentages in fiftieths, so 75 percent is written as 3750.
  const width = (percent: number) => `<w:tcW w:type="pct" w:w="${percent * 50}"/>`;
  const { blocks } = await docx(
    `<w:tbl><w:tr>${cell('합계', '<w:hMerge w:val="restart"/>')}${cell('', '<w:hMerge/>')}</w:tr>
     <w:tr><w:trPr><w:del/></w:trPr>${cell('')}${cell('')}</w:tr>
     <w:tr>${cell('마루', width(75))}${cell('1,000', width(25))}</w:tr></w:tbl>`,
  );
  const { rows, columnWidths } = recordOf(blocks[0]?.content);
  // The cell that continues the horizontal merge is gone, and so is the deleted row.
  expect(listOf(rows).map((row) => listOf(recordOf(row).cells).map(textIn))).toEqual([['합계'], ['마루', '1,000']]);
  // The widths are 75 and 25 percent of 600 pixels.
  expect(columnWidths).toEqual([450, 150]);
});

test('keeps merged cells of a Word table in their places', async () => {
  // The properties hold the spans and merges of the cell, and stay empty for a plain one.
  const cell = (text: string, properties = '') => `<w:tc><w:tcPr>${properties}</w:tcPr>${line(text)}</w:tc>`;
  const { blocks } = await docx(
    `<w:tbl><w:tblGrid><w:gridCol w:w="1500"/><w:gridCol w:w="3000"/></w:tblGrid>
      <w:tr><w:trPr><w:tblHeader/></w:trPr>${cell('제목', '<w:gridSpan w:val="2"/>')}</w:tr>
      <w:tr>${cell('거실', '<w:vMerge w:val="restart"/>')}${cell('마루')}</w:tr>
      <w:tr>${cell('', '<w:vMerge/>')}${cell('도장')}</w:tr></w:tbl>`,
  );
  const table = recordOf(blocks[0]?.content);
  const cells = listOf(table.rows).map((row) =>
    listOf(recordOf(row).cells).map((each) => {
      const { colspan, rowspan } = recordOf(recordOf(each).props);
      return `${textIn(each)} ${colspan}x${rowspan}`;
    }),
  );
  // The first number is the span over columns, the second over rows. 거실 covers the place below it,
  // so the last row has just one cell.
  expect(cells).toEqual([['제목 2x1'], ['거실 1x2', '마루 1x1'], ['도장 1x1']]);
  // Word's grid is in twentieths of a point, 15 to a pixel: 1500 gives 100 and 3000 gives 200.
  expect(table).toMatchObject({ headerRows: 1, columnWidths: [100, 200] });
});

test('hides the lines that the cells of a table do not have', async () => {
  // Hides the paragraph helper of the same name within this test. Sizes are in eighths of a point,
  // so 4 is a thin line and 24 is one of 3 points.
  const line = (side: string, kind = 'single', size = 4) => `<w:${side} w:val="${kind}" w:sz="${size}"/>`;
  const cell = (own = '') => `<w:tc><w:tcPr><w:tcBorders>${own}</w:tcBorders></w:tcPr><w:p/></w:tc>`;
  const table = (borders: string) =>
    `<w:tbl><w:tblPr><w:tblBorders>${borders}</w:tblBorders></w:tblPr><w:tr>${cell()}${cell(line('bottom', 'dotted'))}</w:tr></w:tbl>`;
  const { blocks: word } = await docx(
    table(['top', 'bottom', 'left', 'right', 'insideV'].map((side) => line(side)).join('')) +
      table(line('top', 'single', 24)),
  );
  // The letters stand for top, right, bottom and left. A cell with four plain lines is null. In
  // the first table, the dotted line of the second cell replaces the one of the table. The second
  // table has only a thick line at the top, so the other sides are n, except for the cell's own
  // dotted line. The last block is the paragraph after the tables.
  expect(word.map(({ props }) => recordOf(props).cellBorders)).toEqual([
    '[[null,"--d-"]]',
    '[["tnnn","tndn"]]',
    undefined,
  ]);

  const side = (name: string, type: string) => `<hh:${name}Border type="${type}" width="0.12 mm"/>`;
  // The border names the left and top sides only. The right and bottom are missing and count as
  // plain lines, so n appears just in the last place.
  const { blocks: hangul } = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/header.xml': `<hh:head><hh:borderFill id="2">${side('left', 'NONE')}${side('top', 'SOLID')}</hh:borderFill></hh:head>`,
      'Contents/section0.xml':
        '<hs:sec><hp:p><hp:run><hp:tbl><hp:tr><hp:tc borderFillIDRef="2"/></hp:tr></hp:tbl></hp:run></hp:p></hs:sec>',
    }),
  );
  expect(recordOf(hangul[0]?.props).cellBorders).toBe('[["---n"]]');
});

test('leaves out images that could not be stored, in lines and between them', async () => {
  // Every drawing is 100 pixels wide (952,500 / 9525), and the height is given in pixels. Images
  // of 20 pixels stay in the line, and those of 300 become blocks.
  const drawing = (id: string, height: number) =>
    `<w:drawing><wp:inline><wp:extent cx="952500" cy="${height * 9525}"/><a:blip r:embed="${id}"/></wp:inline></w:drawing>`;
  const relationship = (id: string) => `<Relationship Id="${id}" Type="image" Target="media/${id}.png"/>`;
  const { blocks, images } = await docx(
    `<w:p><w:r><w:t>로고</w:t>${drawing('a', 20)}${drawing('b', 20)}${drawing('a', 300)}${drawing('b', 300)}</w:r></w:p>`,
    {
      'word/_rels/document.xml.rels': `<Relationships>${relationship('a')}${relationship('b')}</Relationships>`,
      'word/media/a.png': 'a',
      'word/media/b.png': 'b',
    },
  );
  // Each image appears twice in the paragraph but once in the list.
  expect(images.map(({ name }) => name)).toEqual(['a.png', 'b.png']);
  // The addresses are in the order of the images. Null means that the second image could not be
  // stored.
  const placed = placeImages(blocks, ['tarvexbrd-asset:1', null]);
  expect(placed.map(({ type }) => type)).toEqual(['paragraph', 'image', 'paragraph']);
  // The text and the small first image are left in the line. The small second one is gone.
  expect(listOf(placed[0]?.content)).toHaveLength(2);
  // The address replaces the number of the imported image.
  expect(placed[1]?.props).toEqual({ url: 'tarvexbrd-asset:1', previewWidth: 100 });
});

// Both pictures float in front of the text in the file. The size decides: one of 60 millimeters is
// a photo, one of 20 is a seal.
test('keeps a seal that lies over a signature in its line, unlike a photo', async () => {
  // There are 36,000 of Word's units in a millimeter.
  const drawing = (millimeters: number) =>
    `<w:drawing><wp:anchor><wp:extent cx="${millimeters * 36_000}" cy="${millimeters * 36_000}"/><a:blip r:embed="a"/></wp:anchor></w:drawing>`;
  const word = await docx(`<w:p><w:r>${drawing(60)}${drawing(20)}<w:t>대표 김미나 (인)</w:t></w:r></w:p>`, {
    'word/_rels/document.xml.rels': '<Relationships><Relationship Id="a" Target="a.png"/></Relationships>',
    'word/a.png': 'a',
  });
  // In 1/7200 inch, 17,000 is about 60 millimeters and 5,670 is about 20, so both files contain
  // the same sizes.
  const picture = (size: number) =>
    `<hp:pic><hc:img binaryItemIDRef="a"/><hp:sz width="${size}" height="${size}"/><hp:pos treatAsChar="0"/></hp:pic>`;
  const hangul = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/section0.xml': `<hs:sec><hp:p><hp:run>${picture(17_000)}${picture(5_670)}<hp:t>대표 김미나 (인)</hp:t></hp:run></hp:p></hs:sec>`,
      'BinData/a.png': 'a',
    }),
  );
  for (const { blocks } of [word, hangul]) {
    // The photo comes after the text, although it is first in the file.
    expect(outline(blocks)).toEqual(['paragraph 대표 김미나 (인)', 'image', 'paragraph']);
    // 20 millimeters are 75.6 pixels, rounded to 76.
    expect(listOf(blocks[0]?.content)).toMatchObject([{ type: 'text' }, { props: { previewWidth: 76 } }]);
  }
});

test('keeps the photos and the label of a group in a Word file', async () => {
  // The size is in the units of the group, not in those of the page.
  const photo = (id: string) =>
    `<pic:pic><a:blip r:embed="${id}"/><pic:spPr><a:xfrm><a:ext cx="400" cy="300"/></a:xfrm></pic:spPr></pic:pic>`;
  const relationship = (id: string) => `<Relationship Id="${id}" Type="image" Target="media/${id}.png"/>`;
  const label = `<wps:wsp><wps:txbx><w:txbxContent>${line('거실')}</w:txbxContent></wps:txbx></wps:wsp>`;
  // The group is 1000 units wide inside and 9,525,000 / 9525 = 1000 pixels wide on the page, so a
  // photo of 400 units is shown with 400 pixels.
  const { blocks, images } = await docx(
    `<w:p><w:r><w:drawing><wp:anchor><wp:extent cx="9525000" cy="2857500"/><wpg:wgp>
      <wpg:grpSpPr><a:xfrm><a:chExt cx="1000" cy="300"/></a:xfrm></wpg:grpSpPr>${photo('a')}${label}${photo('b')}
    </wpg:wgp></wp:anchor></w:drawing></w:r></w:p>`,
    {
      'word/_rels/document.xml.rels': `<Relationships>${relationship('a')}${relationship('b')}</Relationships>`,
      'word/media/a.png': 'a',
      'word/media/b.png': 'b',
    },
  );
  // The label keeps its place between the two photos.
  expect(outline(blocks)).toEqual(['image', 'paragraph 거실', 'image', 'paragraph']);
  expect(blocks[0]?.props).toMatchObject({ importedImage: 0, previewWidth: 400 });
  expect(images).toHaveLength(2);
});

test('reads lists without a number format as bullets, and skips lists without a definition', () => {
  const numbering = readDocxNumbering(parseXml(LISTS));
  // List 2 is missing from the result because its abstract numbering doesn't exist.
  expect(numbering).toEqual(
    new Map([
      [
        '1',
        new Map([
          ['0', 'decimal'],
          ['1', 'bullet'],
        ]),
      ],
    ]),
  );
});

// The type of a section says how that section begins, so the one that follows decides whether a
// page ends. Without a type, a section starts on a new page.
test.each([
  ['<w:type w:val="continuous"/>', false],
  ['<w:type w:val="oddPage"/>', true],
  ['', true],
])('a section that is followed by one with "%s" ends its page: %s', (type, endsPage) => {
  // The first section ends in a paragraph. The last one has its properties at the end of the body.
  const document = parseXml(
    `<w:document><w:body><w:p><w:pPr><w:sectPr/></w:pPr></w:p><w:sectPr>${type}</w:sectPr></w:body></w:document>`,
  );
  // The last section has none behind it, so the result has a single value.
  expect([...findDocxPageBreakSections(document).values()]).toEqual([endsPage]);
});

test.each([
  ['a Word file without a document', importDocxToPageBlocks, {}, 'page_import_docx_invalid'],
  ['a Hangul file without text', importHwpxToPageBlocks, { mimetype: '' }, 'page_import_hwpx_invalid'],
  [
    'a Hangul file with a password',
    importHwpxToPageBlocks,
    { 'META-INF/manifest.xml': '<m><file-entry><encryption-data/></file-entry></m>' },
    'office_file_encrypted',
  ],
])('refuses %s', async (_, read, parts, code) => {
  // If the import succeeds, `refusal` is the imported document and can't equal the code, so a
  // missing refusal fails the test.
  const refusal = await read(archiveOf(parts as Record<string, string>)).catch(codeOf);
  expect(refusal).toBe(code);
});

// Sorted as text, section10 would come before section2. The numbers in the names have to be
// compared as numbers.
test('reads Hangul text in the order of its sections, also without a list of contents', async () => {
  const section = (text: string) =>
    `<hs:sec><hp:p><hp:run><hp:t>${text}<hp:lineBreak/>끝</hp:t></hp:run></hp:p></hs:sec>`;
  const { blocks } = await importHwpxToPageBlocks(
    archiveOf({ 'Contents/section10.xml': section('셋'), 'Contents/section2.xml': section('둘') }),
  );
  expect(outline(blocks)).toEqual(['paragraph 둘\n끝', 'pageBreak', 'paragraph 셋\n끝']);
});

// The branch that holds the margins decides the unit, so the same points are written with 100 or
// 200 units each.
test.each([
  ['new', '<hp:case>', '</hp:case>', 100],
  ['old', '<hp:default>', '</hp:default>', 200],
])('reads a hanging first line in the units of %s files', (_, open, close, unit) => {
  const shape = parseXml(
    `<hh:paraPr>${open}<hh:margin><hc:intent value="${-10 * unit}"/><hc:next value="${5 * unit}"/></hh:margin>
     <hh:lineSpacing type="percent" value="160"/>${close}</hh:paraPr>`,
  );
  // The first line hangs by 10 points, so the left indent grows from 0 to 10. The missing space
  // before the paragraph is 0.
  expect(readHwpxParagraphSpacing(shape)).toEqual({ line: 1.6, before: 0, after: 5, left: 10, first: -10 });
});

// One document with several features, because numbers, notes and captions share state during the
// import.
test('keeps the numbers, notes, captions and table sizes of a Hangul file', async () => {
  const paragraph = (content: string, shape = 0) =>
    `<hp:p paraPrIDRef="${shape}"><hp:run charPrIDRef="0">${content}</hp:run></hp:p>`;
  const text = (words: string) => `<hp:t>${words}</hp:t>`;
  // A number that the file has already worked out, for a table or a note.
  const number = (value: number, type: string) => `<hp:ctrl><hp:autoNum num="${value}" numType="${type}"/></hp:ctrl>`;
  const list = (name: string, content: string) => `<hp:${name}><hp:subList>${content}</hp:subList></hp:${name}>`;
  // A width is given in pixels and written in units of 1/7200 inch. The cell has no list of
  // paragraphs of its own, so it stays empty.
  const cell = (column: number, span: number, width: number) =>
    `<hp:tc>${list('x', '')}<hp:cellAddr colAddr="${column}"/><hp:cellSpan colSpan="${span}" rowSpan="1"/>
     <hp:cellSz width="${width * 75}" height="6000"/></hp:tc>`;
  // No single row tells the widths of all four columns, so they have to be combined from both
  // rows.
  const table = `<hp:tbl colCnt="4">${list('caption', paragraph(`${text('표 ')}${number(2, 'TABLE')}${text(' 마감재')}`))}
    <hp:tr>${cell(0, 2, 300)}${cell(2, 2, 200)}</hp:tr><hp:tr>${cell(0, 1, 100)}${cell(1, 3, 400)}</hp:tr></hp:tbl>`;
  // Levels start at 1 in the numbering but at 0 in the headings that refer to it.
  const head = (level: number, format: string, template: string) =>
    `<hh:paraHead level="${level}" start="1" numFormat="${format}">${template}</hh:paraHead>`;
  const shape = (id: number, type: string, level: number) =>
    `<hh:paraPr id="${id}"><hh:heading type="${type}" idRef="1" level="${level}"/></hh:paraPr>`;
  const { blocks, omissions } = await importHwpxToPageBlocks(
    archiveOf({
      'Contents/header.xml': `<hh:head>
        <hh:numbering id="1">${head(1, 'DIGIT', '제^1조')}${head(2, 'HANGUL_SYLLABLE', '^2.')}</hh:numbering>
        ${shape(0, 'NONE', 0)}${shape(1, 'OUTLINE', 0)}${shape(2, 'NUMBER', 1)}</hh:head>`,
      'Contents/section0.xml': `<hs:sec>
        ${paragraph(`<hp:secPr outlineShapeIDRef="1"/>${text('목적')}`, 1)}${paragraph(text('범위'), 2)}
        ${paragraph(`${text('오크')}<hp:ctrl><hp:colPr/>${list('footNote', paragraph(`${number(1, 'FOOTNOTE')}${text(' 국산')}`))}</hp:ctrl>`)}
        ${paragraph(text('<hp:markpenBegin color="#FFFF00"/>확인<hp:markpenEnd/> 끝'))}
        ${paragraph('<hp:dutmal><hp:mainText>木材</hp:mainText><hp:subText>목재</hp:subText></hp:dutmal><hp:line/>')}
        ${paragraph(table)}</hs:sec>`,
    }),
  );
  // The caption doesn't name its side, so it comes below the table. The list with Korean syllables
  // becomes a paragraph with 가. in its text, as the outline shows.
  expect(outline(blocks)).toEqual([
    'heading1 제1조 목적',
    'paragraph 가. 범위',
    'paragraph 오크[1]',
    'paragraph 확인 끝',
    'paragraph 木材(목재)',
    'table',
    'paragraph 표 2 마감재',
    'divider',
    'paragraph [1] 국산',
  ]);
  // The end of the highlighter splits the text in two, and the rest has no background.
  expect(listOf(blocks[3]?.content)).toMatchObject([{ styles: { backgroundColor: 'yellow' } }, { styles: {} }]);
  // The second row gives 100 for the first column. The first row gives 300 for the first two, so
  // the second is 200. The remaining 200 are shared by the last two.
  expect(recordOf(blocks[5]?.content).columnWidths).toEqual([100, 200, 100, 100]);
  // A height of 6000 units is 80 pixels.
  expect(blocks[5]?.props).toMatchObject({ rowHeights: '[80,80]' });
  expect(omissions).toEqual(['drawing']);
});

// The first column is too narrow for its number, and the total of 650 pixels must stay the same.
test('widens columns in which numbers would break, at the expense of the others', () => {
  const texts = ['1,250,000', '오크 마루', ''];
  const widths = withRoomForWords([40, 400, 210], (column) => [texts[column] ?? '']);
  expect(widths[0]).toBeGreaterThan(90);
  expect(widths.reduce((sum, width) => sum + width, 0)).toBeCloseTo(650);
  // On a page, the padding adds 20 pixels to the width of the text.
  const textWidths = { '30%': 31.2, 'NO.': 24.9, '3.3㎡': 40.1 };
  // The function gets the column's index and returns its texts, here one for each key of the
  // object above.
  const narrow = withRoomForWords([42, 42, 42], (column) => [Object.keys(textWidths)[column] ?? '']);
  for (const [column, width] of Object.values(textWidths).entries())
    expect(Math.round(narrow[column] ?? 0)).toBeGreaterThan(width + 20);
});

// A file name can't contain a slash, so the heading is a better source for the title when both
// have the same words. The "(1)" of a copy is kept. If the name says something else, the heading
// stays in the text.
test.each([
  ['Offer 12 31', 'Offer 12/31', ['paragraph Term']],
  ['Offer 12 31 (1)', 'Offer 12/31 (1)', ['paragraph Term']],
  ['Offer', 'Offer', ['heading1 Offer 12/31', 'paragraph Term']],
])('a file called "%s" gets the title "%s", which is not repeated in its text', async (name, title, text) => {
  const heading = line('Offer 12/31', '<w:pStyle w:val="Heading1"/>');
  const styles = '<w:styles><w:style w:styleId="Heading1"><w:name w:val="heading 1"/></w:style></w:styles>';
  const { blocks } = await docx(`${heading}${line('Term')}`, { 'word/styles.xml': styles });
  const separated = separateTitle(blocks, name);
  expect([separated.title, outline(separated.blocks)]).toEqual([title, text]);
});

test('prefers the heading style of a paragraph to its bullet', () => {
  // Format 3 has a bullet and style 2 is a heading of level 1. Style 0 isn't in the map, so the
  // bullet counts.
  const shapes = { paraKinds: new Map([['3', { headingType: 'BULLET' }]]), styleLevels: new Map([['2', 1]]) };
  const kindOf = (style: number) =>
    classifyHwpxParagraph(parseXml(`<hp:p paraPrIDRef="3" styleIDRef="${style}"/>`), shapes);
  expect(kindOf(2)).toMatchObject({ kind: 'heading', level: 1 });
  expect(kindOf(0)).toMatchObject({ kind: 'list', ordered: false });
});

// A picture floats only if the file says that it isn't treated as a character. Without a position
// it stays in the line. The reference point defaults to the paragraph and is given in capitals.
test.each([
  ['<hp:pos treatAsChar="1"/>', null],
  ['', null],
  ['<hp:pos treatAsChar="0" vertRelTo="paper" vertOffset="40"/>', { relTo: 'PAPER', offset: 40 }],
  ['<hp:pos treatAsChar="0"/>', { relTo: 'PARA', offset: 0 }],
])('a Hangul picture with "%s" floats: %o', (place, float) => {
  const picture = parseXml(`<hp:pic><hc:img binaryItemIDRef="image1"/>${place}</hp:pic>`);
  // The picture has no size here, which gives 0 and not an error.
  expect(readHwpxPicture(picture)).toEqual({ imageRef: 'image1', width: 0, height: 0, float });
});
