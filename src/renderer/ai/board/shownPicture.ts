/** Tools use pictures as the board shows them. If a picture is rotated, a rotated copy is stored for them. */

import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { type NodePicture, pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { type ReadableAssets, readPicture } from '../../board/nodes/picture/readPicture.ts';
import { createPromiseCache, currentExpectedUserId } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';
import { type PictureUse, storePicture } from '../run/storePicture.ts';

const JPEG = 'image/jpeg';
const QUALITY = 0.92;

const rotated = createPromiseCache<string>();

/** The board that shows the picture. */
export interface ShownBoard {
  assets: ReadableAssets;
  board: { boardId: ProjectId };
}

/** Passes the picture to `use`, or shows an error if the picture can't be read. */
export async function withShownPicture(
  place: ShownBoard,
  node: BoardNode,
  use: (assetId: string) => void,
): Promise<void> {
  try {
    use(await shownAssetId(place, node));
  } catch (error) {
    console.warn('[ai] a rotated picture could not be prepared:', messageOf(error));
    addToast({ type: 'error', message: commonFailureTextOr(error, textOf('tools:ai.sourceMissing')) });
  }
}

/** A rotated copy is stored for the board of the picture, unless the caller names another place. */
export async function shownAssetId(
  { assets, board }: ShownBoard,
  node: BoardNode,
  { boardId = board.boardId, ...upload }: Partial<Omit<PictureUse, 'feature'>> = {},
): Promise<string> {
  const { assetId, turns } = pictureOf(node);
  if (turns === 0) return String(assetId);
  // Apart from each other, because callers that need the upload must not get a picture that is still waiting for it.
  const key = [currentExpectedUserId(), board.boardId, boardId, assetId, turns, upload.inBackground].join('/');
  const id = await rotated.resolve(key, async () => {
    const image = await readPicture(assets, assetId);
    const surface = drawPicture(image, turns);
    image.close();
    // Other formats can contain transparency, which JPEG would lose.
    const type = node.data.mimeType === JPEG ? JPEG : 'image/png';
    const picture = await surface.convertToBlob({ type, quality: QUALITY });
    return storePicture(picture, { boardId, feature: 'rotation', ...upload });
  });
  if (!id) throw codedError('picture_missing');
  return id;
}

/** Returns the size of the picture after its rotation on the board. */
export function shownSize(node: BoardNode, size: Size): Size {
  return rotatedSize(size, pictureOf(node).turns);
}

export function rotatedSize({ width, height }: Size, turns: NodePicture['turns']): Size {
  return turns % 2 ? { width: height, height: width } : { width, height };
}
