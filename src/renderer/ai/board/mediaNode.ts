import type { BoardNode, Point } from '../../../shared/board/model.ts';
import { fittedSize } from '../../../shared/board/nodes/placement.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { measureStoredPicture } from './pictureFacts.ts';
import { placeInView } from './places.ts';

export interface StoredMedia {
  assetId: string;
  mimeType: string;
  /**
   * The picture that represents the media: the first frame of a video, a still of a 3D model, or the picture itself.
   */
  pictureId: string;
  data?: Record<string, unknown>;
}

const LONGEST_SIDE = 360;

/** Adds a node around this point, or in a free part of the view. Returns null if the picture no longer exists. */
export async function createMediaNode(
  canvas: BoardCanvasCore,
  { assetId, mimeType, pictureId, data }: StoredMedia,
  at?: Point,
): Promise<BoardNode | null> {
  if (!(await canvas.assets.loadAsset(pictureId, 4096))) return null;
  const natural = await measureStoredPicture(canvas.assets, pictureId);
  const size = fittedSize(natural, LONGEST_SIDE);
  const { rect, parentId } = at
    ? { rect: { x: at.x - size.width / 2, y: at.y - size.height / 2 }, parentId: undefined }
    : placeInView(canvas, `${natural.width}:${natural.height}`);
  const isVideo = mimeType.startsWith('video/');
  return {
    id: `media_${crypto.randomUUID()}`,
    type: 'mediaNode',
    position: { x: Math.round(rect.x), y: Math.round(rect.y) },
    style: size,
    data: {
      isGhost: false,
      assetId,
      mimeType,
      ...data,
      ...natural,
      ...(pictureId !== assetId && { assetType: isVideo ? 'video' : 'model_3d', thumbnailAssetId: pictureId }),
      locked: false,
    },
    ...(parentId && { parentId }),
  };
}
