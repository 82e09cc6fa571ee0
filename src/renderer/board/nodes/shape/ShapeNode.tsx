import type { CSSProperties } from 'react';
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Size } from '../../../../shared/board/model.ts';
import { SHAPE_DEFAULTS } from '../../../../shared/board/nodes/nodeFactories.ts';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { RichText } from '../../text/RichText.tsx';
import { colourOf } from '../colours.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import { paintWords } from '../paintWords.ts';
import styles from './ShapeNode.module.css';
import { dashesOf, isOpenShape, lineDirectionOf, normalizeShape, shapePath, wordsAreaOf } from './shapes.ts';

function ShapeNode({ node, size }: NodeViewProps) {
  const look = lookOf(node.data);
  return (
    <div className={styles.shape}>
      <svg width={size.width} height={size.height} aria-hidden="true">
        <path
          d={shapePath(look.shape, size, look.strokeWidth, look.direction)}
          fill={look.fill}
          fillOpacity={look.fillOpacity}
          stroke={look.stroke}
          strokeWidth={look.strokeWidth}
          strokeDasharray={look.dashes}
          strokeLinecap="round"
          strokeLinejoin="round"
        />
      </svg>
      {!isOpenShape(look.shape) && (
        <div className={styles.words} style={paddingOf(wordsAreaOf(look.shape, size), size)}>
          <RichText node={node} />
        </div>
      )}
    </div>
  );
}

function paddingOf({ x, y, width, height }: Rect, size: Size): CSSProperties {
  return { paddingBlock: `${y}px ${size.height - y - height}px`, paddingInline: `${x}px ${size.width - x - width}px` };
}

/** Smaller ones look all the same; in surface pixels. */
const SMALLEST_OUTLINE = 24;

function paint(brush: Brush, item: SceneItem): void {
  const { surface } = brush;
  const { shape, fill, fillOpacity, stroke, strokeWidth, direction } = lookOf(item.node.data);
  if (Math.max(item.width, item.height) * brush.scale < SMALLEST_OUTLINE && fill !== 'none') {
    surface.fillStyle = fill;
    surface.fillRect(item.x, item.y, item.width, item.height);
    return;
  }
  surface.save();
  surface.translate(item.x, item.y);
  const outline = new Path2D(shapePath(shape, item, strokeWidth, direction));
  if (fill !== 'none') {
    surface.globalAlpha *= fillOpacity;
    surface.fillStyle = fill;
    surface.fill(outline);
    surface.globalAlpha /= fillOpacity || 1;
  }
  if (strokeWidth * brush.scale > 0.2) {
    surface.strokeStyle = stroke;
    surface.lineWidth = strokeWidth;
    surface.stroke(outline);
  }
  surface.restore();
  if (!isOpenShape(shape)) paintWords(brush, item, { area: wordsAreaOf(shape, item), centred: true });
}

function lookOf(data: PlainRecord) {
  const shape = normalizeShape(data.shape);
  const strokeWidth = typeof data.strokeWidth === 'number' ? data.strokeWidth : SHAPE_DEFAULTS.strokeWidth;
  const bgColor = colourOf(data.bgColor);
  return {
    shape,
    strokeWidth,
    direction: lineDirectionOf(data),
    stroke: colourOf(data.strokeColor) || SHAPE_DEFAULTS.strokeColor,
    fill: isOpenShape(shape) || !bgColor || bgColor === 'transparent' ? 'none' : bgColor,
    fillOpacity: typeof data.bgOpacity === 'number' ? data.bgOpacity : 1,
    dashes: dashesOf(data.strokeStyle, strokeWidth),
  };
}

export const shapeView: NodeView = {
  View: ShapeNode,
  paint,
  isWritable: ({ data }) => !isOpenShape(normalizeShape(data.shape)),
};
