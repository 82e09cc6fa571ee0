import { expect, test } from 'vitest';
import type { SlideElement } from '../model/elements.ts';
import { type DeckParts, type DeckSlide, paragraphXml, readTestSlide, relationships, shapeXml } from '../testDecks.ts';
import { chartXml, frameXml, seriesXml } from '../testRichDeck.ts';

const CHART_URI = 'xmlns:c="urn:c"';
const BARS = chartXml(`<c:barChart>${seriesXml(0, 'a', [1])}</c:barChart>`);

function readFrame(frame: string, rels: DeckSlide['rels'] = {}, parts: DeckParts = {}): SlideElement | undefined {
  return readTestSlide({ slides: [{ elements: frame, rels }], parts }).elements[0];
}

test.each([
  ['a chart without a part', frameXml('chart', `<c:chart ${CHART_URI} r:id="rId9"/>`), 'chart'],
  ['a diagram without data', frameXml('diagram', '<dgm:relIds r:dm="rId9"/>'), 'smartart'],
  ['something unknown', frameXml('model3d', '<am3d:model/>'), 'unknown'],
])('keeps %s as a passthrough element', (_name, frame, kind) => {
  expect(readFrame(frame)).toMatchObject({ type: 'passthrough', kind, anchor: { originalXml: frame } });
});

test('places shapes drawn over a chart in its frame', () => {
  const place = (from: [number, number], to: [number, number]) =>
    [from, to].map(
      ([x, y], index) =>
        `<cdr:${['from', 'to'][index]}><cdr:x>${x}</cdr:x><cdr:y>${y}</cdr:y></cdr:${['from', 'to'][index]}>`,
    );
  const drawn = (look: string, text = '') =>
    `<cdr:sp><cdr:nvSpPr/><cdr:spPr>${look}</cdr:spPr>${text && `<cdr:txBody><a:bodyPr/>${paragraphXml(text)}</cdr:txBody>`}</cdr:sp>`;
  const line = drawn(
    '<a:prstGeom prst="line"/><a:ln w="5"><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln>',
  );
  const anchor = (from: [number, number], to: [number, number], content: string) =>
    `<cdr:relSizeAnchor>${place(from, to).join('')}${content}</cdr:relSizeAnchor>`;
  const text = drawn('<a:prstGeom prst="rect"/>', 'Note');
  const drawing = anchor([0, 0], [1, 1], line) + anchor([0.25, 0.5], [0.75, 1], text) + anchor([0, 0], [0, 1], text);
  const chart = readFrame(
    frameXml('chart', `<c:chart ${CHART_URI} r:id="rId2"/>`),
    { rId2: ['chart', '../charts/c.xml'] },
    {
      'ppt/charts/c.xml': BARS,
      'ppt/charts/_rels/c.xml.rels': relationships({ rId1: ['chartUserShapes', '../drawings/d.xml'] }),
      'ppt/drawings/d.xml': `<c:userShapes>${drawing}</c:userShapes>`,
    },
  );
  if (chart?.type !== 'chart') throw new Error('There is no chart');
  expect(chart.chart.userLines).toEqual([{ x1: 0, y1: 0, x2: 1, y2: 1, color: '#FF0000', widthEmu: 5 }]);
  expect(chart.userShapes).toMatchObject([
    {
      transform: { offset: { x: 914_400 + 914_400, y: 914_400 + 914_400, cx: 1_828_800, cy: 914_400 } },
      text: { paragraphs: [{ runs: [{ text: 'Note' }] }] },
    },
  ]);
});

test('shows the saved preview of an embedded object', () => {
  const images = { rId3: ['vmlDrawing', '../drawings/v.vml'], rId4: ['image', '../media/own.emf'] } as const;
  const vml = {
    'ppt/drawings/v.vml': '<xml><v:shape id="_x0000_s1026"><v:imagedata o:relid="rId1"/></v:shape></xml>',
    'ppt/drawings/_rels/v.vml.rels': relationships({ rId1: ['image', '../media/old.wmf'] }),
  };
  const object = (content: string) => frameXml('ole', `<p:oleObj spid="_x0000_s1026">${content}</p:oleObj>`);
  const picture = '<p:pic><p:nvPicPr/><p:blipFill><a:blip r:embed="rId4"/></p:blipFill><p:spPr/></p:pic>';
  const pictureOf = (element: SlideElement | undefined) =>
    element?.type === 'passthrough' && element.previewPicture?.mediaRef;
  expect(pictureOf(readFrame(object(picture), images, vml))).toBe('ppt/media/own.emf');
  expect(pictureOf(readFrame(object(''), images, vml))).toBe('ppt/media/old.wmf');
});

test("uses the fallback of alternate content that it can't read", () => {
  const block = (choice: string) =>
    `<mc:AlternateContent><mc:Choice Requires="x">${choice}</mc:Choice><mc:Fallback>${shapeXml({ name: 'old' })}</mc:Fallback></mc:AlternateContent>`;
  const chart = readFrame(
    block(frameXml('chart', `<c:chart ${CHART_URI} r:id="rId2"/>`, { name: 'new' })),
    { rId2: ['chart', '../charts/c.xml'] },
    { 'ppt/charts/c.xml': BARS },
  );
  expect([chart?.type, chart?.name]).toEqual(['chart', 'new']);
  expect(readFrame(block(frameXml('model3d', '<am3d:model/>')))?.name).toBe('old');
});
