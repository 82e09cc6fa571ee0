/** Copies the documents of cards that are pasted in another project. */
import { z } from 'zod';
import type { CardDocuments, CardDocumentsAnswer } from '../../../shared/channels/itemCopy.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { forgetSlideLists, sendSlideChanges } from '../drawing/drawingDocuments.ts';
import { uploadOfficeSaves } from '../office/officeFileSession.ts';
import { callItemProcedure, linkToUnsyncedFiles } from './boardItems.ts';

/**
 * The text is not trimmed, unlike the ids in `copyItem`, so spaces count towards the length.
 */
const id = z.string().min(1).max(200);
const documents = {
  expectedUserId: id,
  documentIds: z.array(id).min(1).max(5000),
  sourceBoardId: id,
  targetBoardId: id,
};
/**
 * Checks two maps: the node ids that the caller may send, and the new ids in the server's answer.
 */
const newIds = z.record(id, id);
const copyRequest = z.strictObject({
  ...documents,
  key: id,
  newNodeIds: newIds.optional(),
});
/**
 * Both lists may be empty here, whereas a copy request needs at least one document.
 */
const filesRequest = z.strictObject({
  expectedUserId: id,
  boardId: id,
  assetIds: z.array(id),
  imageDocumentIds: z.array(id),
});

type Failure = { success: false; error: string };

const INVALID: Failure = { success: false, error: 'item_copy_input_invalid' };
const ACCOUNT_CHANGED: Failure = { success: false, error: 'project_write_account_changed' };

/**
 * Local changes must reach the server before it copies, because the procedure gets only ids, not
 * contents. Each step before the procedure can end the copy with a refusal.
 */
export async function copyCardDocuments(sent: unknown): Promise<CardDocumentsAnswer> {
  const { data: request } = copyRequest.safeParse(sent);
  if (!request) return INVALID;
  const { documentIds, sourceBoardId, targetBoardId, expectedUserId, key, newNodeIds } = request;
  // The request names the account it was made for. If another one is signed in by now, nothing is
  // sent.
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  const failure = await sendChanges(request);
  if (failure) return failure;
  // `sendChanges` covers the listed documents themselves. This covers office files that the listed
  // pages merely link to.
  if (await linkToUnsyncedFiles(documentIds, targetBoardId)) return { success: false, error: 'item_copy_unsent' };
  const boards = { p_source_board_id: sourceBoardId, p_target_board_id: targetBoardId };
  const copy = {
    ...boards,
    p_document_ids: documentIds,
    p_key: key,
    ...(newNodeIds && { p_new_node_ids: newNodeIds }),
  };
  const answer = await callItemProcedure('rpc_board_documents_copy', copy, 'item_copy_failed');
  // The account may have changed during the waits above. The server may have made the copies by
  // then, so this refusal doesn't mean that none exist.
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  // Runs before the answer is examined, so the lists are also forgotten when the procedure
  // refuses.
  if (documentIds.some(areSlides)) await forgetSlideLists(targetBoardId);
  // `parse` throws if the server's map contains anything but valid ids. An empty map passes.
  return answer.success ? { success: true, newIds: newIds.parse(answer.newIds) } : answer;
}

/**
 * Sends no local changes first, unlike `copyCardDocuments`. The procedure receives just the ids of
 * the project, the assets and the image documents.
 */
export async function keepSharedFiles(sent: unknown): Promise<{ success: true } | Failure> {
  const { data: request } = filesRequest.safeParse(sent);
  if (!request) return INVALID;
  const { expectedUserId, boardId, assetIds, imageDocumentIds } = request;
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  const files = { p_board_id: boardId, p_asset_ids: assetIds, p_image_document_ids: imageDocumentIds };
  const answer = await callItemProcedure('rpc_board_files_keep', files, 'item_copy_failed');
  return answer.success ? { success: true } : answer;
}

/**
 * The id alone tells the kind: `drawing_a` is slides, `page_1` is not.
 */
const areSlides = (documentId: string) => documentId.startsWith('drawing_');

/** Sends the changes of slides and office files that the server doesn't have yet. */
async function sendChanges({
  documentIds,
  sourceBoardId: boardId,
  expectedUserId: userId,
}: Pick<CardDocuments, 'documentIds' | 'sourceBoardId' | 'expectedUserId'>): Promise<Failure | null> {
  const ids = documentIds.filter(areSlides);
  try {
    if (ids.length) await sendSlideChanges({ boardId, userId, ids });
  } catch (error) {
    // An error thrown while sending slides becomes a refusal, so the caller can return it like the
    // others.
    return { success: false, error: messageOf(error) };
  }
  // Receives all the ids, not only those of office files, and runs even if there are no slides.
  return (await uploadOfficeSaves(documentIds)) ? null : { success: false, error: 'item_copy_unsent' };
}

function isSignedIn(userId: string): boolean {
  return authSessionProvider.captureAccountScope().userId === userId;
}
