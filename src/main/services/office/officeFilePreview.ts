/** Reads the preview image for the card of an office file from the file itself. */
import { MAX_OFFICE_PREVIEW_BYTES } from '../../../shared/limits.ts';
import type { OfficeFileKind } from '../../../shared/office/officeFiles.ts';
import { listParts, readPart } from './zipParts.ts';

const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const PICTURE_NAMES: Partial<Record<OfficeFileKind, RegExp>> = {
  hwpx: /^preview\/prvimage\.(png|jpe?g)$/i,
  pptx: /^docprops\/thumbnail\.(png|jpe?g)$/i,
};

export interface PreviewDrawers {
  /** Renders the first sheet of an xlsx file. */
  sheetPreview?: (bytes: Uint8Array) => Promise<Uint8Array | null>;
  jpegToPng?: (jpeg: Uint8Array) => Promise<Uint8Array>;
}

export type ReadPreview = (kind: OfficeFileKind, bytes: Uint8Array) => Promise<Uint8Array | null>;

/** Returns a PNG, or null if there is no usable image. Never throws, because saving the file is more important. */
export async function readOfficeFilePreview(
  kind: OfficeFileKind,
  bytes: Uint8Array,
  { sheetPreview, jpegToPng }: PreviewDrawers = {},
): Promise<Uint8Array | null> {
  try {
    if (kind === 'xlsx') return pngOrNull((await sheetPreview?.(bytes)) ?? null);
    const name = PICTURE_NAMES[kind];
    const part = name && listParts(bytes)?.find((entry) => name.test(entry.name));
    const picture = part && readPart(bytes, part, MAX_OFFICE_PREVIEW_BYTES);
    if (!picture) return null;
    // Hangul also stores JPEG images under the name of a PNG file.
    return pngOrNull(isJpeg(picture) ? ((await jpegToPng?.(picture)) ?? null) : picture);
  } catch (error) {
    console.warn('[office-files] no card picture:', error);
    return null;
  }
}

function isJpeg([first, second]: Uint8Array): boolean {
  return first === 0xff && second === 0xd8;
}

function pngOrNull(picture: Uint8Array | null): Uint8Array | null {
  const isPng = picture && PNG.equals(picture.subarray(0, PNG.length));
  return isPng && picture.length <= MAX_OFFICE_PREVIEW_BYTES ? picture : null;
}
