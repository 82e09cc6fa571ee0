import type { BoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { AccountScope, InvokeMain } from '../../bridge/index.ts';
import { fetchServerBoard } from '../records/serverBoard.ts';
import type { ServerAnswer } from './opening.ts';

export interface BoardRequest {
  scope: AccountScope;
  /** The first one of the project when left out, or when it is deleted. */
  canvasId?: string | null;
  ownership?: BoardAuthority['ownership'];
}

/** Reads a board, and tells a row that is gone from a server that cannot be asked. */
export async function readServerBoard(
  invoke: InvokeMain,
  boardId: string,
  { scope, canvasId = null, ownership = 'owned' }: BoardRequest,
): Promise<ServerAnswer> {
  const access = {
    ...(ownership === 'shared' && { allowShared: true }),
    ...(ownership === 'team' && { allowTeam: true }),
  };
  const fetched = await fetchServerBoard(boardId, { invoke, access }, scope, canvasId);
  if (fetched.ok) return { kind: 'board', board: fetched.board };
  if (fetched.reason !== 'server_board_unavailable' || !scope.userId) return { kind: 'unreachable' };
  // No row may also mean that nobody could be asked. Only an answer about deleted rows proves that the server was.
  const question = { expectedUserId: scope.userId, boardIds: [boardId] };
  const proof = await invoke('project:list-deleted-board-ids', question).catch(() => null);
  return { kind: proof?.success ? 'gone' : 'unreachable' };
}
