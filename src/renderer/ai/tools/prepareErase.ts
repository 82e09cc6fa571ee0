import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { storePicture } from '../run/storePicture.ts';
import { type EraseSettings, magicEraseWorkingSize } from './erase.ts';
import { SOURCE_MISSING } from './tool.ts';

interface EraseInput {
  /** The picture on the screen. It is smaller than the original if that is large. */
  picture: HTMLImageElement;
  /** The size of the stored picture. */
  original: Size;
  assetId: string;
  mask: readonly MaskShape[];
  boardId: ProjectId | null;
}

/** Stores the mask, and a smaller copy of the picture if it is larger than the provider supports. */
export async function prepareErase({ picture, original, assetId, mask, boardId }: EraseInput): Promise<EraseSettings> {
  const working = magicEraseWorkingSize(original);
  if (!working) throw codedError(SOURCE_MISSING);
  const use = { boardId, feature: 'magic_erase' };
  const [maskAssetId, preparedSourceAssetId] = await Promise.all([
    maskFile(mask, working).then((file) => storePicture(file, use)),
    working.wasDownscaled ? resized(picture, working).then((file) => storePicture(file, use)) : assetId,
  ]);
  const { width, height } = working;
  const { width: originalWidth, height: originalHeight } = original;
  return { sourceAssetId: assetId, maskAssetId, preparedSourceAssetId, width, height, originalWidth, originalHeight };
}

function resized(picture: HTMLImageElement, { width, height }: Size): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const pen = surface.getContext('2d');
  if (!pen) throw codedError(SOURCE_MISSING);
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(picture, 0, 0, width, height);
  return surface.convertToBlob({ type: 'image/png' });
}
