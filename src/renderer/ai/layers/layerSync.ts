/**
 * Tells the layer store what this window has changed on a board, also by undo and redo. The board itself is saved without
 * the store; other computers get their layers from it.
 */
import type { LayerEdit } from '../../../shared/channels/layerStack.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { isValidLayerStackSnapshot, type LayerStackSnapshot } from '../../../shared/layers/layerStack.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { requestLayerStack } from '../../project/layers/layerStacks.ts';

const NOT_STORED_YET: readonly (string | null)[] = ['layer_stack_not_found', 'layer_stack_layer_not_found'];

/** Returns the function that stops it. */
export function followLayerEdits(board: OpenBoard): () => void {
  let known = stacksOf(board);
  return board.store.subscribe(({ content }, before) => {
    if (content.nodes === before.content.nodes) return;
    const next = stacksOf(board);
    const changed = [...known.keys(), ...next.keys()].filter((id) => known.get(id) !== next.get(id));
    for (const nodeId of board.isOwnChange() ? new Set(changed) : []) {
      // Pictures that were added or deleted as a whole leave the layers as they are.
      const isSamePicture = [content, before.content].every(({ nodes }) => nodes.some(({ id }) => id === nodeId));
      if (isSamePicture) void sendChanges(board.boardId, known.get(nodeId), next.get(nodeId));
    }
    known = next;
  });
}

/** The stored record of each layered picture, which stays the same object until it changes. */
function stacksOf(board: OpenBoard): ReadonlyMap<string, unknown> {
  const { nodes } = board.store.getState().content;
  return new Map(nodes.flatMap(({ id, data }) => (data.layerStack ? [[id, data.layerStack] as const] : [])));
}

async function sendChanges(boardId: string, before: unknown, after: unknown): Promise<void> {
  const [old, stack] = [before, after].map((value) => (isValidLayerStackSnapshot(value) ? value : null));
  const stackId = stack?.stackId ?? old?.stackId;
  if (!stackId) return;
  try {
    const order = stack?.layers.map(({ layerId }) => layerId) ?? [];
    const edits = { layers: layerEdits(old ?? null, stack ?? null), order };
    await requestLayerStack(boardId, { operation: 'editLayers', stackId, edits });
    if (!stack?.view.assetId) return;
    const { versionLayerId, visibleLayerIds, assetId: viewAssetId } = stack.view;
    const version = { versionLayerId, visibleLayerIds, viewAssetId };
    await requestLayerStack(boardId, { operation: 'updateVersion', stackId, ...version });
  } catch (error) {
    // Pictures from another board and layers of other people are added to the store with the next layer.
    if (!NOT_STORED_YET.includes(codeOf(error))) console.warn('[layers] the store is behind:', messageOf(error));
  }
}

export function layerEdits(before: LayerStackSnapshot | null, after: LayerStackSnapshot | null): LayerEdit[] {
  const idsOf = (stack: LayerStackSnapshot | null) => new Set(stack?.layers.map(({ layerId }) => layerId));
  const [old, kept] = [idsOf(before), idsOf(after)];
  const removed = [...old].filter((id) => !kept.has(id)).map((layerId) => ({ layerId, isRemoved: true }));
  const edited = (after?.layers ?? []).map(({ layerId, name, opacity, adjust }) => ({
    ...{ layerId, name, opacity },
    ...(adjust && { adjust }),
    // Only what undo has brought back: other pictures may have removed the rest from the store on purpose.
    ...(!old.has(layerId) && { isRemoved: false }),
  }));
  return [...edited, ...removed];
}
