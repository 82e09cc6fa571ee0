import { describe, expect, test } from 'vitest';
import { deckParts, relationships, shapeXml, testPackage } from '../testDecks.ts';
import { createPartReader } from './partReader.ts';
import { readPresentation, resolveSlideChain } from './presentationPart.ts';
import { resolvePartTarget } from './relationships.ts';
import { splitShapeTree } from './shapeTree.ts';

test.each([
  ['../slideLayouts/slideLayout2.xml', 'ppt/slideLayouts/slideLayout2.xml'],
  ['/ppt/media/image1.png', 'ppt/media/image1.png'],
  ['../../../../x.xml', 'x.xml'],
  ['media%20one.png', 'ppt/slides/media one.png'],
  ['..\\media\\a.png', 'ppt/media/a.png'],
  ['https://example.com/a.xml', ''],
  ['broken%zz.xml', ''],
])('resolves %s to %s', (target, path) => {
  expect(resolvePartTarget('ppt/slides/slide1.xml', target)).toBe(path);
});

test('skips slides without a relationship, and replaces an invalid slide size', () => {
  const parts = deckParts({ slides: [{}, {}, {}] });
  const presentation = String(parts['ppt/presentation.xml'])
    .replace('r:id="rId2"', 'r:id="gone"')
    .replace('cx="9144000" cy="6858000"', 'cx="0" cy="7000000.5"');
  const reader = createPartReader(testPackage({ ...parts, 'ppt/presentation.xml': presentation }));
  expect(readPresentation(reader)).toEqual({
    size: { cx: 9_144_000, cy: 7_000_000 },
    slidePaths: ['ppt/slides/slide1.xml', 'ppt/slides/slide3.xml'],
  });
});

describe('uses another layout of the master if that of the slide is missing:', () => {
  const title = shapeXml({ placeholder: '<p:ph type="ctrTitle"/>' });
  test.each([
    ['the first', '', 'https://example.com/layout.xml', 1],
    ['the first', '', '%zz', 1],
    ['the one for titles', title, '%zz', 2],
  ])('%s', (_name, elements, target, layout) => {
    const parts = deckParts({ slides: [{ elements }] });
    const master = String(parts['ppt/slideMasters/slideMaster1.xml']).replace(
      '</p:sldLayoutIdLst>',
      '<p:sldLayoutId r:id="rId9"/></p:sldLayoutIdLst>',
    );
    const reader = createPartReader(
      testPackage({
        ...parts,
        'ppt/slideMasters/slideMaster1.xml': master,
        'ppt/slideMasters/_rels/slideMaster1.xml.rels': relationships({
          rId1: ['slideLayout', '../slideLayouts/slideLayout1.xml'],
          rId9: ['slideLayout', '../slideLayouts/slideLayout2.xml'],
        }),
        'ppt/slideLayouts/slideLayout2.xml': '<p:sldLayout type="title"/>',
        'ppt/slides/_rels/slide1.xml.rels': relationships({ rId1: ['slideLayout', target] }),
      }),
    );
    const chain = resolveSlideChain(reader, 'ppt/slides/slide1.xml');
    expect(chain.layoutPath).toBe(`ppt/slideLayouts/slideLayout${layout}.xml`);
  });
});

test('splits a slide into its elements without losing a character', () => {
  const xml = `<p:sld><p:cSld><p:spTree><p:nvGrpSpPr/><p:grpSpPr/>
    <p:sp a="</p:spTree>"><p:sp/></p:sp><!-- <p:pic/> --> <p:pic/>
    <p:grpSp><p:sp/></p:grpSp> </p:spTree></p:cSld></p:sld>`;
  const { elements, bodyPrefix, bodySuffix } = splitShapeTree(xml);
  const texts = elements.map(({ start, end }) => xml.slice(start, end));
  expect(texts).toEqual(['<p:sp a="</p:spTree>"><p:sp/></p:sp>', '<p:pic/>', '<p:grpSp><p:sp/></p:grpSp>']);
  expect(elements[0]?.gapAfter).toBe('<!-- <p:pic/> --> ');
  expect(bodyPrefix + elements.map(({ gapAfter = '' }, index) => texts[index] + gapAfter).join('') + bodySuffix).toBe(
    xml,
  );

  const empty = splitShapeTree('<p:sld><p:spTree> </p:spTree></p:sld>');
  expect(empty).toEqual({ elements: [], bodyPrefix: '<p:sld><p:spTree> ', bodySuffix: '</p:spTree></p:sld>' });
});

test('limits the work for parts that are used by many slides', () => {
  const reader = createPartReader(testPackage({ 'a.xml': `<a>${'<b/>'.repeat(100_000)}</a>` }));
  expect(() => {
    for (let use = 0; use < 100; use++) reader.xml('a.xml');
  }).toThrow('pptx: the presentation is too large');
});
