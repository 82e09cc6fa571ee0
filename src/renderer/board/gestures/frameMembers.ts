/** Which frame a node belongs to. A node follows its middle; a frame lies in another one only as a whole. */
import { contains, holds, type Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, RecordPatch } from '../../../shared/board/model.ts';
import { reparentPatches } from '../../../shared/board/nodeTree.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { isLocked } from '../canvas/selection.ts';

/** The innermost frame for a node at this place. */
export function frameFor(scene: Scene, node: BoardNode, place: Rect, except: ReadonlySet<string> = new Set()) {
  return scene.frames.findLast((frame) => !except.has(frame.id) && liesIn(frame, node, place)) ?? null;
}

/**
 * For a frame that was drawn up or got another size: it takes in what lies in it now, and lets go what doesn't. `nodes`
 * are the board's with the frame as it is from now on.
 */
export function memberPatches(scene: Scene, nodes: readonly BoardNode[], frame: BoardNode, area: Rect): RecordPatch[] {
  const ids = (items: readonly SceneItem[]) => items.map(({ id }) => id);
  const free = scene.items.filter(({ id, node }) => id !== frame.id && !isLocked(node));
  const arriving = free.filter((item) => item.node.parentId === frame.parentId && liesIn(area, item.node, item));
  const leaving = free.filter((item) => item.node.parentId === frame.id && !liesIn(area, item.node, item));
  return [
    ...reparentPatches(nodes, ids(arriving), frame.id),
    ...reparentPatches(nodes, ids(leaving), frame.parentId ?? null),
  ];
}

function liesIn(area: Rect, { type }: BoardNode, place: Rect): boolean {
  if (type === 'frameNode') return contains(area, place);
  return holds(area, { x: place.x + place.width / 2, y: place.y + place.height / 2 });
}
