/** Draws lines and arrows. */
import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { SELECT_TOOL } from '../canvas/canvas.ts';
import { lineEndsOf } from '../nodes/shape/shapeOf.ts';
import { type LineEnds, lineBetween } from '../nodes/shape/shapes.ts';
import { type BeginGesture, CLICK_DISTANCE, type PointerKeys } from './gesture.ts';
import { addNode, type CreateNode } from './placeGesture.ts';

/** A line that is off by less than this becomes exactly horizontal or vertical, in window pixels. */
const STRAIGHT_WITHIN = 4;
const SHIFT_STEP = Math.PI / 4;

/** If the tool adds lines, a drag draws one from the pressed point to the pointer. Everything else is left to `place`. */
export const drawLineOr =
  (create: CreateNode, place: BeginGesture): BeginGesture =>
  (start) => {
    const { canvas, point: from } = start;
    const placing = place(start);
    const { node } = create(from);
    if (!placing || !lineEndsOf(node, { ...from, width: 0, height: 0 })) return placing;
    let line: BoardNode | null = null;
    return {
      move(point, keys) {
        const { zoom } = canvas.viewport.get();
        const isDrag = Math.hypot(point.x - from.x, point.y - from.y) * zoom > CLICK_DISTANCE;
        line = isDrag ? withEnds(node, { from, to: straightened(from, point, keys, zoom) }) : null;
        canvas.setDraft(line && { line });
      },
      end(keys) {
        if (!line) return placing.end(keys);
        canvas.setDraft(null);
        addNode(canvas, line);
        canvas.setTool(SELECT_TOOL);
      },
      cancel: placing.cancel,
    };
  };

function withEnds(node: BoardNode, ends: LineEnds): BoardNode {
  const { rect, direction: lineDirection } = lineBetween(ends);
  const { x, y, width, height } = rect;
  return {
    ...node,
    position: { x, y },
    style: { ...node.style, width, height },
    data: { ...node.data, lineDirection },
  };
}

/** Returns the point for the end of a line that starts at `fixed`. Shift allows only steps of 45 degrees. */
function straightened(fixed: Point, { x, y }: Point, { shiftKey }: PointerKeys, zoom: number): Point {
  const travel = { x: x - fixed.x, y: y - fixed.y };
  if (shiftKey) {
    const angle = Math.round(Math.atan2(travel.y, travel.x) / SHIFT_STEP) * SHIFT_STEP;
    const along = { x: Math.cos(angle), y: Math.sin(angle) };
    const length = travel.x * along.x + travel.y * along.y;
    return { x: fixed.x + length * along.x, y: fixed.y + length * along.y };
  }
  const isFlat = (offset: number) => Math.abs(offset) * zoom < STRAIGHT_WITHIN;
  return { x: isFlat(travel.x) ? fixed.x : x, y: isFlat(travel.y) ? fixed.y : y };
}
