/*
 * Answers a page's request to prepare an image for import. The bytes come from the request or from
 * a chosen file, go through normalizeImportImage, and return with the facts about the result.
 * Failures become an answer, not a rejection.
 */
import type { PrepareImportImageAnswer, PrepareImportImageRequest } from '../../../../../shared/assets/importImage.ts';
import { IPC_CHANNELS } from '../../../../../shared/constants/ipcChannels.ts';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { MAX_IMPORTED_IMAGE_BYTES } from '../../../../../shared/limits.ts';
import type { AppChannels } from '../../../../bridge/channels.ts';
import { readChosenFile } from '../../localFileAccess.ts';
import { normalizeImportImage } from './importImageNormalizer.ts';

export function registerImportImageHandlers(channels: AppChannels): void {
  channels.handle(IPC_CHANNELS.ASSET.PREPARE_IMPORT_IMAGE, prepareImportImage);
}

/** Returns errors as codes only, because their messages could contain local paths. */
export async function prepareImportImage(request: PrepareImportImageRequest): Promise<PrepareImportImageAnswer> {
  try {
    const bytes =
      'filePath' in request ? await readChosenFile(request.filePath, MAX_IMPORTED_IMAGE_BYTES) : request.bytes;
    const { buffer, ...facts } = await normalizeImportImage(bytes, { mode: request.mode });
    return { ok: true, bytes: buffer, ...facts };
  } catch (error) {
    const code = codeOf(error) ?? '';
    // Only codes of this shape reach the page. Others, and errors without a code such as the
    // TypeError for a null request, become import_image_failed.
    return { ok: false, code: /^import_image_[a-z_]{1,64}$/.test(code) ? code : 'import_image_failed' };
  }
}
