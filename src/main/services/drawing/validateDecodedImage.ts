/** Decodes an image completely before a drawing document stores it, because any part of the file may be damaged. */
import {
  type DecodedPicture,
  MAX_CANVAS_EDGE,
  MAX_SOURCE_PIXELS,
  sourceExtension,
} from '../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { imageWork, loadImageLibrary } from '../file/assets/images/imageLibrary.ts';

const DECODING = { failOn: 'error', limitInputPixels: MAX_SOURCE_PIXELS } as const;

/** Returns the size of the stored pixels, before applying the EXIF orientation. */
export async function validateDecodedImage({
  bytes,
  mimeType,
}: DecodedPicture): Promise<{ width: number; height: number }> {
  const { format, width = 0, height = 0 } = await decode(bytes);
  if (format !== (mimeType === 'image/jpeg' ? 'jpeg' : sourceExtension(mimeType))) {
    throw codedError('drawing_document_source_format_mismatch');
  }
  const isTooLong = width > MAX_CANVAS_EDGE || height > MAX_CANVAS_EDGE;
  if (!width || !height || isTooLong || width * height > MAX_SOURCE_PIXELS) {
    throw codedError('drawing_document_source_dimensions_invalid');
  }
  return { width, height };
}

async function decode(bytes: Uint8Array) {
  const openImage = await loadImageLibrary();
  try {
    const header = await openImage(bytes, DECODING).metadata();
    // Computing the statistics reads every pixel.
    await imageWork.run(() => openImage(bytes, DECODING).stats());
    return header;
  } catch (cause) {
    throw codedError('drawing_document_source_decode_failed', { cause });
  }
}
