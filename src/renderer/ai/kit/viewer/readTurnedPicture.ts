import type { PictureSize } from '../../../board/assets/boardAssets.ts';
import { dataUrlOf } from '../../../board/assets/dataUrlOf.ts';
import { drawPicture } from '../../../board/nodes/picture/drawPicture.ts';
import type { NodePicture } from '../../../board/nodes/picture/pictureOf.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';

/** Returns the address of a picture as it is rotated on its board, or null if it no longer exists. */
export async function readTurnedPicture(
  assets: Pick<ReadableAssets, 'loadAsset'>,
  assetId: string,
  size: PictureSize,
  turns: NodePicture['turns'],
): Promise<string | null> {
  const address = await assets.loadAsset(assetId, size);
  if (!address || !turns) return address;
  const image = await createImageBitmap(await (await fetch(address)).blob());
  const turned = await drawPicture(image, turns).convertToBlob();
  image.close();
  return dataUrlOf(turned);
}
