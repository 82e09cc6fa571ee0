/** Copies the documents of cards that are pasted in another project. */
import { z } from 'zod';
import type { CardDocumentsAnswer } from '../../../shared/channels/itemCopy.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { forgetSlideLists, sendSlideChanges } from '../drawing/drawingDocuments.ts';
import { isOfficeFileEdited, uploadOfficeSaves } from '../office/officeFileSession.ts';
import { callItemProcedure, linkToUnsyncedFiles } from './boardItems.ts';

const id = z.string().min(1).max(200);
const documents = {
  expectedUserId: id,
  documentIds: z.array(id).min(1).max(5000),
  sourceBoardId: id,
  targetBoardId: id,
};
const newIds = z.record(id, id);
const copyRequest = z.strictObject({
  ...documents,
  key: id,
  cutDocumentIds: z.array(id),
  newNodeIds: newIds.optional(),
});
const trashRequest = z.strictObject({ ...documents, cutNodeIds: z.array(id) });
const filesRequest = z.strictObject({
  expectedUserId: id,
  boardId: id,
  assetIds: z.array(id),
  imageDocumentIds: z.array(id),
});

type Failure = { success: false; error: string };

const INVALID: Failure = { success: false, error: 'item_copy_input_invalid' };
const ACCOUNT_CHANGED: Failure = { success: false, error: 'project_write_account_changed' };

export async function copyCardDocuments(sent: unknown): Promise<CardDocumentsAnswer> {
  const { data: request } = copyRequest.safeParse(sent);
  if (!request) return INVALID;
  const { documentIds, cutDocumentIds, sourceBoardId, targetBoardId, expectedUserId, key, newNodeIds } = request;
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  // The editor would keep saving to the original, whose card is gone, and the pasted card would never show these edits.
  if (cutDocumentIds.some(isOfficeFileEdited)) return { success: false, error: 'office_file_open_here' };
  const slides = documentIds.filter((documentId) => documentId.startsWith('drawing_'));
  try {
    if (slides.length) await sendSlideChanges({ boardId: sourceBoardId, userId: expectedUserId, ids: slides });
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
  if (!(await uploadOfficeSaves(documentIds))) return { success: false, error: 'item_copy_unsent' };
  if (await linkToUnsyncedFiles(documentIds, targetBoardId)) return { success: false, error: 'item_copy_unsent' };
  const boards = { p_source_board_id: sourceBoardId, p_target_board_id: targetBoardId };
  const copy = {
    ...boards,
    p_document_ids: documentIds,
    p_cut_document_ids: cutDocumentIds,
    p_key: key,
    ...(newNodeIds && { p_new_node_ids: newNodeIds }),
  };
  const answer = await callItemProcedure('rpc_board_documents_copy', copy, 'item_copy_failed');
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  if (slides.length) await forgetSlideLists(targetBoardId);
  return answer.success ? { success: true, newIds: newIds.parse(answer.newIds) } : answer;
}

export async function keepSharedFiles(sent: unknown): Promise<{ success: true } | Failure> {
  const { data: request } = filesRequest.safeParse(sent);
  if (!request) return INVALID;
  const { expectedUserId, boardId, assetIds, imageDocumentIds } = request;
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  const files = { p_board_id: boardId, p_asset_ids: assetIds, p_image_document_ids: imageDocumentIds };
  const answer = await callItemProcedure('rpc_board_files_keep', files, 'item_copy_failed');
  return answer.success ? { success: true } : answer;
}

export async function trashCutDocuments(sent: unknown): Promise<{ success: true; slides: string[] } | Failure> {
  const { data: request } = trashRequest.safeParse(sent);
  if (!request) return INVALID;
  const { documentIds, sourceBoardId, targetBoardId, cutNodeIds, expectedUserId } = request;
  if (!isSignedIn(expectedUserId)) return ACCOUNT_CHANGED;
  const boards = { p_source_board_id: sourceBoardId, p_target_board_id: targetBoardId };
  const cut = { ...boards, p_document_ids: documentIds, p_cut_node_ids: cutNodeIds };
  const answer = await callItemProcedure('rpc_board_documents_trash_cut', cut, 'item_copy_failed');
  return answer.success ? { success: true, slides: z.array(id).parse(recordOf(answer).slides) } : answer;
}

function isSignedIn(userId: string): boolean {
  return authSessionProvider.captureAccountScope().userId === userId;
}
