import { changeLayerOrder, type LayeredNode } from '../../../shared/board/geometry/layerOrder.ts';
import { overlaps } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode, RecordPatch } from '../../../shared/board/model.ts';
import { layerOf, sizeOf } from '../../board/canvas/scene.ts';
import type { CommonData } from '../../board/nodes/nodeData.ts';

/**
 * Returns patches that keep the result below the nodes that covered its placeholder. Added nodes are drawn on top of all
 * others, so the result would hide a note that the user has put on the placeholder while waiting.
 */
export function keepCovered(nodes: readonly BoardNode[], waiting: BoardNode, result: BoardNode): RecordPatch[] {
  const siblings = nodes.filter(({ parentId }) => (parentId ?? '') === (waiting.parentId ?? ''));
  const below = siblings.findIndex(({ id }) => id === waiting.id);
  const placed = layered(result);
  const covering = siblings
    .slice(below + 1)
    .map(layered)
    .filter(({ layer, rect }) => layer === placed.layer && overlaps(rect, placed.rect));
  let order = [...siblings.filter(({ id }) => id !== waiting.id).map(layered), placed];
  const changed = new Map<string, number>();
  for (const _ of covering) {
    const layers = changeLayerOrder(order, new Set([result.id]), 'backward');
    for (const [id, layer] of layers) changed.set(id, layer);
    order = order.map((node) => ({ ...node, layer: layers.get(node.id) ?? node.layer }));
  }
  return [...changed].map(([id, layerOrder]) => ({
    id,
    set: { data: { layerOrder } satisfies Partial<CommonData> },
  }));
}

function layered(node: BoardNode): LayeredNode {
  return { id: node.id, layer: layerOf(node), rect: { ...node.position, ...sizeOf(node) } };
}
