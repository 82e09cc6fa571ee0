import { describe, expect, test } from 'vitest';
import { childOf, descendantsOf, parseXml } from '../../../../shared/office/xmlElements.ts';
import { readZipArchive } from '../../../../shared/office/zipArchive.ts';
import type { ShapeElement } from '../model/elements.ts';
import {
  appendRawElements,
  buildRelationshipGraph,
  customGeometryXml,
  type FillSpec,
  hyperlinkClickXml,
  insertBlankSlideAfter,
  insertTextBody,
  lineSpecFromModel,
  listChildElements,
  listMastersAndLayouts,
  newBodyPropertiesXml,
  nextSlideId,
  type PptxEditContext,
  patchParagraphs,
  patchShapeFill,
  removeRelationships,
  replaceTextBodyParagraphs,
  setExtensionList,
  setRunTypeface,
  setTypefaceAttribute,
  writePresentation,
} from '../nalvePptxWriter.ts';
import { type PptxPackage, readText } from '../package/pptxPackage.ts';
import { createSlideReader } from '../slides/readSlide.ts';
import { type DeckParts, deckParts, paragraphXml, relationships, shapeXml, testPackage } from '../testDecks.ts';
import { richDeckParts } from '../testRichDeck.ts';

const SLIDE = 'ppt/slides/slide1.xml';
const LIMITS = { maxParts: 1000, maxPartBytes: 1e8, maxTotalBytes: 1e8 };

function open(archive: PptxPackage): PptxEditContext {
  const { presentation, readSlide } = createSlideReader(archive);
  return { archive, deck: { slides: presentation.slidePaths.flatMap((path) => readSlide(path) ?? []) } };
}

const openParts = (parts: DeckParts) => open(testPackage(parts));

/** The written file, and the paths of the parts that differ from the given ones. */
function write(context: PptxEditContext, parts: DeckParts) {
  const entries = readZipArchive(writePresentation(context), LIMITS);
  const before = testPackage(parts).entries;
  const paths = new Set([...before.keys(), ...entries.keys()]);
  const changed = [...paths].filter((path) => String(entries.get(path)) !== String(before.get(path)));
  return {
    context: open({ entries, originalHash: '' }),
    changed,
    text: readText({ entries, originalHash: '' }, SLIDE) ?? '',
  };
}

function shapeOf({ deck }: PptxEditContext, name: string): ShapeElement {
  const shape = deck.slides[0]?.elements.find((element) => element.name === name);
  if (shape?.type !== 'text' && shape?.type !== 'shape') throw new Error(`There is no shape ${name}`);
  shape.dirty = true;
  return shape;
}

test('keeps every byte of all parts without an edit, even if elements are marked as dirty', () => {
  const parts = richDeckParts();
  const context = openParts(parts);
  expect(write(context, parts).changed).toEqual([]);
  for (const element of context.deck.slides.flatMap(({ elements }) => elements)) element.dirty = true;
  expect(write(context, parts).changed).toEqual([]);
});

describe('only changes the edited part of the XML for', () => {
  const parts = richDeckParts();

  test('a text', () => {
    const context = openParts(parts);
    const body = shapeOf(context, 'Body').text;
    if (body?.paragraphs[1]?.runs[0]) body.paragraphs[1].runs[0].text = '<참나무> & "마루"';
    const written = write(context, parts);
    expect(written.changed).toEqual([SLIDE]);
    expect(written.text).toBe(String(parts[SLIDE]).replace('Oak floor', '&lt;참나무&gt; &amp; &quot;마루&quot;'));
    expect(shapeOf(written.context, 'Body').text?.paragraphs[1]?.runs[0]?.text).toBe('<참나무> & "마루"');
  });

  test('the style of a run', () => {
    const context = openParts(parts);
    const run = shapeOf(context, 'Title').text?.paragraphs[0]?.runs[0];
    if (run) Object.assign(run, { color: '#FF0000', italic: true, fontSize: 20 });
    const { text, context: read } = write(context, parts);
    expect(text).toContain(
      '<a:rPr lang="en-US" sz="2000" b="1" i="1"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:rPr>',
    );
    expect(shapeOf(read, 'Title').text?.paragraphs[0]?.runs[0]).toMatchObject({
      color: '#FF0000',
      bold: true,
      fontSize: 20,
    });
  });

  test('a position, a fill and a line', () => {
    const context = openParts(parts);
    const star = shapeOf(context, 'Star');
    star.transform.offset.x = 5;
    star.fill = { type: 'solid', color: '#00FF00' };
    star.stroke = undefined;
    const { changed, context: read } = write(context, parts);
    expect(changed).toEqual([SLIDE]);
    const { transform, fill, stroke, adjust } = shapeOf(read, 'Star');
    expect([transform.offset.x, fill, stroke, adjust]).toEqual([5, star.fill, undefined, star.adjust]);
  });

  test('the color of a line with an arrowhead', () => {
    const arrow =
      '<a:ln w="9525"><a:solidFill><a:srgbClr val="000000"/></a:solidFill><a:tailEnd type="triangle"/></a:ln>';
    const context = openParts(deckParts({ slides: [{ elements: shapeXml({ name: 'Arrow', look: arrow }) }] }));
    const { stroke } = shapeOf(context, 'Arrow');
    if (stroke) stroke.fill = { type: 'solid', color: '#FF0000' };
    const { text } = write(context, deckParts());
    expect(text).toMatch(/<a:srgbClr val="FF0000"\/>.*<a:tailEnd type="triangle"\/><\/a:ln>/);
  });

  test('an element in alternate content', () => {
    const context = openParts(parts);
    shapeOf(context, 'Old').transform.offset.y = 7;
    const { text, context: read } = write(context, parts);
    expect(text).toContain('<mc:Choice');
    expect(shapeOf(read, 'Old').transform.offset.y).toBe(7);
  });

  test('a table cell', () => {
    const context = openParts(parts);
    const table = context.deck.slides[1]?.elements[0];
    const run = table?.type === 'table' ? table.rows[1]?.[0]?.text?.paragraphs[0]?.runs[0] : undefined;
    if (!table || !run) throw new Error('There is no cell');
    table.dirty = true;
    run.text = 'Chair';
    const path = 'ppt/slides/slide2.xml';
    const { changed, context: read } = write(context, parts);
    expect(changed).toEqual([path]);
    expect(readText(read.archive, path)).toBe(String(parts[path]).replace('Sofa', 'Chair'));
  });

  test('added and removed paragraphs', () => {
    const context = openParts(parts);
    const { text } = shapeOf(context, 'Body');
    const [first, second] = text?.paragraphs ?? [];
    if (!text || !first || !second) throw new Error('There is no text');
    text.paragraphs = [second, { ...first, runs: first.runs.map((run) => ({ ...run, text: 'New' })) }, first];
    const read = shapeOf(write(context, parts).context, 'Body').text?.paragraphs;
    expect(read?.map(({ runs }) => runs[0]?.text)).toEqual(['Oak floor', 'New', '거실 평면']);
    expect(read?.map(({ bullet }) => bullet?.type)).toEqual(['number', 'char', 'char']);
  });

  test('added and removed elements', () => {
    const context = openParts(parts);
    const [slide] = context.deck.slides;
    if (!slide) throw new Error('There is no slide');
    slide.elements = slide.elements.filter(({ name }) => name !== 'Star');
    slide.structureDirty = true;
    const added = appendRawElements(context, 0, [shapeXml({ name: 'Added', text: paragraphXml('Hello') })]);
    expect(added?.elementIds).toHaveLength(1);
    const { changed, context: read } = write(context, parts);
    expect(changed).toEqual([SLIDE]);
    expect(read.deck.slides[0]?.elements.map(({ name }) => name)).toEqual([
      ...['Title', 'Body', 'Path', 'Group', 'Picture', 'Connector', 'Old', 'Added'],
    ]);
  });
});

test('rejects an added element with invalid XML', () => {
  const context = openParts(richDeckParts());
  const before = context.deck.slides[0]?.elements.length;
  expect(appendRawElements(context, 0, ['<p:sp>'])).toBeUndefined();
  expect([context.deck.slides[0]?.elements.length, write(context, richDeckParts()).changed]).toEqual([before, []]);
});

test('inserts a new slide after the given one, with the same layout', () => {
  const parts = richDeckParts();
  const context = openParts(parts);
  const slide = insertBlankSlideAfter(context, 0);
  const { changed, context: read } = write(context, parts);
  expect(read.deck.slides.map(({ path, elements }) => [path, elements.length])).toEqual([
    [SLIDE, 8],
    ['ppt/slides/slide3.xml', 0],
    ['ppt/slides/slide2.xml', 3],
  ]);
  expect(slide?.layoutPath).toBe('ppt/slideLayouts/slideLayout1.xml');
  expect(changed.toSorted()).toEqual([
    '[Content_Types].xml',
    'ppt/_rels/presentation.xml.rels',
    'ppt/presentation.xml',
    'ppt/slides/_rels/slide3.xml.rels',
    'ppt/slides/slide3.xml',
  ]);
});

test.each([
  [[256, 257, 300], 301],
  [[], 256],
  [[256, 2_147_483_647], 257],
])('the next slide id after %j is %d', (ids, next) => {
  const list = ids.map((id) => `<p:sldId id="${id}"/>`).join('');
  expect(nextSlideId(`<p:presentation><p:sldIdLst>${list}</p:sldIdLst></p:presentation>`)).toBe(next);
});

test('removes only parts that are no longer used', () => {
  const media = { 'ppt/media/a.png': new Uint8Array(5), 'ppt/media/b.png': new Uint8Array(7) };
  const archive = testPackage({
    ...deckParts({
      slides: [
        {
          rels: {
            rId5: ['chart', '../charts/c.xml'],
            rId6: ['image', '../media/a.png'],
            rId7: ['slide', 'slide2.xml'],
          },
        },
        { rels: { rId5: ['image', '../media/a.png'] } },
      ],
    }),
    ...media,
    'ppt/charts/c.xml': '<c:chartSpace/>',
    'ppt/charts/_rels/c.xml.rels': relationships({ rId1: ['image', '../media/b.png'] }),
  });
  expect(removeRelationships(archive, SLIDE, ['none'])).toEqual({
    relationshipsRemoved: 0,
    partsRemoved: 0,
    bytesRemoved: 0,
  });
  expect(removeRelationships(archive, SLIDE, ['rId5', 'rId6', 'rId7'])).toEqual({
    relationshipsRemoved: 3,
    partsRemoved: 2,
    bytesRemoved: 22,
  });
  expect(['ppt/charts/c.xml', 'ppt/media/b.png'].map((path) => archive.entries.has(path))).toEqual([false, false]);
  expect(['ppt/media/a.png', 'ppt/slides/slide2.xml'].map((path) => archive.entries.has(path))).toEqual([true, true]);
  expect(buildRelationshipGraph(archive).incoming.get('ppt/media/a.png')).toEqual(new Set(['ppt/slides/slide2.xml']));
});

describe('pieces of XML', () => {
  const shape = (properties: string, more = '') => `<p:sp><p:spPr>${properties}</p:spPr>${more}</p:sp>`;
  const solid = (color: string) => `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`;

  test('inserts fills in schema order and keeps the alpha of the old color', () => {
    const outline = '<a:xfrm/><a:prstGeom/>';
    const cases: [string, FillSpec, string][] = [
      [`${outline}<a:ln/>`, '#112233', `${outline}${solid('112233')}<a:ln/>`],
      [
        '<a:solidFill><a:srgbClr val="000000"><a:alpha val="50000"/></a:srgbClr></a:solidFill>',
        '#112233',
        '<a:solidFill><a:srgbClr val="112233"><a:alpha val="50000"/></a:srgbClr></a:solidFill>',
      ],
      ['<a:gradFill/><a:ln/>', 'none', '<a:noFill/><a:ln/>'],
      ['', { rawFillXml: '<a:grpFill/>' }, '<a:grpFill/>'],
    ];
    for (const [before, fill, after] of cases) expect(patchShapeFill(shape(before), fill)).toBe(shape(after));
    const gradient = patchShapeFill(shape(''), { stops: [{ pos: 0.5, color: '#11223380' }], angle: 10.4 });
    const written = childOf(parseXml(gradient), 'p:spPr');
    expect(descendantsOf(written, 'a:alpha')).toHaveLength(1);
    expect(gradient).toContain('<a:lin ang="10" scaled="1"/>');
  });

  test('only writes the listed paragraphs', () => {
    const context = openParts(
      deckParts({
        slides: [
          { elements: shapeXml({ name: 'a', text: ['x', 'y', 'z'].map((text) => paragraphXml(text)).join(' ') }) },
        ],
      }),
    );
    const { text } = shapeOf(context, 'a');
    if (!text) throw new Error('There is no text');
    const body = `<p:txBody>  <a:p><a:r><a:t>x</a:t></a:r></a:p>\n<a:p/> <a:p  ></a:p></p:txBody>`;
    const patched = patchParagraphs(text, body, { paraIndices: [1] });
    expect(patched?.startsWith('<p:txBody>  <a:p><a:r><a:t>x</a:t></a:r></a:p>\n<a:p>')).toBe(true);
    expect(patched?.endsWith('<a:t>y</a:t></a:r></a:p> <a:p  ></a:p></p:txBody>')).toBe(true);
    expect(patchParagraphs(text, '<p:txBody><a:p/></p:txBody>')).toBeUndefined();
  });

  test('keeps the properties of a text body, and inserts a new one after the style', () => {
    const properties = '<a:bodyPr><a:normAutofit/></a:bodyPr><a:lstStyle><a:lvl1pPr/></a:lstStyle>';
    const body = (paragraphs: string) => `<p:txBody>${properties}${paragraphs}</p:txBody>`;
    expect(replaceTextBodyParagraphs({}, shape('', body('<a:p>old</a:p>')))).toBe(shape('', body('<a:p/>')));
    const inserted = '<p:txBody><a:bodyPr anchor="ctr"/><a:lstStyle/><a:p/></p:txBody>';
    expect(insertTextBody({ anchor: 'middle' }, shape('', '<p:style/>'), '<a:p/>')).toBe(
      shape('', `<p:style/>${inserted}`),
    );
    expect(insertTextBody({ anchor: 'middle' }, '<p:sp><p:spPr/></p:sp>', '<a:p/>')).toBe(
      `<p:sp><p:spPr/>${inserted}</p:sp>`,
    );
    expect(newBodyPropertiesXml({ anchor: 'b', autofit: 'shrink', insetsEmu: { l: 1.4, t: 2, r: 3, b: 4 } })).toBe(
      '<a:bodyPr wrap="square" rtlCol="0" lIns="1" tIns="2" rIns="3" bIns="4" anchor="b"><a:normAutofit/></a:bodyPr>',
    );
  });

  test('fonts, links, lines, outlines and extensions', () => {
    const text = '<x><a><b/></a> <c/></x>';
    expect(listChildElements(text, 3, text.length - 4).map(({ start, end }) => text.slice(start, end))).toEqual([
      ...['<a><b/></a>', '<c/>'],
    ]);
    const run = (properties: string) => `<a:r>${properties}<a:t>a</a:t></a:r>`;
    const fonts = '<a:latin typeface="N&amp;N"/><a:ea typeface="N&amp;N"/>';
    expect(setRunTypeface(run('<a:rPr><a:latin typeface="x"/><a:cs/></a:rPr>'), 'N&N')).toBe(
      run(`<a:rPr>${fonts}<a:cs/></a:rPr>`),
    );
    expect(setRunTypeface(run('<a:rPr b="1"/>'), 'N&N')).toBe(run(`<a:rPr b="1">${fonts}</a:rPr>`));
    expect(setTypefaceAttribute(`<a:latin  typeface = 'x' panose='a"b'  />`, 'y')).toBe(
      `<a:latin typeface="y" panose='a"b'  />`,
    );
    expect(setTypefaceAttribute(`<a:latin charset='1' />`, 'y')).toBe(`<a:latin charset='1' typeface="y" />`);
    expect(hyperlinkClickXml({ hyperlinkRId: '', hyperlinkAction: 'ppaction://x' })).toContain(
      'r:id="" action="ppaction://x"',
    );
    expect(hyperlinkClickXml({ hyperlinkRId: '' })).toBe('');
    expect(lineSpecFromModel({ fill: { type: 'gradient', stops: [] }, width: 5 })).toMatchObject({
      color: '#000000',
      widthEmu: 5,
    });
    expect(lineSpecFromModel({ fill: { type: 'pattern', fg: '', bg: '', preset: '' }, width: 5 })).toBeUndefined();
    const path = customGeometryXml({
      cmds: [
        { op: 'M', pts: [1.2, 2] },
        { op: 'Z', pts: [] },
      ],
      w: 10,
      h: 20,
    });
    expect(path).toContain('<a:path w="10" h="20"><a:moveTo><a:pt x="1" y="2"/></a:moveTo><a:close/></a:path>');
    const extended = setExtensionList('<a:ln><a:extLst><a:ext uri="a"/><a:ext uri="b"/></a:extLst></a:ln>', [
      { uri: 'a', xml: '<x/>' },
    ]);
    expect(extended).toBe('<a:ln><a:extLst><a:ext uri="b"/><a:ext uri="a"><x/></a:ext></a:extLst></a:ln>');
  });
});

test('lists the masters with their layouts', () => {
  expect(listMastersAndLayouts(testPackage(deckParts()))).toEqual([
    { partPath: 'ppt/slideMasters/slideMaster1.xml', kind: 'master', name: 'Master 1' },
    { partPath: 'ppt/slideLayouts/slideLayout1.xml', kind: 'layout', name: 'Layout 1' },
  ]);
});
