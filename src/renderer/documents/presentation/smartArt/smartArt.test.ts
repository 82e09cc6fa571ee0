import { describe, expect, test } from 'vitest';
import { childOf, parseXml } from '../../../../shared/office/xmlElements.ts';
import type { ShapeElement } from '../model/elements.ts';
import { type DeckOptions, paragraphXml, readTestSlide, relationships } from '../testDecks.ts';
import { diagramXml, frameXml } from '../testRichDeck.ts';
import { readDiagramNodes } from './diagramNodes.ts';
import { layoutHierarchy, readHierarchyLayoutParams } from './hierarchyLayout.ts';
import { chooseDiagramLayout } from './layouts/families.ts';

const DIAGRAM = 'xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"';
const [WIDTH, HEIGHT] = [3_657_600, 1_828_800];
type Nodes = Parameters<typeof diagramXml>[0];

function preview(data: string, { layout = 'none', drawing = '' } = {}): ShapeElement[] {
  const frame = frameXml('diagram', `<dgm:relIds ${DIAGRAM} r:dm="rId2" r:lo="rId3"/>`);
  const parts: DeckOptions['parts'] = {
    'ppt/diagrams/data1.xml': data,
    'ppt/diagrams/layout1.xml': `<dgm:layoutDef uniqueId="urn:x/layout/${layout}"/>`,
    'ppt/diagrams/drawing1.xml': `<dsp:drawing><dsp:spTree>${drawing}</dsp:spTree></dsp:drawing>`,
    'ppt/diagrams/_rels/data1.xml.rels': relationships({ rId9: ['diagramDrawing', 'drawing1.xml'] }),
  };
  const rels = {
    rId2: ['diagramData', '../diagrams/data1.xml'],
    rId3: ['diagramLayout', '../diagrams/layout1.xml'],
  } as const;
  const [element] = readTestSlide({ slides: [{ elements: frame, rels }], parts }).elements;
  return (element?.type === 'passthrough' && element.previewShapes) || [];
}

const textsOf = (shapes: readonly ShapeElement[]) =>
  shapes.flatMap(({ text }) => text?.paragraphs.map(({ runs }) => runs.map((run) => run.text).join('')) ?? []);

const withDrawing = (data: string) =>
  data.replace('</dgm:dataModel>', '<dgm:extLst><a:ext><dsp:dataModelExt relId="rId9"/></a:ext></dgm:extLst>$&');

describe('a diagram with a saved drawing', () => {
  const data = withDrawing(diagramXml([['from the data']]));
  const shape = (text: string, place = '') =>
    `<dsp:sp><dsp:nvSpPr><dsp:cNvPr id="0" name=""/></dsp:nvSpPr><dsp:spPr><a:xfrm rot="5400000"><a:off x="1" y="2"/><a:ext cx="3" cy="4"/></a:xfrm><a:prstGeom prst="rect"/></dsp:spPr>${text && `<dsp:txBody><a:bodyPr/>${paragraphXml(text)}</dsp:txBody>`}${place}</dsp:sp>`;

  test('starts a new paragraph at a line feed', () => {
    expect(textsOf(preview(data, { drawing: shape('a\nb') }))).toEqual(['a', 'b']);
  });

  test('rotates separately positioned text with its shape', () => {
    const place = '<dsp:txXfrm rot="5400000"><a:off x="5" y="6"/><a:ext cx="7" cy="8"/></dsp:txXfrm>';
    const shapes = preview(data, { drawing: shape('a', place) });
    expect(shapes.map(({ transform, text }) => [transform.rot, transform.offset.x, text !== undefined])).toEqual([
      [5_400_000, 1, false],
      [10_800_000, 5, true],
    ]);
  });

  test.each([
    ['a drawing of one blank shape', shape(' ')],
    ['a damaged drawing', '<dsp:sp>'],
  ])('is laid out from its data for %s', (_name, drawing) => {
    expect(textsOf(preview(data, { drawing }))).toEqual(['from the data']);
  });
});

test('builds a tree from data with shared nodes and cycles', () => {
  const connection = (from: string, to: string, order: number) =>
    `<dgm:cxn srcId="${from}" destId="${to}" srcOrd="${order}"/>`;
  const shared = diagramXml([['a'], ['b', 0], ['c']]).replace(
    '</dgm:cxnLst>',
    `${connection('n2', 'n1', 0)}${connection('n1', 'n0', 1)}$&`,
  );
  const nodes = readDiagramNodes(parseXml(shared));
  expect(nodes.map(({ texts, children }) => [texts, children.map((child) => child.texts)])).toEqual([
    [['a'], [['b']]],
    [['c'], []],
  ]);
});

describe('lays out all texts inside the frame:', () => {
  const nodes: Nodes = [['Plan'], ['Sketch', 0], ['Measure', 0], ['Build'], ['Order', 3], ['Check']];
  test.each([
    ...['hProcess3', 'hProcess11', 'process4', 'cycle3', 'cycle4', 'cycle2', 'vList5', 'vList2', 'vProcess5', 'hList1'],
    ...['hList3', 'pList1', 'list1', 'bList2', 'lProcess1', 'equation1', 'pyramid1', 'PictureStrips', 'chevron1'],
    ...['chevron2', 'arrow5', 'orgChart1', 'hierarchy1', 'unknown'],
  ])('%s', (layout) => {
    const shapes = preview(diagramXml(nodes), { layout });
    const shown = textsOf(shapes).join();
    // One kind shows only the first node, as a heading over what belongs to it.
    const expected = layout === 'hList3' ? ['Plan', 'Sketch', 'Measure'] : ['Plan', 'Build', 'Check'];
    for (const text of expected) expect(shown).toContain(text);
    for (const { transform } of shapes) {
      const { x, y, cx, cy } = transform.offset;
      const [middleX, middleY] = [x + cx / 2, y + cy / 2];
      expect(middleX > -1 && middleX < WIDTH + 1 && middleY > -1 && middleY < HEIGHT + 1).toBe(true);
    }
  });
});

test("chooses a layout by the diagram's id, or else by its nodes", () => {
  const choose = (layoutId: string, data: Nodes) =>
    chooseDiagramLayout({ layoutId, nodes: readDiagramNodes(parseXml(diagramXml(data))) } as never).name;
  const flat: Nodes = [['a'], ['b']];
  const names = ['hProcess3', 'hProcess11', 'process4', 'vList5', 'vList2', 'cycle3'].map((id) => choose(id, flat));
  expect(names).toEqual(['ruleArrow', 'procCards', 'arrowBands', 'sideList', 'stacked', 'flatGrid']);
  expect(choose('cycle3', [['a'], ['b', 0]])).toBe('blocks');
});

describe('an organization chart', () => {
  const lay = (data: string) =>
    layoutHierarchy(readDiagramNodes(parseXml(data)), readHierarchyLayoutParams(undefined), 1000, 1000);
  const placesOf = (data: string) =>
    new Map(lay(data)?.boxes.map(({ node, x, y, cx, cy }) => [node.texts[0], { x, y, cx, cy }]));

  test('fits a single node into the frame', () => {
    expect(lay(diagramXml([['a']]))?.boxes).toMatchObject([{ x: 0, y: 250, cx: 1000, cy: 500 }]);
    expect(lay(diagramXml([]))).toBeUndefined();
  });

  test('places assistants between the rows, left of the trunk', () => {
    const data = diagramXml([['boss'], ['helper', 0], ['a', 0], ['b', 0], ['c', 0]]).replace(
      'modelId="n1"',
      'modelId="n1" type="asst"',
    );
    const places = placesOf(data);
    const [boss, helper, a, b] = ['boss', 'helper', 'a', 'b'].map((name) => places.get(name));
    if (!boss || !helper || !a || !b) throw new Error('A box is missing');
    expect(helper.y).toBeGreaterThan(boss.y + boss.cy);
    expect(a.y).toBeGreaterThan(helper.y + helper.cy);
    expect(a.y).toBe(b.y);
    expect(helper.x + helper.cx).toBeLessThan(boss.x + boss.cx / 2);
  });

  test('has no overlapping boxes', () => {
    const data: [string, number?][] = [['root']];
    for (let index = 1; index < 40; index++) data.push([`n${index}`, Math.floor((index - 1) / 3)]);
    const boxes = lay(diagramXml(data))?.boxes ?? [];
    expect(boxes).toHaveLength(40);
    for (const [index, a] of boxes.entries()) {
      for (const b of boxes.slice(index + 1)) {
        const isApart = a.x + a.cx <= b.x + 0.01 || b.x + b.cx <= a.x + 0.01 || a.y + a.cy <= b.y || b.y + b.cy <= a.y;
        expect(isApart, `${a.node.texts} and ${b.node.texts}`).toBe(true);
      }
    }
  });
});

test('shows nothing for a diagram without nodes', () => {
  expect(preview('<dgm:dataModel/>')).toEqual([]);
  expect(childOf(parseXml(diagramXml([])), 'dgm:ptLst')?.children).toHaveLength(1);
});
