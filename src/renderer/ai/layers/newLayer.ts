/** Prepares runs whose results become layers of a picture on a board. */
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode, PlainRecord, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  isValidPendingLayer,
  layersOf,
  MAX_LAYERS,
  PENDING_LAYER_SCHEMA,
  type PendingLayer,
} from '../../../shared/layers/layerStack.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { cutText } from '../../../shared/records/texts.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { type NodePicture, pictureOf, turnsOf } from '../../board/nodes/picture/pictureOf.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { openBoards } from '../../project/index.ts';
import { loadLayerStack, openDefaultLayerStack } from '../../project/layers/layerStacks.ts';
import { isImageToolSourceNode } from '../board/generateDock.ts';
import { shownAssetId } from '../board/shownPicture.ts';
import { isStoredModel } from '../models/openModel.ts';
import type { FeatureDestination } from '../run/destinations.ts';
import { storePicture } from '../run/storePicture.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import type { Generation } from '../run/waitingNode.ts';

export const LAYER_DESTINATION = 'layer';
const FEATURE = 'layer';
/** The maximum frame size of the layer engine. */
const MAX_FRAME_PIXELS = 40_000_000;
const MAX_SUMMARY_LENGTH = 400;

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
}

/** Saved together with the run. */
export interface LayerTarget {
  pendingLayer: PendingLayer;
  boardId: string;
  /** The id of the open canvas, because a project can have several. */
  canvasId: string;
  /**
   * The rotation of the picture on the board. The AI gets the rotated picture, but layers are stored without the
   * rotation.
   */
  turns: NodePicture['turns'];
  /**
   * The layers that were in the store before the run. For these, the picture is authoritative: the store doesn't know
   * about a layer that was undone offline, or that another user has removed from a shared board.
   */
  earlierLayerIds: readonly string[];
}

type Place = Pick<BoardCanvasCore, 'board' | 'assets'>;

/** Returns false for videos, 3D models, locked pictures, and pictures with the maximum number of layers. */
export function canHaveLayers({ board }: Pick<Place, 'board'>, node: BoardNode): boolean {
  const { error, loading, locked } = node.data;
  if (!isImageToolSourceNode(node) || isStoredModel(node) || error || loading === true || locked === true) return false;
  return canGenerateOn(board.boardId) && (layersOf(node)?.layers.length ?? 0) < MAX_LAYERS;
}

/** Pass both results to `startRun`. `source.assetId` is the picture that must be sent to the AI. */
export async function prepareLayer(
  place: Place,
  node: BoardNode,
  { promptSummary, intentMask = null, engine = 'gpt', sizeChoice, whole, open }: NewLayer,
): Promise<{ source: NonNullable<Generation['source']>; destination: FeatureDestination }> {
  const { boardId } = place.board;
  const { assetId, turns } = pictureOf(node);
  const session = openBoards.get(boardId);
  if (!assetId || !session) throw codedError('picture_missing');
  const image = await readPicture(place.assets, assetId);
  const { width, height } = image;
  image.close();
  const known = layersOf(node);
  const pendingLayer: PendingLayer = {
    schema: PENDING_LAYER_SCHEMA,
    stackId: known?.stackId ?? `stack_${crypto.randomUUID()}`,
    parentNodeId: node.id,
    base: known?.base ?? { sourceAssetId: assetId, width, height },
    frame: known?.frame ?? frameFor({ width, height }),
    engine,
    inputAssetId: assetId,
    intent: { maskAssetId: intentMask && (await storeMask(intentMask, turns, boardId)) },
    visibleLayerIds: known?.view.visibleLayerIds ?? [],
    promptSummary: cutText(promptSummary, MAX_SUMMARY_LENGTH),
    ...(sizeChoice && { sizeChoice }),
    ...(whole && { whole }),
    ...(open && { open }),
  };
  const stored = await (known ? loadLayerStack(boardId, known.stackId) : openDefaultLayerStack(boardId, assetId));
  const earlierLayerIds = stored?.layers.map(({ layer }) => layer.layerId) ?? [];
  const target: LayerTarget = { pendingLayer, boardId, canvasId: session.canvasId, turns, earlierLayerIds };
  return {
    source: { nodeId: node.id, assetId: await shownAssetId(place, node) },
    destination: {
      kind: 'feature',
      name: LAYER_DESTINATION,
      target: cloneBoardRecord(target),
      boardId,
      nodeId: node.id,
    },
  };
}

/** Returns null if this version can't read the record. */
export function readLayerTarget(target: PlainRecord): LayerTarget | null {
  const { pendingLayer, boardId, canvasId, turns, earlierLayerIds } = recordOf(target);
  if (!isValidPendingLayer(pendingLayer)) return null;
  return {
    pendingLayer,
    boardId: textOf(boardId),
    canvasId: textOf(canvasId),
    turns: turnsOf(Number(turns) * 90),
    earlierLayerIds: Array.isArray(earlierLayerIds) ? earlierLayerIds.map(textOf) : [],
  };
}

function frameFor({ width, height }: Size): Size {
  const scale = Math.min(1, Math.sqrt(MAX_FRAME_PIXELS / (width * height)));
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) };
}

async function storeMask(mask: Blob, turns: NodePicture['turns'], boardId: string): Promise<string> {
  return storePicture(turns ? await rotateToStored(mask, turns) : mask, { boardId, feature: FEATURE });
}

/** Converts a picture from the rotation on the board to the rotation in which it is stored. */
export async function rotateToStored(picture: Blob, turns: NodePicture['turns']): Promise<Blob> {
  const image = await createImageBitmap(picture);
  const surface = drawPicture(image, turnsOf(-90 * turns));
  image.close();
  return surface.convertToBlob({ type: 'image/png' });
}
