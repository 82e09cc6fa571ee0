/**
 * Resolves which nodes an edit of the selection affects: frames include their content, and locked nodes are skipped.
 */
import type { CanvasNode } from '../../../shared/board/geometry/measures.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, FlowStroke } from '../../../shared/board/model.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import type { Selection } from './canvas.ts';
import type { Scene, SceneItem } from './scene.ts';

export function selectedItems(scene: Scene, { nodes }: Selection): SceneItem[] {
  return [...nodes].flatMap((id) => scene.byId.get(id) ?? []);
}

/** Returns the selected nodes, except those that already move with a selected frame. Locked frames don't move. */
export function movableItems(scene: Scene, selection: Selection): SceneItem[] {
  const free = selectedItems(scene, selection).filter(({ node }) => !isLocked(node));
  const ids = new Set(free.map(({ id }) => id));
  return free.filter(({ node }) => !isInsideAny(node, ids, scene));
}

/** Returns the ids of the nodes and of everything inside them, at any depth. */
export function withContent(scene: Scene, ids: Iterable<string>): Set<string> {
  const all = new Set(ids);
  // Content comes after its frame in the scene, so one pass is enough.
  for (const { id, node } of scene.items) if (node.parentId && all.has(node.parentId)) all.add(id);
  return all;
}

/**
 * Returns the ids of the selected nodes and their content that can be copied. Placeholders are skipped: a copy would never
 * be filled.
 */
export function copyableIds(scene: Scene, { nodes }: Selection): Set<string> {
  const waiting = scene.items.flatMap(({ id, node }) => (isPlaceholder(node) ? id : []));
  return withContent(scene, nodes).difference(new Set(waiting));
}

export function itemsWithContent(scene: Scene, items: readonly SceneItem[]): SceneItem[] {
  const ids = withContent(
    scene,
    items.map(({ id }) => id),
  );
  return scene.items.filter(({ id }) => ids.has(id));
}

/** Returns whether the node waits for the result of an AI job. */
export function isPlaceholder({ data }: BoardNode): boolean {
  return data.isGhost === true;
}

export function isLocked(node: BoardNode): boolean {
  return node.data.locked === true;
}

export function selectionBounds(scene: Scene, strokes: readonly FlowStroke[], selection: Selection): Rect | null {
  const drawn = selection.strokes.size ? strokes.filter(({ id }) => selection.strokes.has(id)) : [];
  return unionOf([...selectedItems(scene, selection), ...drawn.map(strokeBounds)]);
}

/** Converts a scene item to the input of the geometry functions, with absolute positions. */
export function canvasNodeOf({ id, node, x, y, width, height }: SceneItem): CanvasNode & Pick<BoardNode, 'data'> {
  const { type, position, parentId, data } = node;
  return { id, type, position, parentId, data, positionAbsolute: { x, y }, width, height };
}

export function isInsideAny(node: BoardNode, ids: ReadonlySet<string>, { byId }: Scene): boolean {
  for (let frame = node.parentId; frame; frame = byId.get(frame)?.node.parentId) if (ids.has(frame)) return true;
  return false;
}
