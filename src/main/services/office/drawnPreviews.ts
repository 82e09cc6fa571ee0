/**
 * Keeps drawn previews of spreadsheets on this computer. The server accepts a preview only together with a new version, so
 * the others would be drawn again after every start. The key is the SHA-256 of the spreadsheet.
 */
import { z } from 'zod';
import { MAX_OFFICE_PREVIEW_BYTES } from '../../../shared/limits.ts';
import { wholeNumber } from '../../../shared/records/shapes.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { createFileCache } from '../../utils/fileCache.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const ROOT_NAME = 'spreadsheet-previews-v1';
const MAX_BYTES = 64 * 1024 * 1024;

const KIND = {
  rootName: ROOT_NAME,
  magic: 'TBSHEET1',
  maxHeaderBytes: 64,
  header: z.strictObject({ sizeBytes: wholeNumber(1, MAX_OFFICE_PREVIEW_BYTES) }),
  configInvalid: 'spreadsheet_previews_config_invalid',
};

export function createDrawnPreviews() {
  const cache = createFileCache(KIND, {
    getRoot: () => files.join(PATHS.USER_DATA_DIR(), ROOT_NAME),
    maxBytes: MAX_BYTES,
    maxEntryBytes: MAX_OFFICE_PREVIEW_BYTES,
  });
  return {
    read: async (sha256: string): Promise<Uint8Array | null> => (await cache.read(sha256))?.body ?? null,
    async keep(sha256: string, picture: Uint8Array): Promise<void> {
      await cache.write(sha256, { header: { sizeBytes: picture.length }, body: picture });
    },
  };
}
