import { containsPoint, expandRect } from '../../../../shared/board/geometry/rects.ts';
import { FRAME_PRESETS } from '../../../../shared/board/nodes/framePresets.ts';
import type { NodeTraits } from '../nodeTraits.ts';
import { frameOf } from './frameOf.ts';

/** A frame is hit only at its border and its name, because its inside belongs to the nodes on it. In window pixels. */
const FRAME_EDGE = 8;
const FRAME_NAME = 24;

export const frameTraits: NodeTraits = {
  resizing(node) {
    const hasFormat = FRAME_PRESETS.some(({ id, ratio }) => ratio && id === frameOf(node).presetId);
    return { proportional: hasFormat ? 'always' : 'never' };
  },
  isHit(item, point, zoom) {
    const edge = FRAME_EDGE / zoom;
    const name = { x: item.x, y: item.y - FRAME_NAME / zoom, width: item.width, height: FRAME_NAME / zoom };
    return (
      containsPoint(name, point) ||
      (containsPoint(expandRect(item, edge / 2), point) && !containsPoint(expandRect(item, -edge), point))
    );
  },
};
