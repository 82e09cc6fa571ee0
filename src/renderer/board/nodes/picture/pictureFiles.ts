/** Exports an image to a file or to the system clipboard. */

import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { saveDownload } from '../../../platform/downloads/downloadActivity.ts';
import { commonFailureKeyOf } from '../../../platform/errors/commonFailures.ts';
import { imageUrlToPngDataUrl } from '../../../ui/imageSurfaces.ts';
import { showBoardNotice } from '../../canvas/notices.ts';
import { drawPicture } from './drawPicture.ts';
import type { NodePicture } from './pictureOf.ts';
import { type ReadableAssets, readPicture, readPictureFile } from './readPicture.ts';

interface NodeImage {
  assets: ReadableAssets;
  assetId: string;
  name: string;
  turns?: NodePicture['turns'];
}

/** Saves the image where the user chooses. The original file is used unless the node is rotated. */
export async function savePictureAs({ assets, assetId, name, turns = 0 }: NodeImage): Promise<void> {
  try {
    const file = turns ? await turnedPicture(assets, assetId, turns) : await readPictureFile(assets, assetId);
    const saved = await saveDownload({
      source: { buffer: await file.arrayBuffer() },
      defaultName: withExtension(name, file.type),
      mimeType: file.type,
    });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[board] a picture could not be saved as a file:', codeOf(error) ?? messageOf(error));
    showBoardNotice(commonFailureKeyOf(error) ?? 'canvas:picture.notSaved', { type: 'error' });
  }
}

/** Copies the image for other programs. Copying within the board keeps the node instead; see `writeCopiedPictures`. */
export async function copyPicture({ assets, assetId }: Pick<NodeImage, 'assets' | 'assetId'>): Promise<void> {
  try {
    const address = await assets.loadAsset(assetId, 4096);
    await invokeMain('clipboard:write-image', { dataUrl: await imageUrlToPngDataUrl(address ?? '') });
    showBoardNotice('canvas:picture.copied', { type: 'success' });
  } catch (error) {
    console.warn('[board] a picture could not be copied:', codeOf(error) ?? messageOf(error));
    showBoardNotice('canvas:picture.notCopied', { type: 'error' });
  }
}

async function turnedPicture(assets: ReadableAssets, assetId: string, turns: NodePicture['turns']): Promise<Blob> {
  const image = await readPicture(assets, assetId);
  return drawPicture(image, turns).convertToBlob();
}

const EXTENSIONS: Readonly<Record<string, string>> = { 'image/jpeg': 'jpg', 'image/svg+xml': 'svg' };

/** Keeps other dots, as in "Plan 2.1". */
export function withoutPictureExtension(name: string): string {
  return name.replace(/\.(png|jpe?g|webp|gif|bmp|avif|svg|psd)$/i, '');
}

function withExtension(name: string, type: string): string {
  return `${withoutPictureExtension(name)}.${EXTENSIONS[type] ?? (type.replace(/^image\//, '') || 'png')}`;
}
