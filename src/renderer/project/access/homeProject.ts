/**
 * The hidden project of an account, for documents that belong to no other project. Project lists don't contain it, so
 * its id is stored on this computer.
 */
import type { ProjectId } from '../../../shared/ids.ts';
import { captureAccountScope, currentExpectedUserId, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';

const keyOf = (userId: string) => `sorn.homeProject.${userId}`;

export function rememberHomeProject(boardId: ProjectId): void {
  const userId = currentExpectedUserId();
  if (!userId) return;
  try {
    localStorage.setItem(keyOf(userId), boardId);
  } catch {
    // If the storage is full, its documents open as read-only after a restart.
  }
}

export function isHomeProject(boardId: ProjectId): boolean {
  const userId = currentExpectedUserId();
  return boardId !== '' && userId !== null && localStorage.getItem(keyOf(userId)) === boardId;
}

/**
 * Finds the home project among projects that are in no list. Without this, a computer would only know it after the list of
 * all documents was opened there.
 */
export async function findHomeProjectAmong(boardIds: readonly ProjectId[]): Promise<void> {
  const scope = captureAccountScope();
  const { userId } = scope;
  const unlisted = [...new Set(boardIds)].filter(Boolean);
  if (!userId || unlisted.length === 0 || localStorage.getItem(keyOf(userId))) return;
  const request = { expectedUserId: userId, boardIds: unlisted };
  const answer = await invokeMain('project:list-deleted-board-ids', request).catch(() => null);
  const [homeId] = answer?.success ? answer.hiddenBoardIds : [];
  if (homeId && isAccountScopeCurrent(scope)) rememberHomeProject(homeId);
}
