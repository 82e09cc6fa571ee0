/** Converts the pictures of presentations to files that slides can store. */
import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import { ALLOWED_SOURCE_MIMES } from '../../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { prepareImage } from '../../../project/pictures/prepareImage.ts';

/** Vector images have no size in pixels. They are drawn large enough for print. */
const VECTOR_SIDE = 2_000;

/** Slides can only store PNG, JPEG and WebP, so other images are converted. */
export async function toStorableImage(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const kind = sniffImageKind(bytes);
  if (ALLOWED_SOURCE_MIMES.some((stored) => stored === kind)) return bytes;
  const file = new Blob([bytes], { type: kind ?? '' });
  const converted = await (kind === 'image/svg+xml' ? drawnVector(file) : prepareImage(file, 'convert'));
  if (!converted) throw codedError('drawing_document_source_decode_failed');
  return new Uint8Array(await converted.arrayBuffer());
}

async function drawnVector(file: Blob): Promise<Blob> {
  const address = URL.createObjectURL(file);
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    const scale = VECTOR_SIDE / Math.max(width, height, 1);
    const surface = new OffscreenCanvas(Math.max(1, width * scale), Math.max(1, height * scale));
    surface.getContext('2d')?.drawImage(image, 0, 0, surface.width, surface.height);
    return await surface.convertToBlob();
  } finally {
    URL.revokeObjectURL(address);
  }
}
