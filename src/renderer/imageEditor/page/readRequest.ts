/** Creates a document from the file or picture that the user wants to open. */
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { IMAGE_DOC_MAX_SIDE } from '../../../shared/imageEditor/imageDocument.ts';
import { nameWithoutExtension } from '../../../shared/records/texts.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { i18n } from '../../locales/index.ts';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import type { SurfaceTriple } from '../document/editorDocument.ts';
import { importPsd, isPsdFile } from '../document/psd/psdFiles.ts';
import type { PsdLosses } from '../document/psd/psdToImageDocument.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import type { OpenRequest } from './openRequests.ts';
import { readBitmap } from './readBitmap.ts';

export interface NewContent {
  doc: ImageDocument;
  canvases: readonly SurfaceTriple[];
  name: string;
  /** New nodes are placed beside this node. */
  besideNodeId: string | null;
  /** The features that were lost during an import. */
  left: (PsdLosses & { scale: number }) | null;
}

/** Rejects with "psd_unreadable", "psd_too_large" or "image_unreadable". */
export async function readRequest(
  request: OpenRequest,
  onProgress?: (done: number, total: number) => void,
): Promise<NewContent> {
  const plain = { besideNodeId: null, left: null };
  if (request.kind === 'new') {
    const { background, ...size } = request.document;
    const backgroundName = i18n.t('imageEditor:layers.backgroundName');
    return { ...plain, ...createNewImageDocument(size, background, { backgroundName }), name: '' };
  }
  if (request.kind === 'picture') {
    const { assetId, boardId, name, nodeId } = request.picture;
    const file = await readPictureFile(assetsOfBoard(boardId), assetId);
    return { ...plain, ...(await documentOf(file, name)), name, besideNodeId: nodeId };
  }
  const { file } = request;
  const name = nameWithoutExtension(file.name);
  if (!isPsdFile(file)) return { ...plain, ...(await documentOf(file, name)), name };
  const untitled = i18n.t('imageEditor:layers.untitled');
  const { doc, canvases, left, scale } = await importPsd(file, { untitled, onProgress });
  const isWhole = Object.values(left).every((count) => count === 0) && scale === 1;
  return { ...plain, doc, canvases, name, left: isWhole ? null : { ...left, scale } };
}

/** Creates a document whose only layer is this picture. */
async function documentOf(file: Blob, name: string): Promise<Pick<NewContent, 'doc' | 'canvases'>> {
  const bitmap = await readBitmap(file);
  const scale = Math.min(1, IMAGE_DOC_MAX_SIDE / Math.max(bitmap.width, bitmap.height));
  const size = { width: Math.round(bitmap.width * scale), height: Math.round(bitmap.height * scale) };
  const canvas = createCanvas(size.width, size.height);
  penOf(canvas).drawImage(bitmap, 0, 0, size.width, size.height);
  bitmap.close();
  const layer = createRasterLayer(name || i18n.t('imageEditor:layers.backgroundName'), { x: 0, y: 0, ...size });
  const { doc } = createNewImageDocument(size, 'transparent');
  return { doc: { ...doc, layers: [layer], activeLayerId: layer.id }, canvases: [[layer.id, 'canvas', canvas]] };
}
