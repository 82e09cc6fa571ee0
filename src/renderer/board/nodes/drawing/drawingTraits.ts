import { containsPoint } from '../../../../shared/board/geometry/rects.ts';
import { isLocked } from '../../canvas/selection.ts';
import { strokeAt } from '../../strokes/flowStrokes.ts';
import type { NodeTraits } from '../nodeTraits.ts';
import { strokesOfDrawing } from './drawings.ts';

export const drawingTraits: NodeTraits = {
  resizing: () => ({ proportional: 'corners' }),
  /** A locked drawing is hit only near its lines, so that items inside an outline can still be clicked. */
  isHit(item, point, zoom) {
    if (!containsPoint(item, point)) return false;
    return !isLocked(item.node) || strokeAt(strokesOfDrawing(item.node, item), point, zoom) !== null;
  },
};
