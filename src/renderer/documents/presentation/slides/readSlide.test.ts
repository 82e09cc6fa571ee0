import { expect, test } from 'vitest';
import type { SlideElement } from '../model/elements.ts';
import { readSlide } from '../nalvePptxReader.ts';
import { type DeckOptions, deckParts, paragraphXml, readTestSlide, shapeXml, testPackage } from '../testDecks.ts';
import { PNG, richDeckParts } from '../testRichDeck.ts';

const read = (elements: string, options: DeckOptions = {}, slide = {}) =>
  readTestSlide({ ...options, slides: [{ elements, ...slide }] });
const names = (elements: readonly SlideElement[] = []) => elements.map(({ name }) => name);
const RECT = '<a:prstGeom prst="rect"/>';

test("reads every kind of element, and can rebuild the slide's XML from them", () => {
  const archive = testPackage(richDeckParts());
  const slides = ['ppt/slides/slide1.xml', 'ppt/slides/slide2.xml'].map((path) => readSlide(archive, path));
  expect(slides.map((slide) => slide?.elements.map(({ type }) => type))).toEqual([
    ['text', 'text', 'shape', 'shape', 'group', 'picture', 'shape', 'text'],
    ['table', 'chart', 'passthrough'],
  ]);
  for (const slide of slides) {
    const written = slide?.elements.map(({ anchor }) => anchor.originalXml + (anchor.gapAfter ?? '')) ?? [];
    expect(`${slide?.bodyPrefix}${written.join('')}${slide?.bodySuffix}`).toBe(slide?.originalXml);
  }
  expect(slides[0]?.background).toEqual({ type: 'solid', color: '#E7E6E6' });
});

test('reads a slide with a damaged master and theme', () => {
  const broken = {
    'ppt/slideMasters/slideMaster1.xml': '<p:sldMaster><p:cSld>',
    'ppt/theme/theme1.xml': '<!DOCTYPE a>',
  };
  const archive = testPackage({
    ...deckParts({ slides: [{ elements: shapeXml({ place: [1, 2, 3, 4] }) }] }),
    ...broken,
  });
  expect(readSlide(archive, 'ppt/slides/slide1.xml')?.elements).toHaveLength(1);
});

test('shows elements of the layout and master, but only the footers and slide numbers that the slide has', () => {
  const field = (type: string, name: string) =>
    shapeXml({ name, placeholder: `<p:ph type="${type}"/>`, place: [0, 0, 9, 9], text: paragraphXml(name) });
  const number = '<a:p><a:fld type="slidenum"><a:t>‹#›</a:t></a:fld></a:p>';
  const band = (name: string) => shapeXml({ name, place: [0, 0, 9, 9], look: RECT, text: number });
  const options = {
    layout: { elements: field('title', 'title') + field('sldNum', 'number') + band('of the layout') },
    master: { elements: field('ftr', 'footer') + band('of the master'), after: '<p:hf dt="0"/>' },
  };
  const slide = read(field('ftr', 'own'), options);
  expect(names(slide.decorations)).toEqual(['of the master', 'of the layout']);
  expect(names(slide.elements)).toEqual(['own']);
  expect(read('', options, { attributes: 'showMasterSp="0"' }).decorations).toBeUndefined();
  const bare = { ...options, layout: { ...options.layout, attributes: 'showMasterSp="0"' } };
  expect(names(read('', bare).decorations)).toEqual(['of the layout']);

  // A text box that is no placeholder can contain the number, too.
  const [shown] = slide.decorations ?? [];
  expect(shown?.type === 'shape' && shown.text?.paragraphs[0]?.runs[0]?.text).toBe('1');
});

test('draws connectors without a line style as a thin dark line, unless they set "no line"', () => {
  const connector = (line: string) =>
    `<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="2" name=""/><p:cNvCxnSpPr><a:stCxn id="5" idx="1"/></p:cNvCxnSpPr><p:nvPr/></p:nvCxnSpPr><p:spPr><a:prstGeom prst="line"/>${line}</p:spPr></p:cxnSp>`;
  const [plain, none] = read(connector('') + connector('<a:ln><a:noFill/></a:ln>')).elements;
  expect(plain).toMatchObject({
    stroke: { fill: { type: 'solid', color: '#000000' }, width: 12_700 },
    connection: { start: { id: 5, idx: 1 } },
  });
  expect(none).toHaveProperty('stroke', undefined);
});

test('shape properties override the theme style', () => {
  const style =
    '<p:style><a:lnRef idx="1"><a:schemeClr val="accent1"/></a:lnRef><a:fillRef idx="1"><a:schemeClr val="accent2"/></a:fillRef><a:effectRef idx="3"/><a:fontRef idx="minor"><a:schemeClr val="lt1"/></a:fontRef></p:style>';
  const shape = (look: string) => shapeXml({ place: [0, 0, 9, 9], look: RECT + look, style, text: paragraphXml('a') });
  const [styled, own] = read(
    shape('') + shape('<a:noFill/><a:ln w="9"><a:prstDash val="dot"/></a:ln><a:effectLst/>'),
  ).elements;
  expect(styled).toMatchObject({
    fill: { type: 'solid', color: '#ED7D31' },
    stroke: { fill: { color: '#4472C4' }, width: 6350 },
    shadow: { dist: 19_050 },
    text: { paragraphs: [{ runs: [{ color: '#FFFFFF' }] }] },
  });
  expect(own).toMatchObject({ fill: { type: 'none' }, stroke: { fill: { color: '#4472C4' }, width: 9, dash: 'dot' } });
  expect(own).toHaveProperty('shadow', undefined);
});

test("doesn't show hidden elements, but keeps them in the file", () => {
  const hidden = (id: number) =>
    shapeXml({ id, name: 'hidden', place: [1, 2, 3, 4] }).replace('name="hidden"', '$& hidden="1"');
  const group = `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="3" name="g"/></p:nvGrpSpPr><p:grpSpPr/>${hidden(4)}${shapeXml({ id: 5 })}</p:grpSp>`;
  const [shape, members] = read(hidden(2) + group).elements;
  expect(shape).toMatchObject({ type: 'passthrough', noChip: true, transform: { offset: { x: 1 } } });
  expect(members?.type === 'group' && members.children.map(({ nvId }) => nvId)).toEqual(['5']);
});

test('keeps too deeply nested groups and elements above the limit as passthrough elements', () => {
  const deep = '<p:grpSp><p:grpSpPr/>'.repeat(70) + '</p:grpSp>'.repeat(70);
  expect(read(deep).elements).toMatchObject([{ type: 'passthrough', anchor: { originalXml: deep } }]);
  const { elements, originalXml, bodyPrefix, bodySuffix } = read('<p:sp/>'.repeat(10_003));
  expect(elements).toHaveLength(10_001);
  expect(elements.at(-1)).toMatchObject({
    type: 'passthrough',
    anchor: { spIndex: 10_000, originalXml: '<p:sp/>'.repeat(3) },
  });
  expect(bodyPrefix.length + bodySuffix.length + 10_003 * 7).toBe(originalXml.length);
});

test('reads the file, the crop and the media of pictures', () => {
  const picture = (blip: string, more = '') =>
    `<p:pic><p:nvPicPr><p:cNvPr id="2" name=""/><p:cNvPicPr/><p:nvPr>${more}</p:nvPr></p:nvPicPr><p:blipFill>${blip}<a:srcRect l="25000"/></p:blipFill><p:spPr/></p:pic>`;
  const svg = '<a:blip r:embed="rId2"><a:extLst><a:ext><asvg:svgBlip r:embed="rId3"/></a:ext></a:extLst></a:blip>';
  const film = '<p:extLst><p:ext><p14:media r:embed="rId4"/></p:ext></p:extLst>';
  const rels = {
    rId2: ['image', '../media/a.png'],
    rId3: ['image', '../media/a.svg'],
    rId4: ['media', '../media/song.MP3'],
  };
  const { elements } = read(
    picture(svg) + picture('<a:blip r:embed="rId2"/>', film),
    { parts: { 'ppt/media/a.png': PNG } },
    { rels },
  );
  expect(elements).toMatchObject([
    { mediaRef: 'ppt/media/a.svg', srcRect: { l: 0.25, r: 0 } },
    { mediaRef: 'ppt/media/a.png', media: { kind: 'audio', target: 'ppt/media/song.MP3' } },
  ]);
});
