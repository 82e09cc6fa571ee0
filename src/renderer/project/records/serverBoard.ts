/** Reads board rows from the server, and creates rows and folders. */

import type { BoardRecord } from '../../../shared/board/records.ts';
import { hasBoardBodyFields } from '../../../shared/board/rows/boardBodyLoadState.ts';
import type { BoardCalls, BoardCreation } from '../../../shared/channels/board.ts';
import type { ProjectCalls, ReadBoardOptions } from '../../../shared/channels/project.ts';
import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, FolderId, ProjectId } from '../../../shared/ids.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import {
  type AccountScope,
  currentExpectedUserId,
  hasDesktopBridge,
  type InvokeMain,
  invokeMain,
  REMOTE_UNAVAILABLE,
} from '../../bridge/index.ts';

/**
 * `error` is filled when the call itself throws. The other two reasons describe an answer that did
 * arrive but can't be used.
 */
export type FetchedBoard =
  | { ok: true; board: BoardRecord }
  | { ok: false; reason: 'fetch_failed' | 'server_board_unavailable' | 'server_body_missing'; error?: string };

export interface FetchDependencies {
  invoke?: InvokeMain;
  /** Required for boards of other users and teams. */
  access?: Pick<ReadBoardOptions, 'allowShared' | 'allowTeam'>;
}

/** Reads the board from the server, never from the local copy, whose content can be older than its revision. */
export async function fetchServerBoard(
  boardId: ProjectId,
  { invoke = invokeMain, access = {} }: FetchDependencies,
  scope: AccountScope | null,
  canvasId: BoardId | null = null,
): Promise<FetchedBoard> {
  // Without a scope, null is sent as the expected user.
  const expectedUserId = scope?.userId ?? null;
  let answer: ProjectCalls['project:get-board-detail']['answer'];
  try {
    // `access` comes last and is empty by default, so boards of others are requested only if the
    // caller asks for them.
    const question = { boardId, expectedUserId, forceRemote: true, canvasId, ...access };
    answer = await invoke('project:get-board-detail', question);
  } catch (error) {
    // A failed call becomes a result, so callers can branch on `reason` instead of catching.
    return { ok: false, reason: 'fetch_failed', error: messageOf(error) };
  }
  // A refusal has no string `id` and fails the first check. The second one rejects a row with a
  // different id, whose content would otherwise be taken for this board's.
  if (!isBoardAnswer(answer) || answer.id !== boardId) return { ok: false, reason: 'server_board_unavailable' };
  // A row without content is reported as a failure, so that it isn't mistaken for an empty board.
  return hasBoardBodyFields(answer) ? { ok: true, board: answer } : { ok: false, reason: 'server_body_missing' };
}

/**
 * Missing input, a missing account and a missing bridge are returned as refusals, in this order. A
 * rejected `invoke` is not caught here and reaches the caller.
 */
export async function requestProjectCatalogEntry(
  {
    projectId: folderId,
    name,
    expectedUserId,
  }: { projectId?: FolderId; name?: string; expectedUserId?: string | null },
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<ProjectCalls['project:create-catalog']['answer']> {
  if (!folderId) return { success: false, error: 'missing projectId' };
  if (!name) return { success: false, error: 'missing project name' };
  // Null and undefined fall back to the current account. An empty string doesn't, and is refused
  // by the next check.
  const userId = expectedUserId ?? currentExpectedUserId();
  if (!userId) {
    return { success: false, source: 'account-mismatch', error: 'project_catalog_expected_user_required' };
  }
  if (!hasDesktopBridge()) return REMOTE_UNAVAILABLE;
  return invoke('project:create-catalog', { projectId: folderId, name, expectedUserId: userId });
}

/**
 * The input is partial, so the folder and the board id are checked at run time before anything is
 * sent.
 */
export async function requestBoardCreate(
  {
    projectId: folderId,
    board,
    recoveryCopy,
    assetReferenceClaims = null,
  }: Partial<Pick<BoardCreation, 'projectId' | 'board' | 'recoveryCopy' | 'assetReferenceClaims'>>,
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<BoardCalls['board:create']['answer']> {
  if (!folderId) return { success: false, error: 'missing projectId' };
  if (!board?.id) return { success: false, error: 'missing board.id' };
  if (!hasDesktopBridge()) return REMOTE_UNAVAILABLE;
  const expectedUserId = currentExpectedUserId();
  // `recoveryCopy` is sent only if it is exactly true. Otherwise false is spread, which adds no
  // key. `assetReferenceClaims` is sent in any case, as null by default.
  return invoke('board:create', {
    projectId: folderId,
    board,
    expectedUserId,
    assetReferenceClaims,
    ...(recoveryCopy === true && { recoveryCopy }),
  });
}

/**
 * Narrows the answer by its `id` alone, so a row without content also passes. `fetchServerBoard`
 * checks the content separately.
 */
function isBoardAnswer(answer: BoardRecord | ProjectRefusal | null): answer is BoardRecord {
  return isRecord(answer) && typeof answer.id === 'string';
}
