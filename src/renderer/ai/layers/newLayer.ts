/** For tools whose results become layers of a picture on a board. */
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
/** The layer engine takes no larger frame. */
const MAX_FRAME_PIXELS = 40_000_000;
const MAX_SUMMARY_LENGTH = 400;

export interface NewLayer extends Partial<Pick<PendingLayer, 'engine' | 'whole' | 'open'>> {
  /** What the user has asked for. The list of layers shows it. */
  promptSummary: string;
  /**
   * What the user has marked on the picture as the board shows it, in any size. White: areas to change. Gray: boxes for new
   * people or vehicles. Blue: points on a surface without an outline. Black: nothing.
   */
  intentMask?: Blob | null;
  sizeChoice?: PendingLayer['sizeChoice'] | null;
}

/** Saved with the run. */
export interface LayerTarget {
  pendingLayer: PendingLayer;
  boardId: string;
  /** A project has several boards, of which one is open. */
  canvasId: string;
  /** The AI gets the picture as the board shows it, but the layers stay as the picture is stored. */
  turns: NodePicture['turns'];
  /**
   * The layers that the store had before. Of those, the picture shows what it should: the store doesn't learn of a layer that
   * was undone offline, or that somebody else removed on a shared board.
   */
  earlierLayerIds: readonly string[];
}

type Place = Pick<BoardCanvasCore, 'board' | 'assets'>;

/** False for videos, 3D models, locked pictures and pictures that are full of layers. */
export function canHaveLayers({ board }: Pick<Place, 'board'>, node: BoardNode): boolean {
  const { error, loading, locked } = node.data;
  if (!isImageToolSourceNode(node) || isStoredModel(node) || error || loading === true || locked === true) return false;
  return canGenerateOn(board.boardId) && (layersOf(node)?.layers.length ?? 0) < MAX_LAYERS;
}

/** Pass both to `startRun`. `source.assetId` is the picture that the AI must receive. */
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
    promptSummary: promptSummary.slice(0, MAX_SUMMARY_LENGTH),
    ...(sizeChoice && { sizeChoice }),
    ...(whole && { whole }),
    ...(open && { open }),
  };
  const stored = await (known ? loadLayerStack(boardId, known.stackId) : openDefaultLayerStack(boardId, assetId));
  const earlierLayerIds = stored?.layers.map(({ layer }) => layer.layerId) ?? [];
  const target: LayerTarget = { pendingLayer, boardId, canvasId: session.canvasId, turns, earlierLayerIds };
  return {
    source: { nodeId: node.id, assetId: await shownAssetId(place, node) },
    destination: { kind: 'feature', name: LAYER_DESTINATION, target: cloneBoardRecord(target), boardId },
  };
}

/** Null for what this release cannot read. */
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
  return storePicture(turns ? await turnedBack(mask, turns) : mask, { boardId, feature: FEATURE });
}

/** From the picture as the board shows it to the picture as it is stored. */
export async function turnedBack(picture: Blob, turns: NodePicture['turns']): Promise<Blob> {
  const image = await createImageBitmap(picture);
  const surface = drawPicture(image, turnsOf(-90 * turns));
  image.close();
  return surface.convertToBlob({ type: 'image/png' });
}
