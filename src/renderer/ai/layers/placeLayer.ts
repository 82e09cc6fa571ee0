/**
 * Adds a finished result to its picture as a layer: it detects the changed area, adds the layer to the store, and shows
 * the new picture. Every step can be repeated after a crash, because the id of the layer is derived from the job.
 */
import { pause } from '../../../shared/async/pause.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { UndoEntry } from '../../../shared/board/editing/history.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import {
  type Layer,
  type LayerStack,
  layersOf,
  MAX_LAYERS,
  type PendingLayer,
} from '../../../shared/layers/layerStack.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { openBoards, projects } from '../../project/index.ts';
import { createOrOpenDefaultLayerStack, loadLayerStack, requestLayerStack } from '../../project/layers/layerStacks.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { isDeletedCanvas } from '../../project/state/canvasLists.ts';
import { addToast } from '../../ui/index.ts';
import type { FinishedRun } from '../run/destinations.ts';
import { isEditable } from '../run/itemRuns.ts';
import { editAutomatically, isSessionOpen, waitUntilSaved } from '../run/openSessions.ts';
import { storePicture } from '../run/storePicture.ts';
import { composeView } from './composeView.ts';
import { nodeOf, showLayers } from './layerChanges.ts';
import { createLayerEngine, type LayerEngine } from './layerEngine.ts';
import { addLayers, missingLayers, replaceLayer } from './layerRules.ts';
import { isSamePicture, type LayerTarget, layerIdOf, readLayerTarget, rotateToStored } from './layerTarget.ts';

type Stack = Omit<LayerStack, 'version'>;

interface LayerRun {
  job: LayerResult['job'];
  target: LayerTarget;
  layerId: string;
  nodeId: string;
}

/** For these errors, a later attempt may succeed. All other errors of the layer engine are permanent. */
const TEMPORARY = ['layer_asset_unavailable', 'layer_asset_save_failed', 'asset_write_account_changed'];

/** Other runs may have reached the maximum number of layers since this one was started. */
const STACK_FULL = 'layer_stack_full';

const CONNECTING_MS = 10_000;

const CHECK_MS = 1_000;
/** The result of a job, or a picture that was created in this window. */
export interface LayerResult extends Pick<FinishedRun, 'target'> {
  job: Pick<FinishedRun['job'], 'id' | 'createdAt' | 'resultAssetId' | 'assetId'>;
}

export async function placeLayer({ job, target: saved }: LayerResult): Promise<'placed' | 'gone'> {
  const target = readLayerTarget(saved);
  const nodeId = target?.pendingLayer.parentNodeId;
  if (!target || !nodeId) return 'gone';
  const layerId = layerIdOf(job.id);
  for (;;) {
    const session = await openedBoard(target, nodeId);
    if (!session) {
      if (!projects.isDeleted(target.boardId)) void notify('layers:pictureGone');
      return 'gone';
    }
    const run = { job, target, nodeId, layerId };
    const hide = session.show();
    try {
      await connected(session);
      const outcome = await placeOn(session, run);
      if (outcome) return outcome;
    } catch (error) {
      const code = codeOf(error) ?? '';
      const isFull = code === STACK_FULL;
      const isTemporary = !code.startsWith('layer_') || code.startsWith('layer_stack_') || TEMPORARY.includes(code);
      if (isTemporary && !isFull) throw error;
      await notify(isFull ? 'layers:full' : 'layers:notPlaced');
      return 'gone';
    } finally {
      hide();
    }
  }
}

/**
 * A board in the background doesn't receive the layers that other users add. Without them, their layers would be
 * overwritten.
 */
async function connected({ people }: BoardSession): Promise<void> {
  if (!people) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const look = () => people.here.getState().status !== 'connecting' && resolve();
  const release = people.here.subscribe(look);
  look();
  await Promise.race([promise, pause(CONNECTING_MS)]).finally(release);
}

/** Returns null if the board was closed or has become read-only, or if the picture was deleted in the meantime. */
async function placeOn(session: BoardSession, run: LayerRun): Promise<'placed' | 'gone' | null> {
  const { nodeId, layerId } = run;
  const { boardId } = session;
  // Loads the latest content, so that two computers don't overwrite each other's changes.
  await session.followRow();
  const node = nodeOf(session, nodeId);
  if (!node) return null;
  const engine = createLayerEngine(boardId);
  let stack: Stack | null;
  let isShown = layersOf(node)?.layers.some((layer) => layer.layerId === layerId) === true;
  if (isShown) {
    stack = await loadLayerStack(boardId, layersOf(node)?.stackId ?? '');
  } else if (!isSamePicture(node, run.target)) {
    await notify('layers:pictureChanged');
    return 'gone';
  } else {
    const layer = await newLayerOf(session, engine, run);
    if (!layer) return 'gone';
    stack = await storeLayer(session, run, layer);
  }
  // Another computer may add its first layer at the same time. The last one to save shows both layers.
  for (;;) {
    if (!stack || !isSessionOpen(session)) return null;
    const shown = await showMissing(session, run, stack);
    if (!shown) break;
    isShown = true;
    if (!(await waitUntilSaved(session))) return null;
    // The stack still contains a layer that the user has undone. Don't add it again.
    if (shown.isUndone()) return 'placed';
    stack = await loadLayerStack(boardId, stack.stackId);
  }
  const current = nodeOf(session, nodeId);
  if (!isShown && current && !isSamePicture(current, run.target)) {
    await notify('layers:pictureChanged');
    return 'gone';
  }
  if (!(await waitUntilSaved(session)) || !isEditable(session) || !nodeOf(session, nodeId)) return null;
  await engine.release();
  return 'placed';
}

async function newLayerOf(
  session: BoardSession,
  engine: LayerEngine,
  { job, target, layerId, nodeId }: LayerRun,
): Promise<{ layer: Layer; frame: PendingLayer['frame'] } | null> {
  const { pendingLayer, turns } = target;
  const { boardId } = session;
  let resultAssetId = job.resultAssetId ?? job.assetId;
  if (!resultAssetId) return null;
  if (turns) {
    const upright = await rotateToStored(await readPictureFile(session.assets, resultAssetId), turns);
    resultAssetId = await storePicture(upright, { boardId, feature: 'layer' });
  }
  const known = layersOf(nodeOf(session, nodeId) ?? { data: {} });
  const request = {
    inputAssetId: pendingLayer.inputAssetId,
    resultAssetId,
    intentMaskAssetId: pendingLayer.intent.maskAssetId,
    // Another layer may have enlarged the frame since the request.
    frame: known?.frame ?? pendingLayer.frame,
    engine: pendingLayer.engine,
    sizeChoice: pendingLayer.sizeChoice ?? null,
    whole: pendingLayer.whole === true,
    open: pendingLayer.open === true,
  };
  const analysis = await engine.analyze(request).catch((error: unknown) => {
    if (codeOf(error) === 'layer_intent_mask_unavailable')
      return engine.analyze({ ...request, intentMaskAssetId: null });
    if (codeOf(error) === 'layer_frame_too_large') return engine.analyze({ ...request, sizeChoice: 'fit' });
    throw error;
  });
  if (analysis.empty) {
    await notify('layers:nothingChanged');
    return null;
  }
  const { maskAssetId, align, sizeRule, frame } = analysis;
  const layer = {
    layerId,
    createdAt: new Date(job.createdAt).toISOString(),
    name: null,
    opacity: 1,
    boardId,
    nodeId,
    promptSummary: pendingLayer.promptSummary,
    resultAssetId,
    maskAssetId,
    align,
    sizeRule,
  };
  return { layer, frame };
}

/**
 * Creates the stack if the store doesn't contain it. This happens for the first layer, and for a picture that was
 * copied from another board.
 */
async function storeLayer(
  session: BoardSession,
  { target, nodeId }: LayerRun,
  { layer, frame }: { layer: Layer; frame: PendingLayer['frame'] },
): Promise<Stack | null> {
  const { boardId } = session;
  const known = layersOf(nodeOf(session, nodeId) ?? { data: {} });
  const { base, stackId: newId } = target.pendingLayer;
  const { sourceAssetId, width, height } = known?.base ?? base;
  const place = { sourceAssetId, base: { width, height }, frame: known?.frame ?? target.pendingLayer.frame };
  const addAll = async (stackId: string) => {
    for (const older of known?.layers ?? [])
      await requestLayerStack(boardId, { operation: 'addLayer', stackId, layer: older });
    return requestLayerStack(boardId, { operation: 'addLayer', stackId, layer, frame });
  };
  const stack = known
    ? ((await loadLayerStack(boardId, known.stackId)) ??
      (await requestLayerStack(boardId, { operation: 'newStack', stackId: known.stackId, ...place })))
    : await createOrOpenDefaultLayerStack(boardId, { stackId: newId, ...place });
  if (!stack) return null;
  try {
    return await addAll(stack.stackId);
  } catch (error) {
    if (codeOf(error) !== STACK_FULL || (known?.layers.length ?? 0) >= MAX_LAYERS) throw error;
    // The default stack of this picture is already full because of other boards.
    const stackId = `stack_${crypto.randomUUID()}`;
    await requestLayerStack(boardId, { operation: 'newStack', stackId, ...place });
    return addAll(stackId);
  }
}

/** Returns null if the picture already shows all of its layers, or if it was cropped or replaced. */
async function showMissing(
  session: BoardSession,
  { job, nodeId, target, layerId }: LayerRun,
  stack: Stack,
): Promise<{ isUndone: () => boolean } | null> {
  const { boardId } = session;
  const { pendingLayer: pending, earlierLayerIds, replacedLayerId } = target;
  for (;;) {
    const node = nodeOf(session, nodeId);
    const ownerUserId = currentExpectedUserId();
    const known = node && layersOf(node);
    const layers = missingLayers(known, stack, { boardId, nodeId, earlierLayerIds });
    if (!node || !ownerUserId || layers.length === 0 || !isSamePicture(node, target)) return null;
    const engine = createLayerEngine(boardId);
    const added = addLayers(known, { pending, stack, ownerUserId, layers });
    const next = replacedLayerId ? replaceLayer(added, replacedLayerId, layerId) : added;
    const picture = await composeView(session, engine, nodeId, next);
    // The user may have changed the layers or cropped the picture while the new one was being created.
    const now = nodeOf(session, nodeId)?.data;
    if (now?.assetId !== node.data.assetId || !isSameValue(now?.layerStack, node.data.layerStack)) continue;
    // Another computer may show the layer at the same time. This window then adds it to the other version again.
    const undo = { merge: job.id, keepsRedo: true };
    const receipt = editAutomatically(session, () => showLayers(session, nodeId, next, picture, undo));
    if (!receipt) return null;
    const { board } = session;
    const isStep = ({ mergeKey }: UndoEntry) => mergeKey === job.id;
    const isRecorded = board.history().undoEntries.some(isStep);
    void receipt.savedRemotely.then(engine.release, () => {});
    const { versionLayerId, visibleLayerIds } = next.view;
    const version = { stackId: stack.stackId, versionLayerId, visibleLayerIds, viewAssetId: picture.assetId };
    await requestLayerStack(boardId, { operation: 'addVersion', ...version, boardId, nodeId });
    // After another edit, the undone step can't be redone any more, so only the undo list is reliable.
    return { isUndone: () => isRecorded && !board.history().undoEntries.some(isStep) };
  }
}

/** Waits until the board with the picture can be edited. Returns null if the picture or its board was deleted. */
async function openedBoard({ boardId, canvasId }: LayerTarget, nodeId: string): Promise<BoardSession | null> {
  while (!projects.isDeleted(boardId) && !isDeletedCanvas({ boardId, canvasId })) {
    const open = openBoards.get(boardId);
    if (open?.canvasId === canvasId && isEditable(open)) return nodeOf(open, nodeId) && open;
    await pause(CHECK_MS);
  }
  return null;
}

async function notify(
  message:
    | 'layers:pictureGone'
    | 'layers:pictureChanged'
    | 'layers:notPlaced'
    | 'layers:full'
    | 'layers:nothingChanged',
): Promise<void> {
  await i18n.loadNamespaces('layers');
  // Without the key, each retry of a job that can't be acknowledged would add another message.
  addToast({ type: 'warning', message: textOf(message), duration: 0, replaceKey: message });
}
