/** The nodes that are drawn whole, as the flow library wants them. What has not changed stays the same object. */
import { type Node, Position } from '@xyflow/react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { CanvasState } from './canvas.ts';
import type { SceneItem } from './scene.ts';

export type FlowNode = Node<BoardNode, 'board'>;

type Shown = Pick<CanvasState, 'scene' | 'mounted' | 'draft'>;

export function createFlowNodes() {
  let before = new Map<string, FlowNode>();

  return ({ scene, mounted, draft }: Shown): FlowNode[] => {
    const next = new Map<string, FlowNode>();
    for (const item of scene.items) {
      if (!mounted.has(item.id)) continue;
      const place = draftedRect(item, draft);
      const known = before.get(item.id);
      next.set(item.id, known?.data === item.node && isAt(known, place) ? known : flowNodeOf(item, place));
    }
    before = next;
    return [...next.values()];
  };
}

/** Where the node is shown while it is under the hand. */
export function draftedRect(item: SceneItem, draft: CanvasState['draft']): Rect {
  const resized = draft?.rects?.get(item.id);
  if (resized) return resized;
  if (!draft?.moving?.ids.has(item.id)) return item;
  const { x, y } = draft.moving;
  return { x: item.x + x, y: item.y + y, width: item.width, height: item.height };
}

function isAt({ position, width, height }: FlowNode, place: Rect): boolean {
  return position.x === place.x && position.y === place.y && width === place.width && height === place.height;
}

/** Measured beforehand, with its handles: the library then never has to ask the page for sizes. */
function flowNodeOf({ id, node }: SceneItem, { x, y, width, height }: Rect): FlowNode {
  const handle = { width: 1, height: 1, x: width / 2, y: height / 2 };
  return {
    id,
    type: 'board',
    data: node,
    position: { x, y },
    width,
    height,
    measured: { width, height },
    handles: [
      { ...handle, type: 'source', position: Position.Right },
      { ...handle, type: 'target', position: Position.Left },
    ],
  };
}
