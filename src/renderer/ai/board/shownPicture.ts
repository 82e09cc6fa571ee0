/** Tools work with pictures as the board shows them. A rotated picture is stored as a picture of its own for that. */
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { createPromiseCache, currentExpectedUserId } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { uploadReviewPhoto } from '../../project/pictures/reviewPhotos.ts';
import { addToast } from '../../ui/index.ts';

const JPEG = 'image/jpeg';
const QUALITY = 0.92;

const rotated = createPromiseCache<string>();

/** Calls `use` with the picture, or shows an error if it cannot be read. */
export async function withShownPicture(
  assets: BoardAssets,
  node: BoardNode,
  use: (assetId: string) => void,
): Promise<void> {
  try {
    use(await shownAssetId(assets, node));
  } catch (error) {
    console.warn('[ai] a rotated picture could not be prepared:', messageOf(error));
    addToast({ type: 'error', message: textOf('tools:ai.sourceMissing') });
  }
}

async function shownAssetId(assets: BoardAssets, node: BoardNode): Promise<string> {
  const { assetId, turns } = pictureOf(node);
  if (turns === 0) return String(assetId);
  const expectedUserId = currentExpectedUserId();
  if (!expectedUserId) throw codedError('not_authenticated');
  const id = await rotated.resolve(`${expectedUserId}/${assetId}/${turns}`, async () => {
    const image = await readPicture(assets, assetId);
    const surface = drawPicture(image, turns);
    image.close();
    // Other formats may have transparent parts.
    const type = node.data.mimeType === JPEG ? JPEG : 'image/png';
    const file = await surface.convertToBlob({ type, quality: QUALITY });
    return (await uploadReviewPhoto(file, { expectedUserId, assets })).assetId;
  });
  if (!id) throw codedError('picture_missing');
  return id;
}

/** The size of the picture after its rotation. */
export function shownSize(node: BoardNode, { width, height }: Size): Size {
  return pictureOf(node).turns % 2 ? { width: height, height: width } : { width, height };
}
