/** Where on a board a result is placed. */
import { overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, Point, Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { firstFree, freeBeside, freeInView, GAP, ROW, showTogether } from '../../board/canvas/freePlaces.ts';
import { createScene, type Scene, type SceneItem } from '../../board/canvas/scene.ts';
import { frameFor } from '../../board/gestures/frameMembers.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import type { NodeDestination } from '../run/destinations.ts';

const LONG_SIDE = 360;

/** As large as its source, so that the two can be compared at a glance. */
export function placeBeside(canvas: BoardCanvasCore, source: SceneItem): NodeDestination {
  const { scene } = canvas.state.getState();
  const free = freeBeside(scene, source);
  showTogether(canvas, source, free);
  return placeOn(canvas.board, scene, free);
}

/** Where the last row of new pictures on a board began, and where its newest is. */
const series = new WeakMap<OpenBoard, { start: Point; newest: Rect }>();

/** In the middle of the view. What is made one after the other is placed in rows, as long as the last one is in view. */
export function placeInView(canvas: BoardCanvasCore, aspectRatio: string): NodeDestination {
  const { scene } = canvas.state.getState();
  const size = sizeOfAspect(aspectRatio);
  const last = series.get(canvas.board);
  const start = last && overlaps(last.newest, canvas.viewport.visible()) ? last.start : null;
  const newest = start ? freeInRows(scene, start, size) : freeInView(canvas, size);
  series.set(canvas.board, { start: start ?? newest, newest });
  canvas.viewport.reveal(newest);
  return placeOn(canvas.board, scene, newest);
}

/** For pages that don't show the board: beside the source, or else in a new row below everything. */
export function placeUnseen(board: OpenBoard, sourceNodeId: string | null, size: Size): NodeDestination {
  const scene = createScene(board.store.getState().content.nodes);
  const source = scene.byId.get(sourceNodeId ?? '');
  if (source) return placeOn(board, scene, freeBeside(scene, source));
  const bottom = Math.max(0, ...scene.items.map(({ y, height }) => y + height + GAP));
  const left = Math.min(...scene.items.map(({ x }) => x));
  const start = { x: Number.isFinite(left) ? left : 0, y: series.get(board)?.start.y ?? bottom };
  const newest = freeInRows(scene, start, size);
  series.set(board, { start, newest });
  return placeOn(board, scene, newest);
}

function freeInRows(scene: Scene, start: Point, { width, height }: Size): Rect {
  return firstFree(scene, (attempt) => ({
    x: start.x + (attempt % ROW) * (LONG_SIDE + GAP),
    y: start.y + Math.floor(attempt / ROW) * (LONG_SIDE + GAP),
    width,
    height,
  }));
}

/** "3:2" at the length of a new picture; a square for what nobody can read. */
export function sizeOfAspect(aspectRatio: string): Size {
  const [width = 1, height = 1] = aspectRatio.split(':').map((side) => Number(side) || 1);
  const scale = LONG_SIDE / Math.max(width, height);
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** In the frame that lies there. */
function placeOn(board: OpenBoard, scene: Scene, rect: Rect): NodeDestination {
  const frame = frameFor(scene, { type: 'mediaNode' } as BoardNode, rect);
  if (!frame) return { kind: 'node', board, rect };
  return { kind: 'node', board, rect: { ...rect, x: rect.x - frame.x, y: rect.y - frame.y }, parentId: frame.id };
}
