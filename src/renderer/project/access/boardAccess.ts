/** Reads from the server who has access to one of the account's own boards. */

import { isBoundedId } from '../../../shared/board/content/recordRules.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { BoardShareAccessReceipt } from '../../../shared/channels/boardShare.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { confirmed } from '../actions/actionParts.ts';

export interface BoardScope {
  userId: string;
  boardId: ProjectId;
  projectId: FolderId;
  revision: number;
}

/**
 * An answer that can be acted on: the state version is never null here, so callers can send it
 * back as the expected version.
 */
export type BoardAccess = BoardShareAccessReceipt & { status: 'ready'; sharingStateVersion: number };

export type ScopeChangeProof =
  { success: true; observedProjectId: string; observedRevision: number } | { success: false; code: string };

/**
 * Counts the first read too, so a changed scope is followed up at most twice.
 */
const MOST_READS = 3;

/** Retries with the new folder and revision if the board was moved or saved in the meantime. */
export async function readBoardAccess(
  invoke: InvokeMain,
  { userId: expectedUserId, boardId, ...scope }: BoardScope,
): Promise<BoardAccess> {
  // Only the folder and the revision change between reads. The user and the board stay those of
  // the caller.
  let { projectId: expectedProjectId, revision: expectedRevision } = scope;
  for (let read = 1; read <= MOST_READS; read += 1) {
    const receipt = confirmed(
      await invoke('board-share:get-access', { expectedUserId, boardId, expectedProjectId, expectedRevision }),
    );
    const { status, sharingStateVersion } = receipt;
    // The two narrowed constants are written over the receipt's own fields, because spreading the
    // receipt alone would keep their wider types.
    if (status === 'ready' && sharingStateVersion !== null) return { ...receipt, status, sharingStateVersion };
    // A ready answer gets here only without a state version. Any other status except
    // `scope_changed` becomes the error code itself.
    if (status !== 'scope_changed') throw codedError(status === 'ready' ? 'board_share_access_unavailable' : status);
    // If revision 7 was expected and the answer names the same folder with revision 9, the next
    // read expects 9. An answer that repeats folder and revision throws, so the same question
    // isn't asked again.
    const proof = checkScopeChangeReceipt({ boardId, expectedProjectId, expectedRevision, receipt });
    if (!proof.success) throw codedError(proof.code);
    expectedProjectId = proof.observedProjectId;
    expectedRevision = proof.observedRevision;
  }
  // Reached when the last permitted read also reported a change that was proven.
  throw codedError('scope_changed');
}

/** Returns the current folder and revision if the answer proves that the board was moved or saved. */
export function checkScopeChangeReceipt({
  boardId,
  expectedProjectId,
  expectedRevision,
  receipt,
}: {
  boardId: ProjectId;
  expectedProjectId: string;
  expectedRevision: unknown;
  receipt: LooseRecord | BoardShareAccessReceipt;
}): ScopeChangeProof {
  const { status, projectId, boardRevision } = receipt;
  const expected = normalizeBoardRevision(expectedRevision);
  const observedRevision = normalizeBoardRevision(boardRevision);
  // An empty board or folder id fails here, even if the receipt repeats the empty board id.
  const isOfBoard = Boolean(boardId && expectedProjectId) && receipt.boardId === boardId;
  const isKnown = status === 'ready' || status === 'scope_changed';
  if (!isOfBoard || !isKnown || expected === null || observedRevision === null || !isBoundedId(projectId)) {
    return { success: false, code: 'scope-change-receipt-invalid' };
  }
  // A ready answer may show another revision, but not another folder.
  if (status === 'ready' && projectId !== expectedProjectId) {
    return { success: false, code: 'scope-change-ready-project-mismatch' };
  }
  // One difference is enough: a new folder with the old revision counts, and so does a new
  // revision in the old folder.
  if (projectId === expectedProjectId && observedRevision === expected) {
    return { success: false, code: 'scope-change-unproven' };
  }
  return { success: true, observedProjectId: projectId, observedRevision };
}
