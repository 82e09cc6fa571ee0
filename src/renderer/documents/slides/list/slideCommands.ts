/** Slides come into being here, from the project screen as well as from the workspace. */
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { i18n } from '../../../locales/index.ts';
import { openPage, openPageFromHere } from '../../../platform/pages/navigation.ts';
import { addToast, confirm } from '../../../ui/index.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';

export function openSlides(boardId: string, documentId: string, canvas: string | null = null): void {
  openPage('slides', { id: boardId, document: documentId, ...(canvas && { canvas }) });
}

export async function createBlankSlides(boardId: string): Promise<PublicDrawingDocument> {
  const { document } = await askDrawings('drawing-document:create', {
    documentSpace: drawingSpaceOf(boardId),
    boardId,
    title: i18n.t('markup:documents.untitled'),
    pageSetup: { preset: 'a4-landscape' },
  });
  return document;
}

export async function createSlides(boardId: string, canvas: string | null = null): Promise<void> {
  const openNext = openPageFromHere();
  const document = await createBlankSlides(boardId);
  openNext('slides', { id: boardId, document: document.id, ...(canvas && { canvas }) });
}

/** A copy with everything in it, which is opened in place of the original. */
export async function saveSlidesAs(session: SlideSession, boardId: string): Promise<void> {
  if (!(await session.flush({ withPreview: true }))) throw codedError(session.store.getState().error ?? 'unsaved');
  const { document } = session.store.getState();
  if (!document) return;
  const openNext = openPageFromHere();
  const copy = await askDrawings('drawing-document:create', {
    documentSpace: session.documentSpace,
    boardId,
    cloneDocumentFromId: session.id,
    title: i18n.t('markup:documents.copyOf', { name: document.title }),
    activePageId: document.activePageId,
  });
  openNext('slides', { id: boardId, document: copy.document.id });
}

/** Answers whether they are gone. */
export async function deleteSlides(boardId: string, { id, title }: { id: string; title: string }): Promise<boolean> {
  const isAgreed = await confirm({
    title: i18n.t('markup:documents.removeQuestion', { name: title }),
    message: i18n.t('markup:documents.removeDetail'),
    confirmLabel: i18n.t('markup:documents.remove'),
    danger: true,
  });
  if (!isAgreed) return false;
  try {
    const place = { documentSpace: drawingSpaceOf(boardId), id };
    const { deleted } = await askDrawings('drawing-document:delete', { ...place, trash: true }).catch(() =>
      askDrawings('drawing-document:delete', place),
    );
    return deleted;
  } catch (error) {
    console.warn('[slides] could not be deleted:', error);
    addToast({ type: 'error', message: i18n.t('markup:documents.removeFailed') });
    return false;
  }
}
