/** Small pictures of pages, so that lists and boards show documents without opening them. */
import { assertSourceSize } from '../../../shared/drawing/sourcePictures.ts';
import { imageWork, loadImageLibrary } from '../file/assets/images/imageLibrary.ts';
import { type LocalFileStorage, localFileStorageService } from '../storage/localFileStorageService.ts';
import { createDrawingFiles } from './drawingFiles.ts';
import { drawingDocumentPagePreviewPath, drawingDocumentPreviewPath } from './drawingPaths.ts';
import { decodeSourceDataUrl } from './sourceDataUrl.ts';

export const DRAWING_PREVIEW_MAX_EDGE = 512;
export const DRAWING_PREVIEW_WEBP_QUALITY = 80;
export const DRAWING_PREVIEW_MAX_PIXELS = 40_000_000;

/** A data URL or the bytes of a picture. */
export type PreviewSource = string | Uint8Array;

interface PreviewOptions {
  rootDir: string;
  localFiles?: LocalFileStorage;
}

/** Callers write the previews of one document one after another, so that the last one stays. */
export async function writeDrawingDocumentPagePreview(
  documentId: string,
  pageId: string,
  source: PreviewSource,
  options: PreviewOptions,
): Promise<void> {
  await writePreview(drawingDocumentPagePreviewPath(documentId, pageId, options.rootDir), source, options);
}

export async function writeDrawingDocumentPreview(
  documentId: string,
  source: PreviewSource,
  options: PreviewOptions,
): Promise<void> {
  await writePreview(drawingDocumentPreviewPath(documentId, options.rootDir), source, options);
}

async function writePreview(
  file: string,
  source: PreviewSource,
  { rootDir, localFiles = localFileStorageService }: PreviewOptions,
): Promise<void> {
  const bytes = typeof source === 'string' ? (await decodeSourceDataUrl(source)).bytes : source;
  assertSourceSize(bytes.length);
  await createDrawingFiles(localFiles, rootDir).write(file, await smallPicture(bytes));
}

async function smallPicture(bytes: Uint8Array): Promise<Uint8Array> {
  const openImage = await loadImageLibrary();
  const image = openImage(bytes, { limitInputPixels: DRAWING_PREVIEW_MAX_PIXELS })
    .autoOrient()
    .resize({
      width: DRAWING_PREVIEW_MAX_EDGE,
      height: DRAWING_PREVIEW_MAX_EDGE,
      fit: 'inside',
      withoutEnlargement: true,
    })
    .webp({ quality: DRAWING_PREVIEW_WEBP_QUALITY });
  return imageWork.run(() => image.toBuffer());
}
