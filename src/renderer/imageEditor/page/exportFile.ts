/** Exports the document as a file on this computer. */
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { walkLayers } from '../../../shared/imageEditor/imageDocument.ts';
import { withoutPictureExtension } from '../../board/nodes/picture/pictureFiles.ts';
import { textOf } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { exportNameOf } from '../../project/exportNames.ts';
import { withSlowNotice } from '../../ui/slowNotice.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import { exportPsd } from '../document/psd/psdFiles.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { notifyEditor } from '../editor/notices.ts';

export type ExportKind = 'png' | 'jpeg' | 'psd';

const FILES = {
  png: { extension: 'png', mimeType: 'image/png' },
  jpeg: { extension: 'jpg', mimeType: 'image/jpeg' },
  psd: { extension: 'psd', mimeType: 'image/vnd.adobe.photoshop' },
} as const;

const JPEG_QUALITY = 0.95;

interface ExportOptions {
  name: string;
  boardId: ProjectId | null;
}

export async function exportFile(
  document: EditorDocument,
  kind: ExportKind,
  { name, boardId }: ExportOptions,
): Promise<void> {
  const { extension, mimeType } = FILES[kind];
  try {
    const file = await withSlowNotice(textOf('imageEditor:export.creating'), async () => {
      await document.idle();
      return kind === 'psd' ? exportPsd(document) : pictureFile(document, kind);
    });
    const source = { buffer: new Uint8Array(await file.arrayBuffer()) };
    const title = withoutPictureExtension(name);
    const defaultName = `${boardId ? exportNameOf(boardId, title) : title}.${extension}`;
    const saved = await saveDownload({ source, mimeType, defaultName });
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
    const hasText = [...walkLayers(document.state.getState().doc.layers)].some(({ type }) => type === 'text');
    if (saved.success && kind === 'psd' && hasText) notifyEditor('imageEditor:export.textsAsImages');
  } catch (error) {
    console.warn('[image editor] a file could not be saved:', messageOf(error));
    notifyEditor('imageEditor:export.failed', { type: 'error' });
  }
}

function pictureFile({ state, surfaces }: EditorDocument, kind: 'png' | 'jpeg'): Promise<Blob> {
  const picture = composeDocument(state.getState().doc, surfaces);
  if (kind === 'png') return picture.convertToBlob({ type: 'image/png' });
  // JPEG does not support transparency. Transparent pixels would become black.
  const opaque = createCanvas(picture.width, picture.height);
  const pen = penOf(opaque);
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, opaque.width, opaque.height);
  pen.drawImage(picture, 0, 0);
  return opaque.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY });
}
