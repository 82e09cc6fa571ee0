/**
 * Reads the images of a texture request and checks each against the size that the page states, so that nobody pays for
 * a job with the wrong image.
 */

import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import type { TextureRequest } from '../../../../shared/channels/ai.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { finiteNumberOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { orientedSizeOf, type Picture } from '../images/pictures.ts';
import { pictureBytes, stripDataUrlPrefix } from '../images/serverReadableAssets.ts';

/**
 * Checks the up to three images of a texture request before any of them is used. Each is decoded,
 * and its oriented size must equal the rounded size in its metadata. The selected crop is returned
 * as bytes, because it is saved as an asset later; the analysis and context images go on as base64
 * text without their data URL prefix. The caller's `ContextRule` decides whether a context image
 * must be there or must not. Problems found here are thrown as errors with status 400, not
 * returned.
 */
export interface TexturePictures {
  selected: Picture;
  analysis: SentPicture;
  context: SentPicture | null;
}

/** An image whose base64 text is passed on unchanged. */
export interface SentPicture {
  base64: string;
  mime: string;
}

export type ContextRule = 'required' | 'forbidden';

/** Throws if an image is missing or has another size than stated. */
export async function readTexturePictures(request: TextureRequest, rule: ContextRule): Promise<TexturePictures> {
  if (!request.sourceAssetId || !request.sourceNodeId) throw invalid('source_metadata_required');
  if (!textOf(request.selectedCropBase64)) throw invalid('texture_selected_crop_required');
  if (!textOf(request.analysisCropBase64)) throw invalid('texture_analysis_crop_required');
  const selected = await readSized(request.selectedCropBase64, request.selectedCropMetadata, 'texture_selected_crop');
  // The bytes are dropped here and for the context: decoding only proves the size, since the text
  // itself is sent.
  await readSized(request.analysisCropBase64, request.analysisCropMetadata, 'texture_analysis_crop');
  const hasContext = textOf(request.analysisContextBase64) !== '';
  if (rule === 'forbidden' && hasContext) {
    const message = 'Seamless Texture uses full-image analysis without duplicate context.';
    throw invalid('texture_analysis_context_not_allowed', message);
  }
  if (rule === 'required') {
    if (!hasContext) throw invalid('texture_analysis_context_required');
    await readSized(request.analysisContextBase64, request.analysisContextMetadata, 'texture_analysis_context');
  }
  return {
    selected: { data: selected, mime: mimeOf(request.selectedCropBase64, request.selectedCropMime) },
    analysis: sentPicture(request.analysisCropBase64, request.analysisCropMime),
    context: hasContext ? sentPicture(request.analysisContextBase64, request.analysisContextMime) : null,
  };
}

/**
 * The metadata is checked before the image is decoded, so a missing size is reported even if the
 * image is broken too. `name` becomes the start of the error codes, as in
 * `texture_analysis_crop_dimension_mismatch`.
 */
async function readSized(base64: unknown, metadata: unknown, name: string): Promise<Uint8Array> {
  const expected = sizeOf(recordOf(metadata).outputSize);
  if (!expected) throw invalid(`${name}_metadata_required`);
  const data = await pictureBytes(base64);
  const size = data && (await orientedSizeOf(data));
  if (!data || !size) throw invalid(`${name}_decode_failed`, name);
  if (size.width !== expected.width || size.height !== expected.height) {
    const [wanted, got] = [expected, size].map(({ width, height }) => `${width}x${height}`);
    throw invalid(`${name}_dimension_mismatch`, `${name}: expected ${wanted}, got ${got}`);
  }
  return data;
}

/**
 * Rounds the stated size to whole pixels, as a page may state fractions: 511.6 becomes 512. A
 * missing, zero or negative side gives null, which the caller reports as missing metadata.
 */
function sizeOf(value: unknown): PixelSize | null {
  const size = recordOf(value);
  const [width, height] = [finiteNumberOf(size.width) ?? 0, finiteNumberOf(size.height) ?? 0];
  return width > 0 && height > 0 ? { width: Math.round(width), height: Math.round(height) } : null;
}

function sentPicture(text: unknown, mime: unknown): SentPicture {
  return { base64: stripDataUrlPrefix(String(text)), mime: mimeOf(text, mime) };
}

/**
 * The type in a data URL wins over the stated one: `data:image/png;base64,...` with `image/jpeg`
 * gives `image/png`. Only the first 100 characters are looked at, so the long base64 text isn't
 * scanned.
 */
function mimeOf(text: unknown, mime: unknown): string {
  const [, named] = /^\s*data:([^;,]+)/i.exec(String(text).slice(0, 100)) ?? [];
  return named ?? (textOf(mime) || 'image/jpeg');
}

function invalid(code: string, message = code): Error {
  return codedError(code, { message, status: 400, statusCode: 400 });
}
