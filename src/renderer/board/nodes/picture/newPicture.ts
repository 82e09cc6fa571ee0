import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, Size } from '../../../../shared/board/model.ts';
import type { MaterialSize } from '../../../../shared/library/materialSize.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import type { SavedImage } from '../../assets/boardAssets.ts';

export interface NewPicture {
  id: string;
  rect: Rect;
  saved: SavedImage;
  /** The original size of the image, if it is known. */
  natural?: Size;
  fileName?: string;
  materialSize?: MaterialSize | null;
}

/** The longer side of a new image node, in board units. */
export const PICTURE_SIDE = 360;

/** All images get the same longer side, so that a small material sample is as large as a photo next to it. */
export function imageNodeSize({ width, height }: Size): Size {
  const scaled = (side: number) => Math.max(1, Math.round((side * PICTURE_SIDE) / Math.max(width, height)));
  return { width: scaled(width), height: scaled(height) };
}

export function newPicture({ id, rect, saved, natural, fileName = '', materialSize }: NewPicture): BoardNode {
  const { x, y, width, height } = rect;
  return {
    id,
    type: 'referenceNode',
    position: { x, y },
    style: { width, height },
    data: {
      assetId: saved.assetId,
      mimeType: saved.mimeType,
      ...(natural && { width: natural.width, height: natural.height }),
      ...(fileName && { fileName, label: nameWithoutExtension(fileName) }),
      ...(materialSize?.sizeWidthMm && materialSize),
      locked: false,
    },
  };
}

/**
 * Restores the node of an image that was saved before the window closed unexpectedly. The upload queue stores the
 * node's bounds, but not the file name or the image size.
 */
export function buildRecoveredImageNode(
  saved: SavedImage,
  { nodeId, geometry }: { nodeId: string; geometry: Rect },
): BoardNode {
  const node = newPicture({ id: nodeId, rect: geometry, saved });
  return { ...node, data: { ...node.data, label: 'Reference', fileName: 'Recovered image' } };
}
