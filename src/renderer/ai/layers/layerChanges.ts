/**
 * Shows changes to layers at once, and saves them on the board shortly afterwards. The main process needs several
 * seconds for the final picture of a large photo.
 */

import { createStore } from 'zustand/vanilla';
import { createDebouncedRun, type DebouncedRun } from '../../../shared/async/debouncedRun.ts';
import { pause } from '../../../shared/async/pause.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { BoardEnvelope, BoardNode } from '../../../shared/board/model.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type LayerStackSnapshot, layerImageOf, layersOf } from '../../../shared/layers/layerStack.ts';
import { startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { startPictureEdit } from '../../board/nodes/picture/finalPicture.ts';
import { textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';
import { composeView, type LayerPlace, type ViewPicture } from './composeView.ts';
import { createLayerEngine } from './layerEngine.ts';
import { changeStack, type LayerChange } from './layerRules.ts';

interface OpenChanges {
  /** The changes that are not on the board yet. */
  changes: readonly LayerChange[];
  /** The preview that is shown until the final picture has been loaded. */
  preview: LayerStackSnapshot | null;
}

export const layerChanges = createStore<ReadonlyMap<string, OpenChanges>>(() => new Map());

const SAVE_DELAYS = { delayMs: 300, maxWaitMs: 2_000 };
const LOADED_SIZE = 1024;
/** The time that the node needs to draw the loaded picture. */
const DRAWING_MS = 500;

const saves = new Map<string, DebouncedRun>();
const saving = new Set<string>();

/** The key contains the board id, because copies of a board have nodes with the same ids. */
export const changesKey = (boardId: ProjectId, nodeId: string) => `${boardId} ${nodeId}`;

/** Returns the layers with all changes of the user, or null if the last layer was removed. */
export function withChanges(
  stack: LayerStackSnapshot | null,
  changes: readonly LayerChange[],
): LayerStackSnapshot | null {
  return changes.reduce((changed, change) => changed && changeStack(changed, change), stack);
}

export function changeLayer(place: LayerPlace, nodeId: string, change: LayerChange): void {
  const node = nodeOf(place, nodeId);
  const stack = node && layersOf(node);
  if (!stack) return;
  const key = changesKey(place.board.boardId, nodeId);
  const before = layerChanges.getState().get(key)?.changes ?? [];
  const last = before.at(-1);
  // All changes of one slider drag are combined.
  const isSame = last?.layerId === change.layerId && last.kind === change.kind && change.kind !== 'move';
  const changes = [...(isSame ? before.slice(0, -1) : before), change];
  note(key, { changes, preview: withChanges(stack, changes) ?? withoutLayers(stack) });
  // The board must not close before this has finished. Otherwise, it would be locked before the final picture is ready.
  if (before.length === 0) {
    startPictureEdit(place.board, nodeId, untilOnBoard(key));
    void place.assets.bringIn?.(() => untilOnBoard(key));
  }
  const save = saves.get(key) ?? createDebouncedRun(() => startSaving(place, nodeId), SAVE_DELAYS);
  saves.set(key, save);
  save.schedule();
  // Otherwise, undo would revert an earlier edit, such as the newest layer, and the change would be saved nevertheless.
  startAddition(place.board, {
    isPending: () => layerChanges.getState().get(key)?.changes.includes(change) === true,
    onCancel: () => cancelChange(place, nodeId, change),
  });
}

function cancelChange(place: LayerPlace, nodeId: string, change: LayerChange): void {
  const key = changesKey(place.board.boardId, nodeId);
  const node = nodeOf(place, nodeId);
  const stack = node && layersOf(node);
  const changes = (layerChanges.getState().get(key)?.changes ?? []).filter((other) => other !== change);
  if (stack) note(key, { changes, preview: withChanges(stack, changes) ?? withoutLayers(stack) });
}

/** Also resolves if the changes could not be saved. */
function untilOnBoard(key: string): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const release = layerChanges.subscribe((all) => {
    if (!all.get(key)?.changes.length) resolve();
  });
  return promise.finally(release);
}

function startSaving(place: LayerPlace, nodeId: string): void {
  // A reopened board, or another board of the project, has the same key but a different `place`.
  saves.delete(changesKey(place.board.boardId, nodeId));
  void saveChanges(place, nodeId);
}

async function saveChanges(place: LayerPlace, nodeId: string): Promise<void> {
  const key = changesKey(place.board.boardId, nodeId);
  // The running save continues until there are no more changes.
  if (saving.has(key)) return;
  saving.add(key);
  const changesOf = () => layerChanges.getState().get(key)?.changes ?? [];
  const shownNode = () => nodeOf(place, nodeId) ?? { data: {} };
  try {
    while (changesOf().length > 0) {
      const known = layersOf(shownNode());
      if (!known) break;
      const changes = changesOf();
      const stack = withChanges(known, changes);
      const engine = createLayerEngine(place.board.boardId);
      const picture = await composeView(place, engine, nodeId, stack ?? withoutLayers(known));
      // The user has made more changes, or another user has changed the picture, so this version is already outdated.
      if (changesOf() !== changes || !isSameValue(layersOf(shownNode()), known)) continue;
      const shown = showLayers(place, nodeId, stack, picture);
      if (!shown) break;
      note(key, { changes: [], preview: layerChanges.getState().get(key)?.preview ?? null });
      void shown.savedRemotely.then(engine.release, () => {});
      await place.assets.loadAsset(picture.assetId, LOADED_SIZE);
      await pause(DRAWING_MS);
    }
  } catch (error) {
    console.warn('[layers] a change could not be saved:', messageOf(error));
    notifyFailure(error);
  }
  saving.delete(key);
  note(key, null);
}

function notifyFailure(error: unknown): void {
  // Pictures of other users are never stored on this computer, so they can be missing.
  const isMissing = codeOf(error) === 'layer_asset_unavailable';
  const text = textOf(isMissing ? 'layers:unreachable' : 'layers:notSaved');
  addToast({ type: 'error', message: commonFailureTextOr(error, text) });
}

/** Updates the node in one undo step. Returns null if the board can't be changed any more. */
export function showLayers(
  place: LayerPlace,
  nodeId: string,
  stack: LayerStackSnapshot | null,
  picture: ViewPicture,
  undo?: BoardEnvelope['undo'],
) {
  const { assetId, mimeType } = picture;
  const layerStack = stack && { ...stack, view: { ...stack.view, assetId, mimeType } };
  const before = nodeOf(place, nodeId)?.data;
  // An edit that keeps the image must not add a fingerprint: another user may add one for a new image at the same time.
  const layerImage = stack && (before?.layerImage || before?.assetId !== assetId) && layerImageOf(stack, assetId);
  const data = { ...picture, ...(layerStack && { layerStack }), ...(layerImage && { layerImage }) };
  const remove = stack ? {} : { remove: ['data.layerStack', 'data.layerImage'] };
  const shown = place.board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: { data }, ...remove }] }], undo);
  return shown.ok ? shown.receipt : null;
}

export function nodeOf({ board }: Pick<LayerPlace, 'board'>, nodeId: string): BoardNode | null {
  return board.store.getState().content.nodes.find(({ id }) => id === nodeId) ?? null;
}

function withoutLayers(stack: LayerStackSnapshot): LayerStackSnapshot {
  return { ...stack, view: { ...stack.view, visibleLayerIds: [] } };
}

function note(key: string, open: OpenChanges | null): void {
  const all = new Map(layerChanges.getState());
  if (open) all.set(key, open);
  else all.delete(key);
  layerChanges.setState(all, true);
}
