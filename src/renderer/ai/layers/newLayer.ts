/** Prepares runs whose results become layers of a picture on a board. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import {
  layersOf,
  MAX_FRAME_PIXELS,
  MAX_LAYERS,
  PENDING_LAYER_SCHEMA,
  type PendingLayer,
} from '../../../shared/layers/layerStack.ts';
import { cutText } from '../../../shared/records/texts.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { type NodePicture, pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { readPicture, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { openBoards } from '../../project/index.ts';
import { loadLayerStack, openDefaultLayerStack } from '../../project/layers/layerStacks.ts';
import { isImageDocument, isImageToolSourceNode } from '../board/generateDock.ts';
import { rotatedSize, shownAssetId } from '../board/shownPicture.ts';
import { isStoredModel } from '../models/openModel.ts';
import type { FeatureDestination } from '../run/destinations.ts';
import { storePicture } from '../run/storePicture.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import type { Generation } from '../run/waitingNode.ts';
import './layerDestination.ts';
import { isSamePicture, LAYER_DESTINATION, type LayerTarget, rotateToStored } from './layerTarget.ts';
import { nodeBelowLayer } from './nodeBelowLayer.ts';

const FEATURE = 'layer';
const MAX_SUMMARY_LENGTH = 400;
/** The picture was cropped or replaced since the result was prepared. */
const PICTURE_CHANGED = 'layer_picture_changed';
/** The picture was cut, deleted or cropped while the run was being prepared. */
const PICTURE_GONE = 'layer_picture_gone';

export interface NewLayer extends Partial<Pick<PendingLayer, 'engine' | 'whole' | 'open'>> {
  /** The user's request, which is shown in the list of layers. */
  promptSummary: string;
  /**
   * The areas that the user has marked on the picture as the board shows it, in any resolution. White means areas to
   * change, gray means boxes for new people or vehicles, blue means points on a surface without an outline, and black
   * means nothing.
   */
  intentMask?: Blob | null;
  sizeChoice?: PendingLayer['sizeChoice'] | null;
  /**
   * The picture from which the result is made, as the board showed it. By default, this is the current one. It may be
   * older, for example if the user has reopened an earlier result. Compared with the current picture, such a result
   * would also undo all later edits.
   */
  madeFrom?: string;
  /** The rotation that `madeFrom` had on the board. If it is missing, the size of the picture decides. */
  madeFromTurns?: NodePicture['turns'] | undefined;
  /** The previous version of the same edit. The AI gets the picture without it, and the result replaces it. */
  replacedLayerId?: string | null;
}

type Place = Pick<BoardCanvasCore, 'board' | 'assets'>;

/** Returns false for videos, 3D models, image documents, locked pictures, and pictures with too many layers. */
export function canHaveLayers({ board }: Pick<Place, 'board'>, node: BoardNode): boolean {
  const { error, loading, locked } = node.data;
  if (!isImageToolSourceNode(node) || isImageDocument(node) || isStoredModel(node)) return false;
  if (error || loading === true || locked === true) return false;
  return canGenerateOn(board.boardId) && (layersOf(node)?.layers.length ?? 0) < MAX_LAYERS;
}

/** Pass both results to `startRun`. `source.assetId` is the picture that must be sent to the AI. */
export async function prepareLayer(
  place: Place,
  shownNode: BoardNode,
  {
    promptSummary,
    intentMask = null,
    engine = 'gpt',
    sizeChoice,
    whole,
    open,
    madeFrom,
    madeFromTurns,
    replacedLayerId = null,
  }: NewLayer,
): Promise<{ source: NonNullable<Generation['source']>; destination: FeatureDestination }> {
  const { boardId } = place.board;
  const node = await nodeBelowLayer(place, shownNode, replacedLayerId);
  const { assetId } = pictureOf(node);
  const session = openBoards.get(boardId);
  if (!assetId || !session) throw codedError('picture_missing');
  const { width, height } = await sizeOf(place, assetId);
  const known = layersOf(node);
  const input = await inputOf(place, node, {
    madeFrom,
    madeFromTurns,
    sizes: [{ width, height }, ...(known ? [known.base, known.frame] : [])],
  });
  const { turns } = input;
  const pendingLayer: PendingLayer = {
    schema: PENDING_LAYER_SCHEMA,
    stackId: known?.stackId ?? `stack_${crypto.randomUUID()}`,
    parentNodeId: node.id,
    base: known?.base ?? { sourceAssetId: assetId, width, height },
    frame: known?.frame ?? frameFor({ width, height }),
    engine,
    inputAssetId: input.storedId,
    intent: { maskAssetId: intentMask && (await storeMask(intentMask, turns, boardId)) },
    visibleLayerIds: known?.view.visibleLayerIds ?? [],
    promptSummary: cutText(promptSummary, MAX_SUMMARY_LENGTH),
    ...(sizeChoice && { sizeChoice }),
    ...(whole && { whole }),
    ...(open && { open }),
  };
  const stored = await (known ? loadLayerStack(boardId, known.stackId) : openDefaultLayerStack(boardId, assetId));
  const earlierLayerIds = stored?.layers.map(({ layer }) => layer.layerId) ?? [];
  const target: LayerTarget = {
    pendingLayer,
    boardId,
    canvasId: session.canvasId,
    turns,
    earlierLayerIds,
    replacedLayerId,
  };
  const current = place.board.store.getState().content.nodes.find(({ id }) => id === node.id);
  if (!current || !isSamePicture(current, target)) throw codedError(PICTURE_GONE);
  return {
    source: { nodeId: node.id, assetId: input.shownId },
    destination: {
      kind: 'feature',
      name: LAYER_DESTINATION,
      target: cloneBoardRecord(target),
      boardId,
      nodeId: node.id,
    },
  };
}

interface LayerInput {
  /** The picture that the AI gets. */
  shownId: string;
  /** The same picture without the rotation on the board. */
  storedId: string;
  turns: NodePicture['turns'];
}

/** `sizes` are those of the stored picture, with and without its layers. */
async function inputOf(
  place: Place,
  node: BoardNode,
  { madeFrom, madeFromTurns, sizes }: Pick<NewLayer, 'madeFrom' | 'madeFromTurns'> & { sizes: readonly Size[] },
): Promise<LayerInput> {
  const { assetId, turns: currentTurns } = pictureOf(node);
  const shownId = await shownAssetId(place, node);
  if (!madeFrom || madeFrom === shownId) return { shownId, storedId: String(assetId), turns: currentTurns };
  const size = await sizeOf(place, madeFrom);
  const fits = ({ width, height }: Size) => sizes.some((known) => known.width === width && known.height === height);
  // The board may have rotated the picture since. The original file is never a rotated copy.
  const isOriginal = madeFrom === assetId || madeFrom === layersOf(node)?.base.sourceAssetId;
  const turns = isOriginal ? 0 : (madeFromTurns ?? currentTurns);
  if (turns && fits(rotatedSize(size, turns))) {
    const upright = await rotateToStored(await readPictureFile(place.assets, madeFrom), turns);
    const storedId = await storePicture(upright, { boardId: place.board.boardId, feature: FEATURE });
    return { shownId: madeFrom, storedId, turns };
  }
  // After cropping, the result would cover other parts of the picture.
  if (!fits(size)) throw codedError(PICTURE_CHANGED);
  return { shownId: madeFrom, storedId: madeFrom, turns: 0 };
}

async function sizeOf({ assets }: Place, assetId: string): Promise<Size> {
  const image = await readPicture(assets, assetId);
  const { width, height } = image;
  image.close();
  return { width, height };
}

function frameFor({ width, height }: Size): Size {
  const scale = Math.min(1, Math.sqrt(MAX_FRAME_PIXELS / (width * height)));
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) };
}

async function storeMask(mask: Blob, turns: NodePicture['turns'], boardId: ProjectId): Promise<string> {
  return storePicture(turns ? await rotateToStored(mask, turns) : mask, { boardId, feature: FEATURE });
}
