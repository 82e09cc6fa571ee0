/**
 * Caches converted presentations on disk, because a conversion takes seconds and the same presentation is shown again
 * after every start. The key is the SHA-256 of the presentation, so only users who have the file can get its pages.
 */
import { z } from 'zod';
import type { PresentationPdf } from '../../../../shared/channels/file.ts';
import { wholeNumber } from '../../../../shared/records/shapes.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { bytesOf } from '../../../utils/byteSlices.ts';
import { createFileCache } from '../../../utils/fileCache.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

type ConvertedPdf = Pick<PresentationPdf, 'buffer' | 'converter' | 'hasMissingLinks'> &
  Partial<Pick<PresentationPdf, 'fallbackReason'>>;

export type ConvertedPresentations = ReturnType<typeof createConvertedPresentations>;

const ROOT_NAME = 'converted-presentations-v2';
/** These pages can show images that a presentation had only linked to, also private ones of this computer. */
const OLD_ROOT_NAMES = ['converted-presentations-v1'];
const MAX_BYTES = 1024 ** 3;
const MAX_PDF_BYTES = 128 * 1024 * 1024;

const KIND = {
  rootName: ROOT_NAME,
  legacyRootNames: OLD_ROOT_NAMES,
  magic: 'TBDECK01',
  maxHeaderBytes: 256,
  header: z.strictObject({
    version: z.literal(2),
    converter: z.enum(['powerpoint', 'libreoffice']),
    sizeBytes: wholeNumber(1, MAX_PDF_BYTES),
    hasMissingLinks: z.boolean(),
  }),
  configInvalid: 'converted_presentations_config_invalid',
};

export function createConvertedPresentations(getRoot = () => files.join(PATHS.USER_DATA_DIR(), ROOT_NAME)) {
  const cache = createFileCache(KIND, { getRoot, maxBytes: MAX_BYTES, maxEntryBytes: MAX_PDF_BYTES });

  return {
    /** Returns the cached PDF, or the one that `convert` creates. */
    async resolve<Pdf extends ConvertedPdf>(
      sourceSha256: string,
      convert: () => Promise<Pdf>,
    ): Promise<ConvertedPdf | Pdf> {
      const stored = await cache.read(sourceSha256);
      if (stored) {
        const { converter, hasMissingLinks } = stored.header;
        return { buffer: stored.body, converter, hasMissingLinks };
      }
      const made = await convert();
      const { converter, fallbackReason, hasMissingLinks } = made;
      // Don't cache the result if PowerPoint has failed: it shows a presentation most accurately, and the next attempt
      // may succeed.
      if (fallbackReason && fallbackReason !== 'drawing_ppt_powerpoint_unavailable') return made;
      const body = bytesOf(made.buffer) ?? new Uint8Array();
      await cache.write(sourceSha256, {
        header: { version: 2, converter, sizeBytes: body.length, hasMissingLinks },
        body,
      });
      return made;
    },
  };
}
