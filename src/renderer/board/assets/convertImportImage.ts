import { codeOf } from '../../../shared/errors/codedError.ts';

export interface ConvertedImage {
  ok: boolean;
  bytes?: Uint8Array<ArrayBuffer>;
  mimeType?: string;
  fileExt?: string;
  code?: string;
}

type ImageConverter = (bytes: Uint8Array<ArrayBuffer>, target: string) => Promise<ConvertedImage>;

const FAILED = 'import_image_failed';

/** Converts an image that the user has picked into a format that the target can show. */
export async function convertImportImage(
  file: File,
  target: string,
  convert: ImageConverter,
): Promise<{ success: true; file: File } | { success: false; error: string }> {
  try {
    const { ok, bytes, mimeType, fileExt, code } = await convert(new Uint8Array(await file.arrayBuffer()), target);
    if (!ok || !bytes || !mimeType || !fileExt) return { success: false, error: code ?? FAILED };
    const name = `${file.name.replace(/\.[^.]*$/, '')}.${fileExt}`;
    return { success: true, file: new File([bytes], name, { type: mimeType, lastModified: file.lastModified }) };
  } catch (error) {
    console.warn('[board] an image could not be converted:', codeOf(error));
    return { success: false, error: FAILED };
  }
}
