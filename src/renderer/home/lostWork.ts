/** Unsent changes of boards, documents and edited images that the account can't open any more. */
import type { UnsentDrawingDocument } from '../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import type { ProjectId } from '../../shared/ids.ts';
import type { ImageEditorDraftSummary } from '../../shared/imageEditor/draft.ts';
import { ownTitle } from '../../shared/records/untitled.ts';
import { currentExpectedUserId, invokeMain } from '../bridge/index.ts';
import { createProjectForCopy } from '../documents/items/projectForCopy.ts';
import { waitForClosingSlides } from '../documents/slides/session/closingSlides.ts';
import { confirmDiscard } from '../platform/drafts/confirmDiscard.ts';
import { listLostDrafts } from '../platform/drafts/draftSenders.ts';
import { openPageFromHere } from '../platform/pages/navigation.ts';
import { isHomeProject } from '../project/access/homeProject.ts';
import { projects } from '../project/index.ts';
import { listLostEdits } from '../project/live/lostEdits.ts';
import { removeUnsentEdits } from '../project/live/unsentEdits.ts';
import { attempt, saveLostEdits } from './project/boardCommands.ts';

export interface LostWork {
  id: string;
  /** Empty if the user has not chosen one, or if it is not known any more. */
  name: string;
  save(): Promise<void>;
  discard(): Promise<void>;
}

export async function listLostWork(): Promise<LostWork[]> {
  const userId = currentExpectedUserId();
  if (!userId) return [];
  const [boards, documents, slides, images] = await Promise.all([
    listLostEdits(),
    listLostDrafts(userId),
    listLostSlides(userId),
    listLostImages(userId),
  ]);
  return [
    ...boards.map((edits) => ({
      id: edits.canvasId,
      name: edits.projectName,
      save: () => saveLostEdits(edits),
      discard: () => discard(() => removeUnsentEdits(userId, edits.boardId, edits.canvasId)),
    })),
    ...documents.map((draft) => ({
      id: draft.documentId,
      name: ownTitle(draft.title),
      save: () =>
        saveDocument({ id: draft.documentId, title: draft.title }, (id) => draft.copyTo(id).then(draft.remove)),
      discard: () => discard(draft.remove),
    })),
    ...slides.map(({ id, title, documentSpace }) => {
      const remove = async (targetBoardId?: ProjectId) => {
        const request = { id, documentSpace, targetBoardId, expectedAccountUserId: userId };
        const answer = await invokeMain('drawing-document:remove-unsent', request);
        if (!answer.ok) throw codedError(answer.error);
      };
      return {
        id,
        name: ownTitle(title),
        save: () => saveDocument({ id, title }, remove),
        discard: () => discard(remove),
      };
    }),
    ...images.map(({ docId, fileName }) => ({
      id: docId,
      name: fileName,
      save: () =>
        saveDocument({ id: docId, title: fileName }, async (projectId) => {
          const { saveInOtherProject } = await import('../imageEditor/page/useDocumentSession.ts');
          await saveInOtherProject(docId, fileName, projectId);
        }),
      discard: () =>
        discard(async () => {
          const answer = await invokeMain('image-editor-draft:discard', { docId, expectedAccountUserId: userId });
          if (!answer.ok) throw codedError(answer.error);
        }),
    })),
  ];
}

async function listLostSlides(userId: string): Promise<UnsentDrawingDocument[]> {
  // Somebody who loses access while editing slides is brought here before the last edits have been saved.
  await waitForClosingSlides();
  const answer = await invokeMain('drawing-document:list-unsent', { expectedAccountUserId: userId });
  if (!answer.ok) return [];
  return answer.documents.filter(({ boardId }) => !isHomeProject(boardId) && projects.isDeleted(boardId));
}

async function listLostImages(userId: string): Promise<readonly ImageEditorDraftSummary[]> {
  const answer = await invokeMain('image-editor-draft:list', { expectedAccountUserId: userId });
  if (!answer.ok) return [];
  return answer.drafts.filter(({ boardId }) => boardId && !isHomeProject(boardId) && projects.isDeleted(boardId));
}

/** Creates a project for the document. */
async function saveDocument(
  document: { id: string; title: string },
  saveTo: (id: ProjectId) => Promise<void>,
): Promise<void> {
  const openNext = openPageFromHere();
  await attempt(async () => {
    const id = await createProjectForCopy(document);
    await saveTo(id);
    openNext('project', { id });
  });
}

async function discard(remove: () => Promise<void>): Promise<void> {
  if (await confirmDiscard()) await attempt(remove);
}
