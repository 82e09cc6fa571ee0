import type { DiagramShape } from '../diagramShapes.ts';
import { layoutHierarchy, readHierarchyLayoutParams } from '../hierarchyLayout.ts';
import { fitSmartArtTextSize } from '../textSizes.ts';
import { type Diagram, firstColor, ownLines } from './diagram.ts';

/** Boxes on thin lines, with one text size for all. */
export function orgChart(diagram: Diagram): DiagramShape[] {
  const { nodes, w, h, fillOf, definition } = diagram;
  const params = readHierarchyLayoutParams(definition);
  const layout = layoutHierarchy(nodes, params, w, h);
  if (!layout) return [];
  const thickness = Math.max(0.0012 * w, 9525);
  const sizes = layout.boxes
    .filter(({ node }) => node.texts.length > 0)
    .map(({ node, cx, cy }) => fitSmartArtTextSize(cy, cx, node.texts, params.fontMax));
  const size = Math.min(params.fontMax, ...sizes);
  return [
    ...layout.lines.map(({ x, y, cx, cy }) => ({
      x: x - thickness / 2,
      y: y - thickness / 2,
      cx: cx + thickness,
      cy: cy + thickness,
      fill: { color: firstColor(diagram) },
    })),
    ...layout.boxes.map(({ node, ...box }) => ({ ...box, fill: fillOf(node, 0), lines: ownLines(node, size) })),
  ];
}
