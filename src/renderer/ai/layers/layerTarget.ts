/** The record of a run whose result becomes a layer. */

import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { isValidPendingLayer, type Layer, layersOf, type PendingLayer } from '../../../shared/layers/layerStack.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { type NodePicture, pictureOf, turnsOf } from '../../board/nodes/picture/pictureOf.ts';

export const LAYER_DESTINATION = 'layer';

/** Returns the id of the layer that the result of a job becomes. */
export const layerIdOf = (jobId: string | null): string => `layer_${jobId}`;

/** Finds the layer that a run has added to its picture. */
export function findLayerOfJob(node: BoardNode | null, jobId: string | null): Layer | null {
  const layers = node && jobId ? layersOf(node)?.layers : null;
  return layers?.find(({ layerId }) => layerId === layerIdOf(jobId)) ?? null;
}

/** Saved together with the run. */
export interface LayerTarget {
  pendingLayer: PendingLayer;
  boardId: ProjectId;
  /** The id of the open canvas, because a project can have several. */
  canvasId: BoardId;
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
  /** The previous version of the same edit, which the result replaces. */
  replacedLayerId: string | null;
}

/** Returns null if this version can't read the record. */
export function readLayerTarget(target: PlainRecord): LayerTarget | null {
  const { pendingLayer, boardId, canvasId, turns, earlierLayerIds, replacedLayerId } = recordOf(target);
  if (!isValidPendingLayer(pendingLayer)) return null;
  return {
    pendingLayer,
    boardId: textOf(boardId),
    canvasId: textOf(canvasId),
    turns: turnsOf(Number(turns) * 90),
    earlierLayerIds: listOf(earlierLayerIds).map(textOf),
    replacedLayerId: textOf(replacedLayerId) || null,
  };
}

/**
 * Returns false if the picture was cropped or replaced since the run was prepared. The layer would bring back the whole
 * original. Check it right before a run starts, too, because the user would pay for a layer that never appears.
 */
export function isSamePicture(node: BoardNode, { pendingLayer }: Pick<LayerTarget, 'pendingLayer'>): boolean {
  const sourceAssetId = layersOf(node)?.base.sourceAssetId ?? pictureOf(node).assetId;
  return sourceAssetId === pendingLayer.base.sourceAssetId;
}

/** Converts a picture from the rotation on the board to the rotation in which it is stored. */
export async function rotateToStored(picture: Blob, turns: NodePicture['turns']): Promise<Blob> {
  const image = await createImageBitmap(picture);
  const surface = drawPicture(image, turnsOf(-90 * turns));
  image.close();
  return surface.convertToBlob({ type: 'image/png' });
}
