/**
 * Marks are pen strokes on a node, such as a circle around a detail of a photo. A stroke doesn't store its node. If both are
 * selected, they are locked, aligned, resized and rotated together. Otherwise, the mark would circle the wrong detail.
 */
import { containsPoint, overlaps, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { FlowStroke, Point, Size } from '../../../shared/board/model.ts';
import type { BoardCanvasCore, Selection } from '../canvas/canvas.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { isLocked } from '../canvas/selection.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { changedStroke, strokeBounds } from './flowStrokes.ts';

/** Each mark with its node. */
export type Marks = ReadonlyMap<FlowStroke, SceneItem>;

export function marksOfSelection(
  { items }: Scene,
  { nodes, strokes }: Selection,
  flowStrokes: readonly FlowStroke[],
): Marks {
  if (strokes.size === 0) return new Map();
  return marksOn(
    items.filter(({ id }) => nodes.has(id)),
    flowStrokes.filter(({ id }) => strokes.has(id)),
  );
}

/** Returns the strokes on these nodes, which must be in stacking order. */
export function marksOn(items: readonly SceneItem[], strokes: readonly FlowStroke[]): Marks {
  const marks = strokes.flatMap((stroke) => {
    const bounds = strokeBounds(stroke);
    const center = centerOf(bounds);
    // An arrow often starts beside the photo to which it points.
    const item = items.findLast((one) => containsPoint(one, center)) ?? items.findLast((one) => overlaps(one, bounds));
    return item ? [[stroke, item] as const] : [];
  });
  return new Map(marks);
}

/** Returns the marks that were locked with one of these nodes. They store its id in `lockedWith`. */
export function marksLockedWith(nodeIds: { has(id: string): boolean }, strokes: readonly FlowStroke[]): FlowStroke[] {
  return strokes.filter(({ lockedWith }) => typeof lockedWith === 'string' && nodeIds.has(lockedWith));
}

/** Returns the node with which the mark is locked, unless that was unlocked or deleted. */
export function lockedItemOf({ byId }: Scene, { lockedWith }: FlowStroke): SceneItem | null {
  const item = typeof lockedWith === 'string' ? byId.get(lockedWith) : undefined;
  return item && isLocked(item.node) ? item : null;
}

/** Returns all strokes, except those that are locked with their node. */
export function selectableStrokes(canvas: BoardCanvasCore): readonly FlowStroke[] {
  return freeStrokes(canvas.state.getState().scene, canvas.content().flowStrokes);
}

export function freeStrokes(scene: Scene, strokes: readonly FlowStroke[]): readonly FlowStroke[] {
  return strokes.filter((stroke) => !lockedItemOf(scene, stroke));
}

/** Moves and scales a mark with its node. The content of a resized frame keeps its place, and so do the marks on it. */
export function markFollowing(mark: FlowStroke, from: SceneItem, to: Rect) {
  const [scaleX, scaleY] = [to.width / from.width, to.height / from.height];
  const isResizedFrame = from.node.type === 'frameNode' && (scaleX !== 1 || scaleY !== 1);
  return changedStroke(mark, (point) =>
    isResizedFrame ? point : { x: to.x + (point.x - from.x) * scaleX, y: to.y + (point.y - from.y) * scaleY },
  );
}

/**
 * Scales the selected marks with nodes that get another size because of their content. The user may have made a table lower
 * than its texts allow, together with its marks.
 */
export function scaleMarks(canvas: BoardCanvasCore, sizes: ReadonlyMap<string, Size>): BoardEdit {
  const { selection } = canvas.state.getState();
  const marks = [...marksOfSelection(canvas.storedScene(), selection, canvas.content().flowStrokes)];
  const patches = marks.flatMap(([mark, item]) => {
    const size = sizes.get(item.id);
    return size ? markFollowing(mark, item, { ...item, ...size }) : [];
  });
  return { type: 'strokes.patch', patches };
}

/** Rotates a mark by 90 degrees with its node. */
export function turnedMark(mark: FlowStroke, item: SceneItem) {
  const center = centerOf(item);
  return changedStroke(mark, ({ x, y }) => ({ x: center.x - (y - center.y), y: center.y + (x - center.x) }));
}

function centerOf({ x, y, width, height }: Rect): Point {
  return { x: x + width / 2, y: y + height / 2 };
}
