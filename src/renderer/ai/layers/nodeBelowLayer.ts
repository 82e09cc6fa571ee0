import type { BoardNode } from '../../../shared/board/model.ts';
import { layersOf } from '../../../shared/layers/layerStack.ts';
import { composeView, type LayerPlace } from './composeView.ts';
import { createLayerEngine } from './layerEngine.ts';
import { belowLayer } from './layerRules.ts';

/**
 * Returns the node as it looks without this layer and those above it. The board isn't changed. An edit that is changed
 * and run again must start from this picture, or its new result would be added to the old one.
 */
export async function nodeBelowLayer(place: LayerPlace, node: BoardNode, layerId: string | null): Promise<BoardNode> {
  const stack = layersOf(node);
  if (!stack?.layers.some((layer) => layer.layerId === layerId)) return node;
  const below = belowLayer(stack, layerId ?? '');
  // The engine is not released: no board shows this picture, and the AI has to read it. Its draft expires on the
  // server.
  const picture = await composeView(place, createLayerEngine(place.board.boardId), node.id, below);
  const { assetId, mimeType } = picture;
  const layerStack = { ...below, view: { ...below.view, assetId, mimeType } };
  return { ...node, data: { ...node.data, ...picture, layerStack } };
}
