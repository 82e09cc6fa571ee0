/**
 * Converts mounted nodes and edges to the format of the flow library. Unchanged ones keep their object, so that they
 * don't rerender.
 */
import type { Edge, Node } from '@xyflow/react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, BoardNode } from '../../../shared/board/model.ts';
import { frameUnder } from '../edges/boardEdges.ts';
import type { CanvasState } from './canvas.ts';
import type { Scene, SceneItem } from './scene.ts';

export type FlowNode = Node<BoardNode, 'board'>;

type Shown = Pick<CanvasState, 'scene' | 'mounted' | 'draft'>;

export function createFlowNodes() {
  let before = new Map<string, FlowNode>();

  return ({ scene, mounted, draft }: Shown): FlowNode[] => {
    const next = new Map<string, FlowNode>();
    let layer = layerOver(scene, null);
    for (const item of scene.items) {
      const isFrame = item.node.type === 'frameNode';
      if (isFrame) layer += LAYERS_PER_FRAME;
      if (!mounted.has(item.id)) continue;
      const place = draftedRect(item, draft);
      // A node that is dragged out of its frame would otherwise disappear below the next frame.
      const isLifted = draft?.moving?.ids.has(item.id) && !draft.moving.ids.has(item.node.parentId ?? '');
      const zIndex = isFrame ? layer - 1 : isLifted ? 0 : layer;
      const known = before.get(item.id);
      const isSame = known?.data === item.node && known.zIndex === zIndex && isAt(known, place);
      next.set(item.id, isSame ? known : flowNodeOf(item.node, place, zIndex));
    }
    before = next;
    return [...next.values()];
  };
}

/**
 * Each frame has one layer for itself and one for the nodes above it, where edges are lowest. The topmost layer is 0.
 */
const LAYERS_PER_FRAME = 2;

function layerOver({ frames }: Scene, frame: SceneItem | null): number {
  return LAYERS_PER_FRAME * ((frame ? frames.indexOf(frame) + 1 : 0) - frames.length);
}

/** Returns the bounds of a node, including an unfinished drag or resize. */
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

function flowNodeOf(node: BoardNode, { x, y, width, height }: Rect, zIndex: number): FlowNode {
  const { id } = node;
  // The size is given in advance. Otherwise the library would hide the node for one frame to measure it.
  return { id, type: 'board', data: node, position: { x, y }, width, height, measured: { width, height }, zIndex };
}

/** Returns the edges whose two nodes are both mounted. The far view paints the others. */
export function flowEdgesOf(
  edges: readonly BoardEdge[],
  { scene, mounted, selection }: Pick<CanvasState, 'scene' | 'mounted' | 'selection'>,
): Edge[] {
  return edges
    .filter(({ source, target }) => mounted.has(source) && mounted.has(target))
    .map((edge) => {
      const { id, source, target, style } = edge;
      return {
        id,
        source,
        target,
        type: 'board',
        // Screen readers would read the internal ids of both nodes.
        domAttributes: { 'aria-hidden': true },
        selected: selection.edges.has(id),
        zIndex: layerOver(scene, frameUnder(edge, scene)),
        ...(style && typeof style === 'object' && { style: style as Edge['style'] }),
      };
    });
}
