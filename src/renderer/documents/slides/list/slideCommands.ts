/** Creates, copies and deletes slides, for the project screen and for the workspace. */

import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { CopiedItem } from '../../../../shared/channels/itemCopy.ts';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import type { DrawingDocumentSummaryRow, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { freeCopyName } from '../../../../shared/records/texts.ts';
import { currentExpectedUserId, invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { openPage, openPageFromHere } from '../../../platform/pages/navigation.ts';
import { addToast, confirm } from '../../../ui/index.ts';
import { type CopyTarget, itemCopyRequest } from '../../items/itemCopies.ts';
import { describeSlideError } from '../errorTexts.ts';
import { waitForClosingSlides } from '../session/closingSlides.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';

export function openSlides(boardId: ProjectId, documentId: string, canvas: string | null = null): void {
  openPage('slides', { id: boardId, document: documentId, ...(canvas && { canvas }) });
}

export async function createBlankSlides(boardId: ProjectId): Promise<PublicDrawingDocument> {
  const { document } = await callDrawings('drawing-document:create', {
    documentSpace: drawingSpaceOf(boardId),
    boardId,
    title: i18n.t('markup:documents.untitled'),
    pageSetup: { preset: 'a4-landscape' },
  });
  return document;
}

/** Prevents a double click from creating two documents. */
const creations = createSingleFlight<void>();

export async function createSlides(boardId: ProjectId, canvas: string | null = null): Promise<void> {
  const openNext = openPageFromHere();
  await creations.run(boardId, async () => {
    const document = await createBlankSlides(boardId);
    openNext('slides', { id: boardId, document: document.id, ...(canvas && { canvas }) });
  });
}

/** Creates a full copy and opens it instead of the original. */
export async function saveSlidesAs(
  session: SlideSession,
  { boardId, canvas }: { boardId: ProjectId; canvas: string | null },
): Promise<void> {
  const openNext = openPageFromHere();
  if (!(await session.flush({ withPreview: true }))) throw codedError(session.store.getState().error ?? 'unsaved');
  const { document } = session.store.getState();
  if (!document) return;
  const copy = await callDrawings('drawing-document:create', {
    documentSpace: session.documentSpace,
    boardId,
    cloneDocumentFromId: session.id,
    title: await freeTitleOfCopy(boardId, document.title),
    activePageId: document.activePageId,
  });
  // The copy of the open page, where the user goes on working.
  const page = copy.document.activePageId;
  openNext('slides', { id: boardId, document: copy.document.id, page, ...(canvas && { canvas }) });
}

async function freeTitleOfCopy(boardId: ProjectId, title: string): Promise<string> {
  const request = { documentSpace: drawingSpaceOf(boardId), boardId };
  const taken = await callDrawings('drawing-document:list-summaries', request).then(
    ({ documents }) => documents.map((other) => other.title),
    () => [],
  );
  return freeCopyName(title, taken, (name) => i18n.t('markup:documents.copyOf', { name }));
}

/** Returns whether the slides were deleted. */
export async function deleteSlides(
  boardId: ProjectId,
  { id, title }: { id: string; title: string },
  { isConfirmed = false } = {},
): Promise<boolean> {
  const isAgreed =
    isConfirmed ||
    (await confirm({
      title: i18n.t('markup:documents.removeQuestion', { name: title }),
      message: i18n.t('markup:documents.removeDetail'),
      confirmLabel: i18n.t('markup:documents.remove'),
      danger: true,
    }));
  if (!isAgreed) return false;
  try {
    const place = { documentSpace: drawingSpaceOf(boardId), id };
    const { deleted, trashed } = await callDrawings('drawing-document:delete', { ...place, trash: true }).catch(
      async (error: unknown) => {
        // The server doesn't have their latest content. After any other error, the slides must stay.
        if (codeOf(error) !== 'drawing_document_not_restorable') throw error;
        return (await confirmFinalDelete(title)) ? callDrawings('drawing-document:delete', place) : NOT_DELETED;
      },
    );
    // Slides that are only on the server have no local copy to delete, so either answer is enough.
    return deleted || trashed;
  } catch (error) {
    console.warn('[slides] could not be deleted:', error);
    const message = `${i18n.t('markup:documents.removeFailed')} ${describeSlideError(error)}`;
    addToast({ type: 'error', message });
    return false;
  }
}

const NOT_DELETED = { deleted: false, trashed: false };

function confirmFinalDelete(name: string): Promise<boolean> {
  return confirm({
    title: i18n.t('markup:documents.removeFinalQuestion', { name }),
    message: i18n.t('markup:documents.removeFinalDetail'),
    confirmLabel: i18n.t('markup:documents.remove'),
    danger: true,
  });
}

export async function renameSlides(
  boardId: ProjectId,
  { id, serverOnly }: Pick<DrawingDocumentSummaryRow, 'id' | 'serverOnly'>,
  title: string,
): Promise<void> {
  const place = { documentSpace: drawingSpaceOf(boardId), id };
  // Slides that are only on the server are downloaded first. Only the next request asks who is editing them.
  if (serverOnly) await callDrawings('drawing-document:load', place);
  const { document } = await callDrawings('drawing-document:load', place);
  const { status } = await callDrawings('drawing-document:server-status', place);
  // The new name would not reach the server, but end up in a conflict copy.
  if (status.state === 'locked') throw codedError('markup_edit_locked');
  const editor = { ...place, editToken: crypto.randomUUID() };
  // If another window has the slides open, its next save would fail. So this throws if they are in use.
  await callDrawings('drawing-document:claim-edit', { ...editor, onlyIfFree: true });
  try {
    const change = { operation: 'update-document', expectedRevision: document.revision, title } as const;
    await callDrawings('drawing-document:save', { ...place, ...change });
  } finally {
    await callDrawings('drawing-document:release-edit', editor).catch(() => {}); // It expires when the window closes.
  }
}

/** Without a target, the copy is created in the same project. */
export async function copySlides(
  boardId: ProjectId,
  { id: itemId, title }: { id: string; title: string },
  target?: CopyTarget,
): Promise<CopiedItem> {
  const request = itemCopyRequest({
    kind: 'slides',
    itemId,
    sourceBoardId: boardId,
    targetBoardId: target?.id ?? boardId,
    title: target ? null : await freeTitleOfCopy(boardId, title),
    isTeam: drawingSpaceOf(boardId).kind === 'team',
    accountUserId: currentExpectedUserId() ?? null,
  });
  if (!request) throw codedError('item_copy_input_invalid');
  // The copy must contain the last edits, also if the user has left the slides a moment ago.
  await waitForClosingSlides(itemId);
  const answer = await invokeMain('item-copy:copy', request);
  if (!answer.success) throw codedError(answer.error);
  return answer.item;
}

export async function listDeletedSlides(boardId: ProjectId): Promise<readonly TrashedItem[]> {
  const answer = await invokeMain('item-trash:list', { boardIds: [boardId] });
  if (!answer.success) throw codedError(answer.error);
  return answer.items.filter(({ kind }) => kind === 'slides');
}

export async function restoreSlides({ id: itemId, boardId }: TrashedItem): Promise<void> {
  const fence = { documentSpace: drawingSpaceOf(boardId), expectedAccountUserId: currentExpectedUserId() ?? null };
  const answer = await invokeMain('item-trash:restore', { kind: 'slides', itemId, ...fence });
  if (!answer.success) throw codedError(answer.error);
}
