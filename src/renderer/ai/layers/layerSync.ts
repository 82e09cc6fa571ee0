/**
 * Copies all changes of layers on a board to the layer store, including undo and redo. The board is saved without the
 * store, but other computers get their layers from it.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { LayerEdit } from '../../../shared/channels/layerStack.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isValidLayerStackSnapshot, type LayerStackSnapshot } from '../../../shared/layers/layerStack.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { requestLayerStack } from '../../project/layers/layerStacks.ts';

const NOT_STORED_YET: readonly (string | null)[] = ['layer_stack_not_found', 'layer_stack_layer_not_found'];

/** Each request contains the whole order. After a quick undo, an older one must not arrive last. */
const requests = createKeyedQueue();

/** Starts watching the board. Returns the function that stops it. */
export function followLayerEdits(board: OpenBoard): () => void {
  let known = stacksOf(board);
  return board.store.subscribe(({ content }, before) => {
    if (content.nodes === before.content.nodes) return;
    const next = stacksOf(board);
    const changed = [...known.keys(), ...next.keys()].filter((id) => known.get(id) !== next.get(id));
    for (const nodeId of board.isOwnChange() ? new Set(changed) : []) {
      // Adding or deleting a whole picture doesn't change its layers.
      const isSamePicture = [content, before.content].every(({ nodes }) => nodes.some(({ id }) => id === nodeId));
      const [old, stack] = [known.get(nodeId), next.get(nodeId)];
      if (isSamePicture) void requests.run(board.boardId, () => sendChanges(board.boardId, old, stack));
    }
    known = next;
  });
}

/** Returns the stored record of each picture with layers. The record stays the same object until it changes. */
function stacksOf(board: OpenBoard): ReadonlyMap<string, unknown> {
  const { nodes } = board.store.getState().content;
  return new Map(nodes.flatMap(({ id, data }) => (data.layerStack ? [[id, data.layerStack] as const] : [])));
}

async function sendChanges(boardId: ProjectId, before: unknown, after: unknown): Promise<void> {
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
    // These pictures are not in the store yet: they come from another board, or their layers belong to other users.
    // They are added with their next layer.
    if (!NOT_STORED_YET.includes(codeOf(error))) console.warn('[layers] the store is behind:', messageOf(error));
  }
}

export function layerEdits(before: LayerStackSnapshot | null, after: LayerStackSnapshot | null): LayerEdit[] {
  const idsOf = (stack: LayerStackSnapshot | null) => new Set(stack?.layers.map(({ layerId }) => layerId));
  const [old, kept] = [idsOf(before), idsOf(after)];
  const removed = [...old].filter((id) => !kept.has(id)).map((layerId) => ({ layerId, isRemoved: true }));
  const edited = (after?.layers ?? []).map(({ layerId, name, opacity, adjust }) => ({
    layerId,
    name,
    opacity,
    ...(adjust && { adjust }),
    // Only layers that undo has restored. The others may have been removed from the store on purpose, by another
    // picture.
    ...(!old.has(layerId) && { isRemoved: false }),
  }));
  return [...edited, ...removed];
}
