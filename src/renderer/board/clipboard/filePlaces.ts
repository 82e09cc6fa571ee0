import { nearestFreePlace } from '../../../shared/board/geometry/freePlace.ts';
import type { Point } from '../../../shared/board/model.ts';
import { BOARD_NODE_KINDS } from '../../../shared/board/nodes/nodeKinds.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { takenAreas } from '../gestures/freePlace.ts';

const GAP = 24;

/** Returns the places of new cards: side by side around the given point, where they cover nothing. Also scrolls there. */
export function findFilePlaces(
  canvas: BoardCanvasCore,
  files: readonly File[],
  { x, y }: Point,
): (file: File) => Point {
  const { size } = BOARD_NODE_KINDS.documentFileNode;
  const area = { width: files.length * (size.width + GAP) - GAP, height: size.height };
  const wanted = { x: x - area.width / 2, y: y - area.height / 2, ...area };
  const free = nearestFreePlace(wanted, takenAreas(canvas), GAP);
  canvas.showAdded(free);
  return (file) => ({ x: Math.round(free.x) + files.indexOf(file) * (size.width + GAP), y: Math.round(free.y) });
}
