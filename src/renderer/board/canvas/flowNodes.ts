/** The nodes that are drawn whole, as the flow library wants them. What has not changed stays the same object. */
import type { Edge, Node } from '@xyflow/react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, BoardNode } from '../../../shared/board/model.ts';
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

function flowNodeOf({ id, node }: SceneItem, { x, y, width, height }: Rect): FlowNode {
  // Measured beforehand, so that a node is seen in the very frame in which it is built.
  return { id, type: 'board', data: node, position: { x, y }, width, height, measured: { width, height } };
}

/** Edges whose two nodes are drawn whole; the far view draws the others. */
export function flowEdgesOf(
  edges: readonly BoardEdge[],
  mounted: ReadonlySet<string>,
  selected: ReadonlySet<string>,
): Edge[] {
  return edges
    .filter(({ source, target }) => mounted.has(source) && mounted.has(target))
    .map(({ id, source, target, style }) => ({
      id,
      source,
      target,
      type: 'board',
      selected: selected.has(id),
      ...(style && typeof style === 'object' && { style: style as Edge['style'] }),
    }));
}
