/** Converts the images of drawing documents to one format and names each file after its content. */
import type { Metadata } from 'sharp';
import type { DrawingOverlayMediaEntry } from '../../../shared/drawing/overlayMedia.ts';
import { type DecodedPicture, decodeSourceBuffer } from '../../../shared/drawing/sourcePictures.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { MAX_IMPORTED_IMAGE_BYTES } from '../../../shared/limits.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { imageWork, loadImageLibrary } from '../file/assets/images/imageLibrary.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';
import { drawingDocumentAssetPath } from './drawingPaths.ts';
import { validateDecodedImage } from './validateDecodedImage.ts';

export const MAX_DRAWING_IMAGE_INPUT_BYTES = MAX_IMPORTED_IMAGE_BYTES;
export const MAX_DRAWING_IMAGE_INPUT_PIXELS = 160_000_000;
export const DRAWING_IMAGE_LONG_EDGE = 4096;

/** More effort would take twice as long and save only 4 percent of the file. */
const WEBP = { quality: 90, alphaQuality: 100, effort: 2 };
const FORMATS: readonly unknown[] = ['png', 'jpeg', 'webp'];

export interface NormalizedImage {
  media: DrawingOverlayMediaEntry;
  buffer: Uint8Array;
}

/** Returns the image upright, with at most 4096 pixels on its longer side, as WebP without metadata. */
export async function normalizeDrawingImageBuffer(bytes: Uint8Array | null | undefined): Promise<NormalizedImage> {
  if (!bytes?.length) throw codedError('drawing_document_source_empty');
  if (bytes.length > MAX_DRAWING_IMAGE_INPUT_BYTES) throw codedError('drawing_document_source_safety_limit_exceeded');
  const { data, width, height } = await encodePicture(bytes).catch((cause) => {
    throw codeOf(cause)?.startsWith('drawing_document_')
      ? cause
      : codedError('drawing_document_source_decode_failed', { cause });
  });
  return { media: await sourceMedia(decodeSourceBuffer(data), { width, height }), buffer: data };
}

export async function mediaIdForBuffer(bytes: Uint8Array): Promise<string> {
  return `media_${(await sha256Of(bytes)).slice(0, 32)}`;
}

export async function sourceMedia(
  { bytes, mimeType, extension }: DecodedPicture,
  { width, height }: { width: number; height: number },
): Promise<DrawingOverlayMediaEntry> {
  const id = await mediaIdForBuffer(bytes);
  return { id, fileName: `${id}.${extension}`, mimeType, extension, width, height };
}

/** Throws for the first image whose file does not match the document's list. */
export async function validateStoredMediaFiles({
  documentId,
  mediaEntries,
  localFiles,
  rootDir,
}: {
  documentId: string;
  mediaEntries: readonly DrawingOverlayMediaEntry[];
  localFiles: Pick<LocalFileStorage, 'exists' | 'readFile'>;
  rootDir: string;
}): Promise<void> {
  for (const entry of mediaEntries) {
    const file = drawingDocumentAssetPath(documentId, entry.fileName, rootDir);
    if (!(await localFiles.exists(file))) throw codedError('drawing_document_media_file_missing');
    const picture = decodeSourceBuffer(await localFiles.readFile(file));
    const stored = await sourceMedia(picture, await validateDecodedImage(picture));
    const isSame = (Object.keys(stored) as (keyof DrawingOverlayMediaEntry)[]).every(
      (key) => stored[key] === entry[key],
    );
    if (!isSame) throw codedError('drawing_document_media_integrity_failed');
  }
}

async function encodePicture(bytes: Uint8Array) {
  const openImage = await loadImageLibrary();
  const image = openImage(bytes, {
    failOn: 'error',
    limitInputPixels: MAX_DRAWING_IMAGE_INPUT_PIXELS,
    sequentialRead: true,
  });
  const source = await image.metadata();
  if (!FORMATS.includes(source.format)) throw codedError('drawing_document_source_type_unsupported');
  image
    .autoOrient()
    .resize({
      width: DRAWING_IMAGE_LONG_EDGE,
      height: DRAWING_IMAGE_LONG_EDGE,
      fit: 'inside',
      withoutEnlargement: true,
    })
    .webp({ ...WEBP, smartSubsample: !hasReducedColors(bytes, source) });
  const { data, info } = await imageWork.run(() => image.toBuffer({ resolveWithObject: true }));
  return { data, width: info.width, height: info.height };
}

/**
 * Returns whether the colors of the source have half its resolution, as in most photos. "Smart" subsampling keeps thin
 * colored lines sharp, but takes 80 percent of the time, and these images have already lost them.
 */
function hasReducedColors(bytes: Uint8Array, { format, chromaSubsampling }: Metadata): boolean {
  const isLossyWebp = () => !Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).includes('VP8L');
  return format === 'webp' ? isLossyWebp() : chromaSubsampling === '4:2:0';
}
