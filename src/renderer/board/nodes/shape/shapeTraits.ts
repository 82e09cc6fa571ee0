import { containsPoint, distanceToLine } from '../../../../shared/board/geometry/rects.ts';
import type { NodeTraits } from '../nodeTraits.ts';
import { shapeOf } from './shapeOf.ts';
import { heightAroundText, isOpenShape, lineEnds } from './shapes.ts';

/** In window pixels. */
const LINE_REACH = 6;

export const shapeTraits: NodeTraits = {
  growsWith: 'text',
  heightAroundText: (node, textHeight) => heightAroundText(shapeOf(node).shape, textHeight),
  /** A line is hit only near the line itself, so that items elsewhere in its bounds can still be clicked. */
  isHit(item, point, zoom) {
    const { shape, lineDirection, strokeWidth } = shapeOf(item.node);
    if (!isOpenShape(shape)) return containsPoint(item, point);
    const { from, to } = lineEnds(item, lineDirection);
    const reach = LINE_REACH / zoom + strokeWidth / 2;
    return distanceToLine({ x: point.x - item.x, y: point.y - item.y }, from, to) <= reach;
  },
};
