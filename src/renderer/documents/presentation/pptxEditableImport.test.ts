import { describe, expect, test } from 'vitest';
import { insertTableRow } from '../../../shared/board/table/tableCommands.ts';
import { normalizeOverlayJson } from '../../../shared/drawing/drawingDocumentRepository.ts';
import type { ImportedObject, OverlayTextStyle } from './editable/overlayObjects.ts';
import { pictureObjects } from './editable/pictureObjects.ts';
import { rounded } from './editable/placement.ts';
import { estimateTextWidth } from './editable/textMetrics.ts';
import type { Fill } from './model/appearance.ts';
import type { PictureElement } from './model/elements.ts';
import {
  elementPlacement,
  importSlide,
  parsePathCommands,
  placePicture,
  singleFillColor,
  textStyleRanges,
} from './pptxEditableImport.ts';
import { readSlide } from './slides/readSlide.ts';
import { paragraphXml, readTestSlide, shapeXml, testPackage } from './testDecks.ts';
import { frameXml, richDeckParts, tableXml } from './testRichDeck.ts';

const SIZE = { cx: 9_144_000, cy: 6_858_000 };
/** The slide is ten inches wide, its page 1920 pixels. */
const PIXELS = 192;
const EMU = 914_400;

const objectsOf = (elements: string) => importSlide(readTestSlide({ slides: [{ elements }] }), SIZE).objects;

function only<Type extends ImportedObject['type']>(objects: readonly ImportedObject[], ...types: Type[]) {
  return objects.filter((object): object is Extract<ImportedObject, { type: Type }> =>
    types.some((type) => type === object.type),
  );
}

describe('reduces fills to a single color', () => {
  const stops = ['#111111', '#222222', '#333333', '#444444'].map((color, index) => ({ pos: index / 3, color }));
  test.each<[Fill | undefined, string | undefined, boolean]>([
    [{ type: 'gradient', stops }, '#333333', false],
    [{ type: 'gradient', stops: [] }, undefined, true],
    [{ type: 'pattern', fg: '#111111', bg: '', preset: 'x' }, '#111111', false],
    [{ type: 'image', mediaRef: 'a', mode: 'stretch' }, undefined, true],
    [{ type: 'none' }, undefined, false],
    [undefined, undefined, false],
  ])('%j', (fill, color, dropped) => {
    expect(singleFillColor(fill)).toMatchObject({ dropped });
    expect(singleFillColor(fill).color).toBe(color);
  });
});

test.each([
  [21_600_000, 0],
  [-5_400_000, -90],
])('converts the rotation %d to %d degrees', (rot, angle) => {
  const transform = { offset: { x: 0, y: 0, cx: 0, cy: 0 }, rot, flipH: false, flipV: false };
  expect(elementPlacement({ transform }, { left: 3, top: 4, scale: 1 })).toMatchObject({
    x: 3,
    y: 4,
    w: 1,
    h: 1,
    angle,
  });
});

test.each([
  ['M 0 0 L 10 10 Z', ['M', 'L', 'Z']],
  ['L 10 10', []],
  ['M 0 0 X 1 1', []],
  ['M 0 zero', []],
  ['M 0 0 L 1', []],
])('parses the path "%s" to the commands %j', (path, commands) => {
  expect(parsePathCommands(path).map(({ op }) => op)).toEqual(commands);
});

test('counts an emoji as one character and ignores line breaks in the ranges of a text', () => {
  const [plain, bold] = [{ fontWeight: 'normal' }, { fontWeight: 'bold' }] as const;
  const styles = new Map<number, Partial<OverlayTextStyle>>([
    [0, plain],
    [1, bold],
  ]);
  expect(textStyleRanges('ab\ncd', [0, 1, 0, 1, 0], styles, plain as never)).toEqual([
    { start: 1, end: 3, style: bold },
  ]);
  // The check mark consists of two code points.
  expect(textStyleRanges('\u2714\ufe0fab', [0, 0, 0, 1], styles, plain as never)).toEqual([
    { start: 2, end: 3, style: bold },
  ]);
});

test('converts a shape to a path and an editable text', () => {
  const [path, text] = objectsOf(
    shapeXml({
      place: [EMU, EMU, 2 * EMU, EMU],
      look: '<a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="336699"/></a:solidFill><a:ln w="12700"><a:solidFill><a:srgbClr val="000000"/></a:solidFill><a:prstDash val="dash"/></a:ln>',
      text: paragraphXml('Sofa', { run: 'sz="1800" b="1"', paragraph: '<a:pPr algn="ctr"/>' }),
    }),
  );
  expect(path).toMatchObject({
    type: 'path',
    left: 2 * PIXELS,
    top: 1.5 * PIXELS,
    fill: '#336699',
    stroke: '#000000',
    strokeDashArray: expect.any(Array),
  });
  expect(text).toMatchObject({
    type: 'textbox',
    sornLabelOf: path?.id,
    text: 'Sofa',
    textAlign: 'center',
    fontWeight: 'bold',
    fontSize: (18 / 72) * PIXELS,
    styles: [],
  });
});

test('keeps run styles, writes bullets into the text and draws arrowheads', () => {
  const bullets = ['Oak', 'Pine'].map((text) =>
    paragraphXml(text, { paragraph: '<a:pPr><a:buAutoNum type="arabicPeriod"/></a:pPr>' }),
  );
  const red = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>';
  const objects = objectsOf(
    shapeXml({ place: [0, 0, EMU * 4, EMU], text: bullets.join('') + paragraphXml('red', { run: red }) }) +
      shapeXml({
        place: [0, 0, EMU, 0],
        look: `<a:prstGeom prst="line"/><a:ln w="25400">${red}<a:tailEnd type="triangle"/></a:ln>`,
      }),
  );
  const [text] = only(objects, 'textbox', 'i-text');
  expect(text?.text.replace(/\u00a0+/g, ' ')).toBe('1. Oak\n2. Pine\nred');
  const length = text?.text.replaceAll('\n', '').length ?? 0;
  expect(text?.styles).toEqual([{ start: length - 3, end: length, style: { fill: '#FF0000' } }]);
  const [line, arrowhead] = only(objects, 'path');
  expect(line).toMatchObject({ fill: 'transparent', stroke: '#FF0000' });
  expect(arrowhead).toMatchObject({ fill: '#FF0000', stroke: null, sornLabelOf: line?.id });
});

test('keeps the holes of an icon, but not where two paths overlap', () => {
  const square = (start: number, size: number) => {
    const point = (x: number, y: number) => `<a:pt x="${start + x * size}" y="${start + y * size}"/>`;
    const lines = [point(1, 0), point(1, 1), point(0, 1)].map((to) => `<a:lnTo>${to}</a:lnTo>`).join('');
    return `<a:moveTo>${point(0, 0)}</a:moveTo>${lines}<a:close/>`;
  };
  const pathOf = (paths: string) => {
    const geometry = `<a:custGeom><a:pathLst>${paths}</a:pathLst></a:custGeom>`;
    const look = `${geometry}<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>`;
    return only(objectsOf(shapeXml({ place: [0, 0, EMU, EMU], look })), 'path')[0];
  };
  const [outer, inner] = [square(0, 90), square(30, 30)];
  expect(pathOf(`<a:path w="90" h="90">${outer}${inner}</a:path>`)?.fillRule).toBe('evenodd');
  const layers = [outer, inner].map((outline) => `<a:path w="90" h="90">${outline}</a:path>`);
  expect(pathOf(layers.join(''))?.fillRule).toBeUndefined();
});

test('applies the scale and rotation of a group to its members', () => {
  const member = shapeXml({
    place: [0, 0, EMU, EMU],
    look: '<a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>',
  });
  const group = `<p:grpSp><p:grpSpPr><a:xfrm rot="5400000"><a:off x="${EMU}" y="${EMU}"/><a:ext cx="${2 * EMU}" cy="${2 * EMU}"/><a:chOff x="0" y="0"/><a:chExt cx="${4 * EMU}" cy="${4 * EMU}"/></a:xfrm></p:grpSpPr>${member}</p:grpSp>`;
  // Rotating by 90 degrees moves the upper left quarter to the upper right.
  expect(objectsOf(group)).toMatchObject([{ left: 2.75 * PIXELS, top: 1.25 * PIXELS, angle: 90 }]);
});

test('converts a crop to pixels of the picture', () => {
  const slide = readSlide(testPackage(richDeckParts()), 'ppt/slides/slide1.xml');
  const [picture] = only(slide ? importSlide(slide, SIZE).objects : [], 'imported-picture');
  if (!picture) throw new Error('There is no picture');
  const placed = placePicture(picture, { id: 'media_1', width: 1000, height: 500 });
  expect(placed).toMatchObject({
    type: 'sorn-drawing-image',
    sornDrawingMediaId: 'media_1',
    cropX: 100,
    width: 700,
    height: 500,
  });
  expect([placed.width * placed.scaleX, placed.height * placed.scaleY]).toEqual([picture.width, picture.height]);
});

test('keeps the frame and shadow of pictures', () => {
  const [before, after] = ['<p:pic><p:blipFill>', '</p:blipFill><p:spPr>'];
  const place = `<a:xfrm><a:off x="0" y="0"/><a:ext cx="${EMU}" cy="${EMU}"/></a:xfrm>`;
  const red = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>';
  const shadow =
    '<a:effectLst><a:outerShdw blurRad="9525" dist="9525" dir="0"><a:srgbClr val="000000"/></a:outerShdw></a:effectLst>';
  const elements = `${before}<a:blip r:embed="rId7"/>${after}${place}<a:prstGeom prst="rect"/><a:ln w="38100">${red}</a:ln>${shadow}</p:spPr></p:pic>`;
  const slide = { elements, rels: { rId7: ['image', '../media/photo.png'] } } as const;
  const [picture, frame] = importSlide(readTestSlide({ slides: [slide] }), SIZE).objects;
  expect(picture).toMatchObject({
    type: 'imported-picture',
    shadow: { blur: 2, offsetX: 2, offsetY: 0 },
  });
  const look = { fill: 'transparent', stroke: '#FF0000', strokeWidth: 8 };
  expect(frame).toMatchObject({ type: 'path', ...look, sornLabelOf: picture?.id });
  if (picture?.type !== 'imported-picture') throw new Error('There is no picture');
  // The canvas scales a shadow with its picture, which is drawn at half its size here.
  const media = { id: 'media_1', width: 2 * PIXELS, height: 2 * PIXELS };
  expect(placePicture(picture, media)).toMatchObject({ scaleX: 0.5, shadow: { blur: 4, offsetX: 4 } });
});

test('keeps the file of a cropped round photo, and stores only its outline', () => {
  const elements = `<p:pic><p:blipFill><a:blip r:embed="rId7"/><a:srcRect l="50000"/></p:blipFill><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${EMU}" cy="${EMU}"/></a:xfrm><a:prstGeom prst="ellipse"/></p:spPr></p:pic>`;
  const slide = { elements, rels: { rId7: ['image', '../media/photo.png'] } } as const;
  const [picture] = importSlide(readTestSlide({ slides: [slide] }), SIZE).objects;
  if (picture?.type !== 'imported-picture') throw new Error('There is no picture');
  expect(placePicture(picture, { id: 'media_1', width: 400, height: 100 })).toMatchObject({
    cropX: 200,
    width: 200,
    sornImageMask: expect.stringMatching(/^M 0 0.5 C .* 0.5 0 C .* 1 0.5 C .* Z$/),
  });
});

test('crops the picture of a background, and marks hidden slides', () => {
  const before =
    '<p:bg><p:bgPr><a:blipFill><a:blip r:embed="rId7"/><a:stretch><a:fillRect l="-100000"/></a:stretch></a:blipFill></p:bgPr></p:bg>';
  const rels = { rId7: ['image', '../media/tile.png'] } as const;
  const page = importSlide(readTestSlide({ slides: [{ before, rels, attributes: 'show="0"' }] }), SIZE);
  expect(page).toMatchObject({ hidden: true, objects: [{ width: 1920, height: 1440, crop: { l: 0.5 } }] });
});

test('mixes translucent cells with the page', () => {
  const fill = '<a:tcPr><a:solidFill><a:srgbClr val="000000"><a:alpha val="40000"/></a:srgbClr></a:solidFill></a:tcPr>';
  const [table] = only(
    objectsOf(frameXml('table', tableXml([['a']]).replace(/<a:tcPr.*?\/>|(?=<\/a:tc>)/, fill))),
    'table',
  );
  expect(table?.sornTable.cells[0]?.backgroundColor).toBe('#999999');
});

test('keeps the color, width and sides of table borders, also in new rows', () => {
  const line = (side: string, look: string) => `<a:ln${side} w="38100">${look}</a:ln${side}>`;
  const red = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>';
  const properties = `<a:tcPr>${line('L', red)}${line('R', '<a:noFill/>')}${line('B', `${red}<a:prstDash val="dash"/>`)}</a:tcPr>`;
  const [table] = only(objectsOf(frameXml('table', tableXml([['a']]).replace('<a:tcPr/>', properties))), 'table');
  const wide = { color: '#FF0000', width: 8 };
  const borders = { left: wide, bottom: { ...wide, dash: [expect.any(Number), expect.any(Number)] } };
  expect(table?.sornTable.cells[0]?.borders).toEqual(borders);
  expect(insertTableRow(table?.sornTable).cells[1]).toMatchObject({ text: '', borders });
});

test('keeps the style of single words in table cells', () => {
  const words = '<a:r><a:rPr><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:rPr><a:t>red </a:t></a:r>';
  const xml = tableXml([['bold']]).replace(/<a:r><a:rPr.*?>/, `${words}<a:r><a:rPr b="1"/>`);
  const [table] = only(objectsOf(frameXml('table', xml)), 'table');
  const textRuns = [{ start: 4, end: 8, textColor: '#000000', fontWeight: 700 }];
  expect(table?.sornTable.cells[0]).toMatchObject({ text: 'red bold', textColor: '#FF0000', textRuns });
});

test('keeps list numbers, bullets, superscript and subscript of table cells', () => {
  const paragraph = (text: string, bullet = '', look = '') =>
    `<a:p><a:pPr>${bullet}</a:pPr><a:r><a:t>${text}</a:t></a:r><a:r><a:rPr ${look}/><a:t>1)</a:t></a:r></a:p>`;
  const number = '<a:buAutoNum type="arabicPeriod"/>';
  const text = [
    paragraph('45,000', '', 'baseline="30000"'),
    paragraph('a', number, 'baseline="-25000"'),
    paragraph('b', number),
    paragraph('c', '<a:buChar char="-"/>'),
  ].join('');
  const [table] = only(objectsOf(frameXml('table', tableXml([['']]).replace(/<a:p>.*<\/a:p>/, text))), 'table');
  expect(table?.sornTable.cells[0]?.text).toBe('45,000¹)\n1. a₁)\n2. b1)\n- c1)');
});

test('keeps cells beside a merged one visible when the file leaves out the covered cells', () => {
  const xml = tableXml([
    ['a', 'b', 'c'],
    ['d', 'e'],
  ]).replace(/<a:tc>(?=(?:(?!<a:tc>).)*<a:t>d<)/, '<a:tc gridSpan="2">');
  const [table] = only(objectsOf(frameXml('table', xml)), 'table');
  expect(table?.sornTable.merges).toEqual([{ row: 1, column: 0, rowSpan: 1, columnSpan: 2 }]);
  expect(table?.sornTable.cells.map((cell) => cell?.text)).toEqual(['a', 'b', 'c', 'd', '', 'e']);
});

test('converts tables, and creates objects that pages can store', () => {
  const [table] = only(
    objectsOf(
      frameXml(
        'table',
        tableXml([
          ['a', 'b'],
          ['c', 'd'],
        ]),
      ),
    ),
    'table',
  );
  expect(table).toMatchObject({ width: 4 * PIXELS, left: PIXELS });
  expect(JSON.stringify(table?.sornTable)).toContain('"d"');
  const archive = testPackage(richDeckParts());
  for (const number of [1, 2]) {
    const slide = readSlide(archive, `ppt/slides/slide${number}.xml`);
    const objects = slide ? importSlide(slide, SIZE).objects : [];
    expect(normalizeOverlayJson({ schemaVersion: 1, objects }).objects).toEqual(JSON.parse(JSON.stringify(objects)));
  }
});

test('keeps gradients, so that a photo stays visible below a transparent one', () => {
  const stops =
    '<a:gs pos="0"><a:srgbClr val="000000"><a:alpha val="0"/></a:srgbClr></a:gs><a:gs pos="100000"><a:srgbClr val="000000"/></a:gs>';
  const look = (direction: string) =>
    `<a:prstGeom prst="rect"/><a:gradFill><a:gsLst>${stops}</a:gsLst>${direction}</a:gradFill>`;
  const shape = (direction: string) => shapeXml({ place: [EMU, EMU, 2 * EMU, EMU], look: look(direction) });
  const round = '<a:path path="circle"><a:fillToRect l="50000" t="100000" r="50000"/></a:path>';
  const objects = objectsOf(
    shape('<a:lin ang="5400000"/>') + shape('<a:lin ang="2700000" scaled="1"/>') + shape(round),
  );
  const [w, h] = [2 * PIXELS, PIXELS];
  expect(only(objects, 'path').map(({ fill }) => fill)).toMatchObject([
    {
      type: 'linear',
      coords: { x1: w / 2, y1: 0, x2: w / 2, y2: h },
      colorStops: [
        { offset: 0, color: '#00000000' },
        { offset: 1, color: '#000000' },
      ],
    },
    { type: 'linear', coords: { x1: 115.2, y1: -57.6 + 0, x2: 268.8, y2: 249.6 } },
    { type: 'radial', coords: { x1: w / 2, y1: h, r1: 0, x2: w / 2, y2: h, r2: rounded(Math.hypot(w / 2, h)) } },
  ]);
});

test('replaces tabs with spaces up to the next tab stop', () => {
  const tabs = `<a:pPr><a:tabLst><a:tab pos="${2 * EMU}" algn="l"/><a:tab pos="${4 * EMU}" algn="r"/></a:tabLst></a:pPr>`;
  const lines = ['Floor\toak\t90', 'Long wall name\tpaint\t120,000'].map((text) =>
    paragraphXml(text, { paragraph: tabs }),
  );
  const [text] = only(objectsOf(shapeXml({ place: [0, 0, 6 * EMU, EMU], text: lines.join('') })), 'textbox', 'i-text');
  const [first = '', second = ''] = text?.text.split('\n') ?? [];
  expect(first).toMatch(/^Floor\u00a0+oak\u00a0+90$/);
  const widthBefore = (line: string, word: string) => estimateTextWidth(line.slice(0, line.indexOf(word)), 1);
  expect(widthBefore(first, 'oak')).toBeCloseTo(widthBefore(second, 'paint'), 0);
  expect(estimateTextWidth(first, 1)).toBeCloseTo(estimateTextWidth(second, 1), 0);
});

test('keeps the alignment of the first paragraph and the size of bullets', () => {
  const paragraph = (text: string, align: string, bullet = '') =>
    paragraphXml(text, { run: 'sz="2000"', paragraph: `<a:pPr algn="${align}">${bullet}</a:pPr>` });
  const textOf = (...paragraphs: string[]) => {
    const objects = objectsOf(shapeXml({ place: [0, 0, 4 * EMU, 4 * EMU], text: paragraphs.join('') }));
    return only(objects, 'textbox', 'i-text')[0];
  };
  const small = '<a:buSzPct val="50000"/><a:buChar char="■"/>';
  const mixed = textOf(paragraph('Title', 'ctr'), paragraph('oak', 'l', small), paragraph('pine', 'just'));
  expect(mixed).toMatchObject({ textAlign: 'center' });
  expect(mixed?.styles).toEqual([{ start: 5, end: 6, style: { fontSize: rounded((mixed?.fontSize ?? 0) / 2) } }]);
  expect(textOf(paragraph('oak', 'just'))).toMatchObject({ textAlign: 'justify-left' });
});

test('keeps the outline of letters, without which white ones would be invisible', () => {
  const run = '<a:ln w="12700"><a:solidFill><a:srgbClr val="CC0000"/></a:solidFill></a:ln>';
  const text = objectsOf(shapeXml({ place: [0, 0, EMU, EMU], text: paragraphXml('SALE', { run }) })).at(-1);
  expect(text).toMatchObject({ stroke: '#CC0000', strokeWidth: 2.67 });
});

test('begins the lines after a line break below the text of their bullet', () => {
  const bullet = `<a:pPr marL="${EMU / 4}" indent="${-EMU / 4}"><a:buChar char="•"/></a:pPr>`;
  const run = (words: string) => `<a:r><a:rPr sz="2000"/><a:t>${words}</a:t></a:r>`;
  const text = `<p:txBody><a:bodyPr/><a:lstStyle/><a:p>${bullet}${run('oak')}<a:br/>${run('pine')}</a:p></p:txBody>`;
  const [list] = only(objectsOf(shapeXml({ place: [0, 0, 5 * EMU, 2 * EMU], text })), 'textbox', 'i-text');
  expect(list?.text).toMatch(/^•\u00a0+oak\n\u00a0{3}pine$/);
  // Spaces in the default size would make the line higher.
  expect(list?.styles.at(-1)).toBeUndefined();
});

test('splits a text with several columns, and continues the numbers of its list', () => {
  const item = (text: string) =>
    paragraphXml(text, { run: 'sz="2400"', paragraph: '<a:pPr><a:buAutoNum type="arabicPeriod"/></a:pPr>' });
  const words = 'oak pine ash '.repeat(9).trim();
  const text = `<p:txBody><a:bodyPr numCol="2" spcCol="${EMU}" anchor="ctr"/><a:lstStyle/>${item('floor')}${item(words)}${item('wall')}</p:txBody>`;
  const columns = only(objectsOf(shapeXml({ place: [0, 0, 5 * EMU, 2 * EMU], text })), 'textbox', 'i-text');
  expect(columns.map(({ width }) => width)).toEqual([364.8, 364.8]);
  expect((columns[1]?.left ?? 0) - (columns[0]?.left ?? 0)).toBeCloseTo(2.9 * PIXELS);
  expect(columns[1]?.top).toBe(columns[0]?.top);
  const [first = '', second = ''] = columns.map((column) => column.text.replaceAll('\u00a0', ' '));
  expect(first).toMatch(/^1\. floor\n2\. oak/);
  expect(second).toMatch(/^(oak|pine|ash) .*\n3\. wall$/);
  expect(`${first}${second}`).toContain(words);
});

test('shrinks a text that does not fit, if the file leaves that to the reader', () => {
  const textOf = (fit: string, text: string) => {
    const body = `<p:txBody><a:bodyPr>${fit}</a:bodyPr><a:lstStyle/>${paragraphXml(text, { run: 'sz="3200"' })}</p:txBody>`;
    return (
      only(objectsOf(shapeXml({ place: [0, 0, 4 * EMU, EMU], text: body })), 'textbox', 'i-text')[0]?.fontSize ?? 0
    );
  };
  const long = 'A title that is much too long for its box and covers the photo below';
  const full = textOf('', long);
  expect(textOf('<a:normAutofit/>', long)).toBeLessThan(full * 0.8);
  expect(textOf('<a:normAutofit/>', 'A short title')).toBe(full);
  expect(textOf('<a:normAutofit fontScale="90000"/>', long)).toBeCloseTo(full * 0.9, 1);
});

test('shows a picture smaller than its frame, if the crop is negative', () => {
  const box = { x: 100, y: 0, w: 300, h: 100, angle: 0, flipH: false, flipV: false };
  const element = { mediaRef: 'a', srcRect: { l: -1, t: 0, r: 0, b: 0.5 } } as PictureElement;
  expect(pictureObjects(element, box, 1)).toMatchObject([
    { left: 325, width: 150, top: 50, height: 100, crop: { l: 0, t: 0, r: 0, b: 0.5 } },
  ]);
});

test('groups a chart with the shapes that were drawn on it', () => {
  const transform = { offset: { x: 0, y: 0, cx: 4 * EMU, cy: 3 * EMU }, rot: 0, flipH: false, flipV: false };
  const chart = { kind: 'bar', categories: ['March'], series: [{ values: [10] }] };
  const shape = { type: 'shape', transform, fill: { type: 'solid', color: '#E5484D' } };
  const slide = { elements: [{ type: 'chart', transform, chart, userShapes: [shape] }] };
  const [group, ...others] = importSlide(slide as unknown as Parameters<typeof importSlide>[0], SIZE).objects;
  const parts = [expect.objectContaining({ text: 'March' }), expect.objectContaining({ fill: '#E5484D' })];
  expect(group).toMatchObject({ type: 'imported-group', objects: expect.arrayContaining(parts) });
  expect(others).toEqual([]);
});

test('keeps the outline of a picture in front of it, if it was drawn on a chart', () => {
  const transform = { offset: { x: 0, y: 0, cx: 4 * EMU, cy: 3 * EMU }, rot: 0, flipH: false, flipV: false };
  const chart = { kind: 'bar', categories: ['March'], series: [{ values: [10] }] };
  const fill = { type: 'image', mediaRef: 'photo', mode: 'stretch' };
  const shape = {
    type: 'shape',
    transform,
    fill,
    stroke: { fill: { type: 'solid', color: '#E5484D' }, width: EMU / 100 },
  };
  const slide = { elements: [{ type: 'chart', transform, chart, userShapes: [shape] }] };
  const [, picture, ...others] = importSlide(slide as unknown as Parameters<typeof importSlide>[0], SIZE).objects;
  expect(picture).toMatchObject({ type: 'imported-picture' });
  expect(others).toMatchObject([{ type: 'path', sornLabelOf: picture?.id }]);
});
