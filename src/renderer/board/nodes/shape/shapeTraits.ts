import { containsPoint, distanceToLine } from '../../../../shared/board/geometry/rects.ts';
import type { NodeTraits } from '../nodeTraits.ts';
import { lineEndsOf, shapeOf } from './shapeOf.ts';
import { heightAroundText } from './shapes.ts';

/** In window pixels. */
const LINE_REACH = 6;

export const shapeTraits: NodeTraits = {
  growsWith: 'text',
  heightAroundText: (node, textHeight) => heightAroundText(shapeOf(node).shape, textHeight),
  /** A line is hit only near the line itself, so that items elsewhere in its bounds can still be clicked. */
  isHit(item, point, zoom) {
    const ends = lineEndsOf(item.node, item);
    if (!ends) return containsPoint(item, point);
    const reach = LINE_REACH / zoom + shapeOf(item.node).strokeWidth / 2;
    return distanceToLine(point, ends.from, ends.to) <= reach;
  },
};
