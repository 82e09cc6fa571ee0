/** The list of images in a document. Objects on its pages refer to them by id. */

import { codedError } from '../errors/codedError.ts';
import { MAX_SLIDES_IMAGES } from '../limits.ts';
import { recordOf, textOf } from '../records/looseValues.ts';
import { assertOverlayMediaId } from './drawingIds.ts';
import { normalizePositiveInteger } from './drawingValues.ts';
import {
  ALLOWED_SOURCE_MIMES,
  MAX_SOURCE_PIXELS,
  type SourceExtension,
  type SourceMime,
  sourceExtension,
} from './sourcePictures.ts';

export interface DrawingOverlayMediaEntry {
  id: string;
  /** The name of the file in the document's image folder. */
  fileName: string;
  mimeType: SourceMime;
  /**
   * Belongs to mimeType: an entry in which the two disagree is rejected.
   */
  extension: SourceExtension;
  width: number;
  height: number;
}

export function normalizeMultiPageMedia(media: unknown, maxItems = MAX_SLIDES_IMAGES): DrawingOverlayMediaEntry[] {
  // A value that isn't an array gets the same error code as a list that is too long. The length is
  // checked before any entry is read.
  if (!Array.isArray(media) || media.length > maxItems) throw codedError('drawing_document_media_limit_exceeded');
  // Shared by all entries of one call. An id is added only after its entry has passed every check,
  // so an entry never collides with itself.
  const seen = new Set<string>();
  return media.map((value) => {
    const entry = normalizeMediaEntry(recordOf(value), seen);
    seen.add(entry.id);
    return entry;
  });
}

function normalizeMediaEntry(
  value: Readonly<Record<string, unknown>>,
  seen: ReadonlySet<string>,
): DrawingOverlayMediaEntry {
  const id = assertOverlayMediaId(value.id);
  if (seen.has(id)) throw codedError('drawing_document_media_manifest_duplicate');
  // The type is matched in lower case, and the result is the constant from the list instead of the
  // given text.
  const mimeType = ALLOWED_SOURCE_MIMES.find((known) => known === textOf(value.mimeType).toLowerCase());
  const extension = mimeType && sourceExtension(mimeType);
  // An unknown type leaves `extension` undefined and fails here too. A PNG type listed with the
  // extension "jpg" is also rejected.
  if (!extension || textOf(value.extension).toLowerCase() !== extension) {
    throw codedError('drawing_document_media_type_invalid');
  }
  const width = normalizePositiveInteger(value.width, null);
  const height = normalizePositiveInteger(value.height, null);
  // Each side must be positive, and the product is limited as well, since two moderate sides can
  // still give too many pixels.
  if (!width || !height || width * height > MAX_SOURCE_PIXELS) {
    throw codedError('drawing_document_media_dimensions_invalid');
  }
  // The file name is built from the checked id and extension. A fileName in the input is ignored.
  return { id, fileName: `${id}.${extension}`, mimeType, extension, width, height };
}
