import type { BoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { AccountScope, InvokeMain } from '../../bridge/index.ts';
import { fetchServerBoard } from '../records/serverBoard.ts';
import type { ServerAnswer } from './opening.ts';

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
