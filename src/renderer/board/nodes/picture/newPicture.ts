import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { BoardNode, Size } from '../../../../shared/board/model.ts';
import type { SavedImage } from '../../assets/boardAssets.ts';

export interface NewPicture {
  id: string;
  rect: Rect;
  saved: SavedImage;
  /** Of the picture itself, where it is known. */
  natural?: Size;
  fileName?: string;
}

/** The longer side of a picture that comes to a board. */
export const PICTURE_SIDE = 360;

/** A small sample stands as large as the photograph beside it. */
export function imageNodeSize({ width, height }: Size): Size {
  const scaled = (side: number) => Math.max(1, Math.round((side * PICTURE_SIDE) / Math.max(width, height)));
  return { width: scaled(width), height: scaled(height) };
}

export function newPicture({ id, rect, saved, natural, fileName = '' }: NewPicture): BoardNode {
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
      ...(fileName && { fileName, label: fileName.replace(/\.[^.]*$/, '') }),
      locked: false,
    },
  };
}

/** For a picture whose node was lost with its window: the outbox knows its place, but neither its name nor its pixels. */
export function buildRecoveredImageNode(
  saved: SavedImage,
  { nodeId, geometry }: { nodeId: string; geometry: Rect },
): BoardNode {
  const node = newPicture({ id: nodeId, rect: geometry, saved });
  return { ...node, data: { ...node.data, label: 'Reference', fileName: 'Recovered image' } };
}
