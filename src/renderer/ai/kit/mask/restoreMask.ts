import { codedError } from '../../../../shared/errors/codedError.ts';
import { type ReadableAssets, readPictureFile } from '../../../board/nodes/picture/readPicture.ts';
import type { MaskShape } from './maskShapes.ts';

type MaskPicture = Extract<MaskShape, { kind: 'picture' }>;

/** Restores the selection of an earlier run from its stored mask, which is white where something is selected. */
export async function restoreMask(assets: ReadableAssets, maskAssetId: string): Promise<MaskPicture> {
  return shapeOfMaskFile(await readPictureFile(assets, maskAssetId));
}

/** Converts a mask file that is white where something is selected. */
export async function shapeOfMaskFile(file: Blob): Promise<MaskPicture> {
  const stored = await createImageBitmap(file);
  const { width, height } = stored;
  const pen = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('canvas_unavailable');
  pen.drawImage(stored, 0, 0);
  stored.close();
  const pixels = pen.getImageData(0, 0, width, height);
  for (let at = 0; at < pixels.data.length; at += 4) pixels.data[at + 3] = pixels.data[at] ?? 0;
  return { kind: 'picture', mode: 'add', picture: await createImageBitmap(pixels) };
}
