/*
 * Shows the combined strokes of a drawing node as SVG paths or paints them on a canvas. Both take
 * the same lines from drawingOf and stretch them from the original drawing size to the current
 * node size.
 */
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { drawingOf, paintLines } from './drawings.ts';

function DrawingNode({ node }: NodeViewProps) {
  const { width, height, lines } = drawingOf(node);
  return (
    <svg width="100%" height="100%" viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none" aria-hidden="true">
      {lines.map(({ id, path, color, size, opacity }) => (
        <path
          key={id}
          d={path}
          fill="none"
          stroke={color}
          strokeWidth={size}
          strokeOpacity={opacity}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      ))}
    </svg>
  );
}

/**
 * The item's size stays in its own object, because width and height name the original drawing
 * here. An original 400 wide on an item 200 wide is scaled by 0.5, line widths included.
 */
function paint({ surface }: Brush, { node, x, y, ...size }: SceneItem): void {
  const { width, height, lines } = drawingOf(node);
  surface.save();
  surface.translate(x, y);
  surface.scale(size.width / width, size.height / height);
  paintLines(surface, lines);
  surface.restore();
}

export const drawingView: NodeView = { View: DrawingNode, paint };
