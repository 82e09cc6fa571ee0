/**
 * Finds what is at a point of the board. It uses the board data, so it works for mounted nodes and for the far view.
 */
import { containsPoint, expandRect } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, FlowStroke, Point } from '../../../shared/board/model.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { frameUnder } from '../edges/boardEdges.ts';
import { shapeOf } from '../nodes/shape/shapeOf.ts';
import { isOpenShape, lineEnds } from '../nodes/shape/shapes.ts';
import { strokeBounds, strokePoints } from '../strokes/flowStrokes.ts';

/** A frame is hit only at its border and its name, because its inside belongs to the nodes on it. In window pixels. */
const FRAME_EDGE = 8;
const FRAME_NAME = 24;
const STROKE_REACH = 6;

export interface Hit {
  kind: keyof Selection;
  id: string;
  item?: SceneItem;
}

/** Returns the item under the pointer. Edges are found by their DOM element, everything else by its geometry. */
export function hitAt(canvas: BoardCanvasCore, point: Point, target: EventTarget | null): Hit | null {
  const { scene } = canvas.state.getState();
  const viewport = canvas.viewport.get();
  const item = nodeAt(scene, point, viewport);
  const edgeId = target instanceof Element && target.closest('.react-flow__edge')?.getAttribute('data-id');
  const edge = edgeId && canvas.content().edges.find(({ id }) => id === edgeId);
  if (edge && !(item && covers(item, edge, scene))) return { kind: 'edges', id: edge.id };
  const stroke = strokeAt(canvas.content().flowStrokes, point, viewport);
  if (stroke) return { kind: 'strokes', id: stroke.id };
  return item && { kind: 'nodes', id: item.id, item };
}

/**
 * Returns whether the node hides the edge. Nodes ignore pointer events, so the browser also reports edges behind them.
 */
function covers(item: SceneItem, edge: BoardEdge, scene: Scene): boolean {
  if (item.node.type === 'frameNode') return false;
  const frame = frameUnder(edge, scene);
  return !frame || scene.items.indexOf(item) > scene.items.indexOf(frame);
}

export function nodeAt(scene: Scene, point: Point, { zoom }: { zoom: number }): SceneItem | null {
  return scene.items.findLast((item) => isHit(item, point, zoom)) ?? null;
}

/** Returns the innermost frame that contains the point. */
export function frameAt(scene: Scene, point: Point): SceneItem | null {
  return scene.frames.findLast((frame) => containsPoint(frame, point)) ?? null;
}

function strokeAt(strokes: readonly FlowStroke[], point: Point, { zoom }: { zoom: number }): FlowStroke | null {
  const reach = STROKE_REACH / zoom;
  const isNear = (stroke: FlowStroke) => {
    const width = Number(stroke.size) || 0;
    if (!containsPoint(expandRect(strokeBounds(stroke), reach + width), point)) return false;
    const points = strokePoints(stroke);
    return points.some((end, index) => distanceTo(point, points[index - 1] ?? end, end) <= reach + width / 2);
  };
  return strokes.findLast(isNear) ?? null;
}

function isHit(item: SceneItem, point: Point, zoom: number): boolean {
  const { type } = item.node;
  if (type === 'shapeNode' && isOpenShape(shapeOf(item.node).shape)) return isOnLine(item, point, zoom);
  if (type !== 'frameNode') return containsPoint(item, point);
  const edge = FRAME_EDGE / zoom;
  const name = { x: item.x, y: item.y - FRAME_NAME / zoom, width: item.width, height: FRAME_NAME / zoom };
  return (
    containsPoint(name, point) ||
    (containsPoint(expandRect(item, edge / 2), point) && !containsPoint(expandRect(item, -edge), point))
  );
}

/** A line is hit only near the line itself, so that items elsewhere in its bounding box can still be clicked. */
function isOnLine(item: SceneItem, point: Point, zoom: number): boolean {
  const { lineDirection, strokeWidth } = shapeOf(item.node);
  const { from, to } = lineEnds(item, lineDirection);
  const reach = STROKE_REACH / zoom + strokeWidth / 2;
  return distanceTo({ x: point.x - item.x, y: point.y - item.y }, from, to) <= reach;
}

function distanceTo(point: Point, start: Point, end: Point): number {
  const [dx, dy] = [end.x - start.x, end.y - start.y];
  const length = dx * dx + dy * dy;
  const along = length ? Math.max(0, Math.min(1, ((point.x - start.x) * dx + (point.y - start.y) * dy) / length)) : 0;
  return Math.hypot(point.x - start.x - along * dx, point.y - start.y - along * dy);
}
