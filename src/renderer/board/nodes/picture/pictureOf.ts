/** Which stored picture a node shows, and how it is turned. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import { isMotionOrModelNode } from '../../../../shared/board/nodes/mediaKinds.ts';
import { finiteNumberOf } from '../../../../shared/records/looseValues.ts';

export interface NodePicture {
  assetId: string | null;
  /** A still of something that moves or can be walked around. */
  isStill: boolean;
  /** Quarter turns to the right. */
  turns: 0 | 1 | 2 | 3;
}

export function pictureOf(node: BoardNode): NodePicture {
  const { data } = node;
  const isStill = isMotionOrModelNode(node);
  const own = isStill ? [data.thumbnailAssetId, data.previewAssetId] : [data.assetId, data.thumbnailAssetId];
  const assetId = own.find((id) => typeof id === 'string' && id !== '');
  return { assetId: (assetId as string | undefined) ?? null, isStill, turns: turnsOf(data.rotation) };
}

export function turnsOf(rotation: unknown): NodePicture['turns'] {
  const turns = Math.round((finiteNumberOf(rotation) ?? 0) / 90) % 4;
  return ((turns + 4) % 4) as NodePicture['turns'];
}
