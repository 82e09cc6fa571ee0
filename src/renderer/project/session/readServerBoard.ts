import type { BoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import {
  type AccountScope,
  captureAccountScope,
  type InvokeMain,
  invokeMain,
  isAccountScopeCurrent,
} from '../../bridge/index.ts';
import { fetchServerBoard } from '../records/serverBoard.ts';
import { canvasesOf, type ServerAnswer } from './opening.ts';

export interface BoardRequest {
  scope: AccountScope;
  /** Without it, or if it is deleted, the first canvas of the project is read. */
  canvasId?: BoardId | null;
  ownership?: BoardAuthority['ownership'];
}

/** Reads a board. Distinguishes a deleted row from a server that cannot be reached. */
export async function readServerBoard(
  invoke: InvokeMain,
  boardId: ProjectId,
  { scope, canvasId = null, ownership = 'owned' }: BoardRequest,
): Promise<ServerAnswer> {
  const access = {
    ...(ownership === 'shared' && { allowShared: true }),
    ...(ownership === 'team' && { allowTeam: true }),
  };
  const fetched = await fetchServerBoard(boardId, { invoke, access }, scope, canvasId);
  if (fetched.ok) return { kind: 'board', board: fetched.board };
  if (fetched.reason !== 'server_board_unavailable' || !scope.userId) return { kind: 'unreachable' };
  // A missing row may also mean that the request failed. The list of deleted rows proves that the server was reached.
  const request = { expectedUserId: scope.userId, boardIds: [boardId] };
  const proof = await invoke('project:list-deleted-board-ids', request).catch(() => null);
  return { kind: proof?.success ? 'gone' : 'unreachable' };
}

/**
 * Reads the project once for each of its boards, without those that can't be read. Don't use `canvasLists` for this: it
 * has no entry for a project whose boards were not opened in this window.
 */
export async function readAllServerBoards(
  invoke: InvokeMain,
  boardId: ProjectId,
  request: Omit<BoardRequest, 'canvasId'>,
): Promise<BoardRecord[]> {
  const first = await readServerBoard(invoke, boardId, request);
  if (first.kind !== 'board') return [];
  const others = canvasesOf(first.board).filter(({ id }) => id !== openBoardCanvasId(first.board));
  const answers = await Promise.all(
    others.map(({ id }) => readServerBoard(invoke, boardId, { ...request, canvasId: id })),
  );
  return [first, ...answers].flatMap((answer) => (answer.kind === 'board' ? [answer.board] : []));
}

/**
 * Returns the nodes of all boards of the project, or null if one can't be read or the account has changed meanwhile. With
 * `isPartial`, boards that can't be read are left out.
 */
export async function readAllNodes(
  boardId: ProjectId,
  isTeam = namesTeamBoard(boardId),
  { isPartial = false } = {},
): Promise<readonly BoardNode[] | null> {
  const scope = captureAccountScope();
  const boards = await readAllServerBoards(invokeMain, boardId, { scope, ownership: isTeam ? 'team' : 'shared' });
  const [first] = boards;
  const isComplete = first && boards.length >= canvasesOf(first).length;
  if (!first || !(isComplete || isPartial) || !isAccountScopeCurrent(scope)) return null;
  return boards.flatMap((board) => toBoardContent(board).nodes);
}
