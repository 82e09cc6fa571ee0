import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import { ALLOWED_SOURCE_MIMES } from '../../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';

/** Vector images have no size in pixels. They are drawn large enough for print. */
const VECTOR_SIDE = 2_000;

/** Slides can only store PNG, JPEG and WebP, so other images are converted to PNG. */
export async function toStorableImage(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const kind = sniffImageKind(bytes);
  if (ALLOWED_SOURCE_MIMES.some((stored) => stored === kind)) return bytes;
  const address = URL.createObjectURL(new Blob([bytes], { type: kind ?? '' }));
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    const scale = kind === 'image/svg+xml' ? VECTOR_SIDE / Math.max(width, height, 1) : 1;
    const surface = document.createElement('canvas');
    surface.width = Math.max(1, Math.round(width * scale));
    surface.height = Math.max(1, Math.round(height * scale));
    surface.getContext('2d')?.drawImage(image, 0, 0, surface.width, surface.height);
    const picture = await new Promise<Blob | null>((resolve) => surface.toBlob(resolve, 'image/png'));
    if (!picture) throw codedError('drawing_document_source_signature_invalid');
    return new Uint8Array(await picture.arrayBuffer());
  } finally {
    URL.revokeObjectURL(address);
  }
}
