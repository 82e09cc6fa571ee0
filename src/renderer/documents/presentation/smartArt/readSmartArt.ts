/**
 * Creates the preview shapes of a diagram: those drawn by the saving program, or else our own layout. Positions are
 * relative to the top left corner of the diagram.
 */
import {
  attributeOf,
  childOf,
  childrenOf,
  parseXml,
  wrapInParent,
  type XmlElement,
  xmlOf,
} from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { ShapeElement } from '../model/elements.ts';
import { noAnchor } from '../slides/anchors.ts';
import type { DiagramParts, SlideReadContext } from '../slides/readContext.ts';
import { readShape } from '../slides/shapes.ts';
import { splitParagraphsAtMarks } from '../text/runChanges.ts';
import { defaultDiagramColors, diagramNodeFill, readSmartArtFillColors } from './diagramColors.ts';
import { readDiagramNodes } from './diagramNodes.ts';
import { buildSmartArtShape } from './diagramShapes.ts';
import type { Diagram } from './layouts/diagram.ts';
import { chooseDiagramLayout } from './layouts/families.ts';

export function readSmartArtPreview(
  parts: DiagramParts,
  size: { cx: number; cy: number },
  context: SlideReadContext,
): ShapeElement[] | undefined {
  const drawn = parts.drawing ? readSmartArtDrawing(parts.drawing, parts, context) : [];
  if (drawn.length > 1 || drawn.some(hasText)) return drawn;
  const shapes = parts.data ? layoutSmartArtFromData(parts.data, parts, size, context) : [];
  return shapes.length > 0 ? shapes : undefined;
}

function hasText({ text }: ShapeElement): boolean {
  return text?.paragraphs.some(({ runs }) => runs.some((run) => run.text.trim())) ?? false;
}

/** Takes the text of the drawing part. */
export function readSmartArtDrawing(
  drawing: string,
  { data, colors, drawingMediaRels }: DiagramParts,
  context: SlideReadContext,
): ShapeElement[] {
  const root = parseDrawing(drawing);
  const textColors = readSmartArtTextColors(data, colors, context);
  const ownContext = { ...context, mediaRels: drawingMediaRels ?? context.mediaRels, defaultTextStyle: undefined };
  const shapes = childrenOf(childOf(root, 'p:spTree'), 'p:sp');
  return shapes.flatMap((shape) => {
    const color = textColors.get(attributeOf(shape, 'modelId') ?? '');
    const colored = color && childOf(shape, 'p:txBody') ? withFontColor(shape, color) : shape;
    return splitText(colored).map((part) => {
      const element = readShape(part, noAnchor(), ownContext);
      if (element.text) splitParagraphsAtMarks(element.text);
      return element;
    });
  });
}

/** Diagram drawings use the same elements as slides, but with another prefix. A line feed starts a new paragraph. */
function parseDrawing(drawing: string): XmlElement | undefined {
  const renamed = drawing
    .replaceAll('<dsp:', '<p:')
    .replaceAll('</dsp:', '</p:')
    .replace(/<a:t>[^<]*<\/a:t>/g, (text) => text.replace(/\r?\n/g, '\u2029'));
  try {
    return parseXml(renamed);
  } catch {
    // If the drawing is damaged, the diagram is laid out from its data.
    return undefined;
  }
}

/** Overrides the text color of the shape's style. */
function withFontColor(shape: XmlElement, color: string): XmlElement {
  const font = `<a:fontRef idx="minor"><a:srgbClr val="${color.slice(1, 7)}"/></a:fontRef>`;
  const kept = childOf(shape, 'p:style')?.children.filter(({ name }) => name !== 'a:fontRef') ?? [];
  const style = parseXml(`<p:style>${kept.map(xmlOf).join('')}${font}</p:style>`);
  return { ...shape, children: [...shape.children.filter(({ name }) => name !== 'p:style'), style] };
}

/** Text with its own position becomes a separate, invisible shape. */
function splitText(shape: XmlElement): XmlElement[] {
  const place = childOf(shape, 'p:txXfrm');
  const body = childOf(shape, 'p:txBody');
  if (!place || !body) return [shape];
  const turn = (wholeAttribute(childOf(shape, 'p:spPr', 'a:xfrm'), 'rot') ?? 0) + (wholeAttribute(place, 'rot') ?? 0);
  const xfrm = `<a:xfrm rot="${turn}">${place.children.map(xmlOf).join('')}</a:xfrm>`;
  const look = '<a:prstGeom prst="rect"/><a:noFill/><a:ln><a:noFill/></a:ln>';
  const font = childOf(shape, 'p:style', 'a:fontRef');
  const names = childOf(shape, 'p:nvSpPr');
  const text = parseXml(
    `<p:sp>${names ? xmlOf(names) : ''}<p:spPr>${xfrm}${look}</p:spPr>${font ? `<p:style>${xmlOf(font)}</p:style>` : ''}</p:sp>`,
  );
  const bare = { ...shape, children: shape.children.filter((child) => child !== body) };
  return [bare, { ...text, children: [...text.children, body] }];
}

/** Maps presentation points to the text color of their style. */
export function readSmartArtTextColors(
  data: XmlElement | undefined,
  colors: XmlElement | undefined,
  { theme }: SlideReadContext,
): ReadonlyMap<string, string> {
  const byLabel = new Map(
    childrenOf(colors, 'dgm:styleLbl').flatMap((label) => {
      const first = childOf(label, 'dgm:txFillClrLst')?.children[0];
      // Ignores the transforms of the color, which are meant for fills.
      const color = first && readColor(wrapInParent({ ...first, children: [] }), theme);
      return color ? [[attributeOf(label, 'name') ?? '', color] as const] : [];
    }),
  );
  return new Map(
    childrenOf(childOf(data, 'dgm:ptLst'), 'dgm:pt').flatMap((point) => {
      const color = byLabel.get(attributeOf(childOf(point, 'dgm:prSet'), 'presStyleLbl') ?? '');
      return color && attributeOf(point, 'type') === 'pres' ? [[attributeOf(point, 'modelId') ?? '', color]] : [];
    }),
  );
}

export function layoutSmartArtFromData(
  data: XmlElement,
  { layout, colors }: DiagramParts,
  size: { cx: number; cy: number },
  context: SlideReadContext,
): ShapeElement[] {
  const nodes = readDiagramNodes(data);
  if (nodes.length === 0) return [];
  const fills = readSmartArtFillColors(colors, context);
  const defaults = defaultDiagramColors(fills, context);
  const diagram: Diagram = {
    nodes,
    w: size.cx,
    h: size.cy,
    layoutId: (attributeOf(layout, 'uniqueId') ?? '').replace(/^.*\//, ''),
    definition: layout,
    fillOf: (node, index) => diagramNodeFill(node, index, { colors: fills, defaults }),
    colorsOf: (label) => (label ? (fills.get(label) ?? []) : defaults),
  };
  const shapes = chooseDiagramLayout(diagram)(diagram);
  return shapes.map((shape) => readShape(buildSmartArtShape(shape), noAnchor(), context));
}
