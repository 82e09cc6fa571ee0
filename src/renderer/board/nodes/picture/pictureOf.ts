/** Reads which stored image a node shows, and its rotation. */

import type { BoardNode, Size } from '../../../../shared/board/model.ts';
import { isMotionOrModelNode } from '../../../../shared/board/nodes/mediaKinds.ts';
import { finiteNumberOf } from '../../../../shared/records/looseValues.ts';

export interface NodePicture {
  assetId: string | null;
  /** True if the image is a preview of a video or a 3D model. */
  isStill: boolean;
  /** The number of clockwise quarter turns. */
  turns: 0 | 1 | 2 | 3;
}

export function pictureOf(node: BoardNode): NodePicture {
  const { data } = node;
  const isStill = isMotionOrModelNode(node);
  const own = isStill ? [data.thumbnailAssetId, data.previewAssetId] : [data.assetId, data.thumbnailAssetId];
  const assetId = own.find((id) => typeof id === 'string' && id !== '');
  return { assetId: (assetId as string | undefined) ?? null, isStill, turns: turnsOf(data.rotation) };
}

/** Returns the size and transform of a rotated image. The unrotated box has the same center as the node. */
export function turnedBox(turns: NodePicture['turns'], { width, height }: Size) {
  const isAcross = turns % 2 === 1;
  return {
    width: isAcross ? height : width,
    height: isAcross ? width : height,
    transform: turns ? `translate(-50%, -50%) rotate(${turns * 90}deg)` : undefined,
  };
}

export function turnsOf(rotation: unknown): NodePicture['turns'] {
  const turns = Math.round((finiteNumberOf(rotation) ?? 0) / 90) % 4;
  return ((turns + 4) % 4) as NodePicture['turns'];
}
