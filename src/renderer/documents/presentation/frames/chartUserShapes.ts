/** Shapes drawn over a chart. Their positions are fractions of the chart's frame. */
import { attributeOf, childOf, childrenOf, textOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { decimalNumber, wholeAttribute } from '../drawing/numbers.ts';
import type { ChartUserLine } from '../model/chart.ts';
import type { Box, ChartElement, ShapeElement } from '../model/elements.ts';
import type { SlideReadContext } from '../slides/readContext.ts';
import { readShape } from '../slides/shapes.ts';

const LINES = ['line', 'straightConnector1'];
const DEFAULT_WIDTH = 9525;
/** Maps element names of chart drawings to those of slides. */
const SLIDE_NAMES: Readonly<Record<string, string>> = {
  'cdr:nvSpPr': 'p:nvSpPr',
  'cdr:cNvPr': 'p:cNvPr',
  'cdr:cNvSpPr': 'p:cNvSpPr',
  'cdr:spPr': 'p:spPr',
  'cdr:style': 'p:style',
  'cdr:txBody': 'p:txBody',
  'cdr:txBox': 'p:txBody',
};

export function readChartUserLines(drawing: XmlElement, { theme }: SlideReadContext): ChartUserLine[] {
  return childrenOf(drawing, 'cdr:relSizeAnchor').flatMap((anchor) => {
    const shape = childOf(anchor, 'cdr:sp');
    const line = childOf(shape, 'cdr:spPr', 'a:ln');
    const color = readColor(childOf(line, 'a:solidFill'), theme);
    if (!isLine(shape) || !color) return [];
    const { x: x1, y: y1 } = readPoint(anchor, 'cdr:from');
    const { x: x2, y: y2 } = readPoint(anchor, 'cdr:to');
    return [{ x1, y1, x2, y2, color, widthEmu: Math.max(0, wholeAttribute(line, 'w') ?? 0) || DEFAULT_WIDTH }];
  });
}

export function readChartUserShapes(
  drawing: XmlElement,
  { transform, anchor: frameAnchor }: Pick<ChartElement, 'transform' | 'anchor'>,
  context: SlideReadContext,
): ShapeElement[] {
  const anchors = [...childrenOf(drawing, 'cdr:relSizeAnchor'), ...childrenOf(drawing, 'cdr:absSizeAnchor')];
  return anchors.flatMap((anchor) => {
    const box = placeInFrame(anchor, transform.offset);
    if (box.cx <= 0 || box.cy <= 0) return [];
    return childrenOf(anchor, 'cdr:sp')
      .filter((shape) => !isLine(shape))
      .map((shape) => {
        const element = readShape(asSlideShape(shape), frameAnchor, context);
        return { ...element, transform: { ...element.transform, offset: box } };
      });
  });
}

function isLine(shape: XmlElement | undefined): boolean {
  return LINES.includes(attributeOf(childOf(shape, 'cdr:spPr', 'a:prstGeom'), 'prst') ?? '');
}

function placeInFrame(anchor: XmlElement, frame: Box): Box {
  const from = readPoint(anchor, 'cdr:from');
  const to = readPoint(anchor, 'cdr:to');
  const size = childOf(anchor, 'cdr:ext');
  const isEmpty = frame.cx <= 0 || frame.cy <= 0;
  return {
    x: Math.round(frame.x + from.x * frame.cx),
    y: Math.round(frame.y + from.y * frame.cy),
    cx: isEmpty ? 0 : size ? (wholeAttribute(size, 'cx') ?? 0) : Math.round((to.x - from.x) * frame.cx),
    cy: isEmpty ? 0 : size ? (wholeAttribute(size, 'cy') ?? 0) : Math.round((to.y - from.y) * frame.cy),
  };
}

function readPoint(anchor: XmlElement, name: string): { x: number; y: number } {
  const point = childOf(anchor, name);
  const share = (side: string) => decimalNumber(textOf(childOf(point, side))) ?? 0;
  return { x: share('cdr:x'), y: share('cdr:y') };
}

function asSlideShape(shape: XmlElement): XmlElement {
  const children = shape.children.map((child) =>
    child.name in SLIDE_NAMES ? { ...asSlideShape(child), name: SLIDE_NAMES[child.name] ?? child.name } : child,
  );
  return { ...shape, children };
}
