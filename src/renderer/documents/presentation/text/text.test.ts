import { describe, expect, test } from 'vitest';
import type { ShapeElement } from '../model/elements.ts';
import type { TextBody } from '../model/text.ts';
import { type DeckOptions, paragraphXml, readTestSlide, shapeXml } from '../testDecks.ts';

function readShape(shape: string, options: DeckOptions = {}, slide = {}): ShapeElement {
  const [element] = readTestSlide({ ...options, slides: [{ elements: shape, ...slide }] }).elements;
  if (element?.type !== 'text' && element?.type !== 'shape') throw new Error('The slide has no shape');
  return element;
}

function readBody(text: string, options?: DeckOptions, slide?: object): TextBody {
  const { text: body } = readShape(shapeXml({ text, place: [0, 0, 9, 9] }), options, slide);
  if (!body) throw new Error('The shape has no text');
  return body;
}

const runOf = (xml: string, options?: DeckOptions, slide?: object) =>
  readBody(xml, options, slide).paragraphs[0]?.runs[0];

describe('a placeholder inherits', () => {
  const place = [10, 20, 30, 40] as const;
  const body = (attributes: string, more = {}) => shapeXml({ placeholder: `<p:ph ${attributes}/>`, ...more });
  const listStyle = (level: string) =>
    `<p:txBody><a:bodyPr anchor="b" lIns="5"/><a:lstStyle>${level}</a:lstStyle><a:p/></p:txBody>`;

  test('position, shape and text style from the layout, then from the master', () => {
    const shape = readShape(body('type="title"', { text: paragraphXml('Title') }), {
      layout: {
        elements: body('type="title"', {
          look: '<a:prstGeom prst="roundRect"/>',
          text: listStyle('<a:lvl1pPr algn="r"/>'),
        }),
      },
      master: {
        elements: body('type="title"', { place, text: '<a:p/>' }),
        textStyles:
          '<p:txStyles><p:titleStyle><a:lvl1pPr algn="ctr"><a:lnSpc><a:spcPct val="90000"/></a:lnSpc><a:defRPr sz="4400" b="1"><a:latin typeface="+mj-lt"/></a:defRPr></a:lvl1pPr></p:titleStyle></p:txStyles>',
      },
    });
    expect(shape.transform.offset).toEqual({ x: 10, y: 20, cx: 30, cy: 40 });
    expect(shape.presetGeometry).toBe('roundRect');
    expect(shape.text).toMatchObject({ anchor: 'bottom', insets: { l: 5, t: 45_720 } });
    expect(shape.text?.paragraphs[0]).toMatchObject({ align: 'right', lineHeight: 90 });
    expect(shape.text?.paragraphs[0]?.runs[0]).toMatchObject({ fontSize: 44, bold: true, fontFamily: 'Heading' });
  });

  test('from a placeholder of another type with the same idx', () => {
    const layout = { elements: body('type="pic" idx="1"', { place }) };
    expect(readShape(body('idx="1"', { text: '<a:p/>' }), { layout }).transform.offset.cx).toBe(30);
  });

  test('line spacing as either a percentage or points, never both', () => {
    const exact = '<a:lvl1pPr><a:lnSpc><a:spcPts val="2000"/></a:lnSpc></a:lvl1pPr>';
    const percent = '<a:lvl1pPr><a:lnSpc><a:spcPct val="90000"/></a:lnSpc></a:lvl1pPr>';
    const shape = readShape(body('idx="1"', { text: '<a:p/>' }), {
      layout: { elements: body('idx="1"', { place, text: listStyle(percent) }) },
      master: { elements: body('idx="1" type="body"', { place, text: listStyle(exact) }) },
    });
    expect(shape.text?.paragraphs[0]).toMatchObject({ lineHeight: 90, lineExact: undefined });
  });
});

test.each([
  ['<a:normAutofit/>', { autofit: 'shrink', fontScale: undefined }],
  ['<a:normAutofit fontScale="62500" lnSpcReduction="20000"/>', { fontScale: 0.625, lnSpcReduction: 0.2 }],
  ['<a:spAutoFit/>', { autofit: 'resize' }],
])('reads the autofit settings: %s', (fit, expected) => {
  expect(readBody(`<p:txBody><a:bodyPr lIns="0">${fit}</a:bodyPr><a:p/></p:txBody>`)).toMatchObject({
    insets: { l: 0, t: 45_720, r: 91_440, b: 45_720 },
    ...expected,
  });
});

test('reads line breaks, fields and equations as runs in document order', () => {
  const equation =
    '<mc:AlternateContent><mc:Choice><m:t>x²</m:t></mc:Choice><mc:Fallback><a:r><a:t>x2</a:t></a:r></mc:Fallback></mc:AlternateContent>';
  const field = '<a:fld type="slidenum"><a:t>9</a:t></a:fld>';
  const { paragraphs } = readBody(
    `<a:p><a:r><a:t>a</a:t></a:r><a:br/>${field}${equation}<a:r><a:t>b</a:t></a:r></a:p>`,
  );
  expect(paragraphs[0]?.runs.map(({ text }) => text)).toEqual(['a', '\n', '9', 'x2', 'b']);
  expect(paragraphs[0]?.runs[3]?.rawXml).toBe(equation);
});

test('keeps the font size of an empty paragraph', () => {
  const { paragraphs } = readBody('<a:p><a:endParaRPr lang="ko-KR" sz="2400"/></a:p><a:p><a:endParaRPr/></a:p>');
  expect(paragraphs.map(({ runs }) => runs.map(({ text, fontSize, paraMark }) => [text, fontSize, paraMark]))).toEqual([
    [['', 24, true]],
    [],
  ]);
});

test.each([
  ['algn="dist" lvl="12"', '', { align: undefined, alignSrc: 'paragraph', level: 8, pPrExplicit: { align: true } }],
  ['', '<a:buAutoNum type="arabicPeriod" startAt="1"/>', { bullet: { type: 'number', startAt: undefined } }],
  ['', '<a:buAutoNum type="arabicPeriod" startAt="3"/>', { bullet: { type: 'number', startAt: 3 } }],
  ['', '<a:buClrTx/>', { bullet: { type: 'char', char: '–', color: undefined } }],
  ['marL="100"', '<a:buNone/>', { marL: 100, indent: -5, bullet: { type: 'none' } }],
])('reads paragraph properties: %s %s', (attributes, content, expected) => {
  const style =
    '<a:lstStyle><a:lvl1pPr indent="-5"><a:buClr><a:srgbClr val="FF0000"/></a:buClr><a:buChar char="–"/></a:lvl1pPr></a:lstStyle>';
  const body = `<p:txBody><a:bodyPr/>${style}<a:p><a:pPr ${attributes}>${content}</a:pPr><a:r><a:t>a</a:t></a:r></a:p></p:txBody>`;
  expect(readBody(body).paragraphs[0]).toMatchObject(expected);
});

describe('picks the font by script', () => {
  const fonts = '<a:latin typeface="Latin"/><a:ea typeface="East"/>';
  test.each([
    ['plain letters', 'abc', fonts, { fontFamily: 'Latin', latinFamily: undefined }],
    ['katakana', 'カタ a', fonts, { fontFamily: 'East', latinFamily: 'Latin' }],
    ['Hangul with a theme font', '거실', '<a:ea typeface="+mn-ea"/>', { fontFamily: 'Korean Body' }],
    ['Arabic without a font of its own', 'ابج', fonts, { fontFamily: 'Latin' }],
    ['Arabic', 'ابج', `${fonts}<a:cs typeface="Complex"/>`, { fontFamily: 'Complex' }],
    ['a symbol', ' \uf0a7 ', `${fonts}<a:sym typeface="Symbols"/>`, { fontFamily: 'Symbols' }],
  ])('%s', (_name, text, run, expected) => {
    expect(runOf(paragraphXml(text, { run }))).toMatchObject(expected);
  });
});

test('styles hyperlinks unless the run sets its own color and underline', () => {
  const slide = { rels: { rId7: ['hyperlink', 'https://example.com/?a=1&amp;b=2'] } };
  const link = '<a:hlinkClick r:id="rId7" tooltip="More"/>';
  expect(runOf(paragraphXml('a', { run: link }), {}, slide)).toMatchObject({
    hyperlink: 'https://example.com/?a=1&b=2',
    hyperlinkTooltip: 'More',
    color: '#0563C1',
    underline: true,
    underlineImplicit: true,
    styleSrc: { color: 'theme hlink' },
  });
  const run = `<a:r><a:rPr u="none"><a:solidFill><a:srgbClr val="112233"/></a:solidFill>${link}</a:rPr><a:t>a</a:t></a:r>`;
  const plain = runOf(`<a:p>${run}</a:p>`, {}, slide);
  expect(plain).toMatchObject({ color: '#112233', underlineExplicitNone: true });
  expect(plain?.underline).toBeFalsy();
  const jump = '<a:hlinkClick r:id="" action="ppaction://hlinkshowjump?jump=nextslide"/>';
  expect(runOf(paragraphXml('a', { run: jump }))?.hyperlink).toBe('action:next');
});

test('keeps the XML of theme colors', () => {
  const color = '<a:schemeClr val="accent1"><a:lumMod val="75000"/></a:schemeClr>';
  const run = runOf(paragraphXml('a', { run: `<a:solidFill>${color}</a:solidFill>` }));
  expect(run).toMatchObject({ color: '#2F5597', colorFollowsTheme: true, colorNodeXml: color });
  const plain = runOf(paragraphXml('a', { run: '<a:solidFill><a:srgbClr val="112233"/></a:solidFill>' }));
  expect(plain?.color).toBe('#112233');
  expect(plain?.colorFollowsTheme ?? plain?.colorNodeXml).toBeUndefined();
});

test('composes decomposed Hangul', () => {
  expect(runOf(paragraphXml('거실'.normalize('NFD')))?.text).toBe('거실');
});
