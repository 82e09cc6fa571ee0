/**
 * The hidden project of an account, for documents that belong to no other project. Project lists don't contain it, so
 * its id is stored on this computer.
 */
import type { ProjectId } from '../../../shared/ids.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';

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
