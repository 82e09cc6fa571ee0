/** What follows when the server has released a board that was being prepared for sharing. */
import type { AccountScope } from '../../bridge/index.ts';

export interface PreparationOperation {
  phase: string;
  operationId: string;
  projectId: string;
  boardRevision: number;
}

export interface ReleasedPreparationAuthority {
  accountUserId: string;
  boardId: string;
  operationId: string;
  phase: string;
  projectId: string;
  revision: number;
}

/** The server has stopped working on these. */
const RELEASABLE_PHASES = ['failed', 'unavailable'];

/** Returns null if there was nothing to release, or if the server did not confirm it. */
export async function releasedPreparationAuthority(
  accountUserId: string,
  boardId: string,
  { phase, operationId, projectId, boardRevision: revision }: PreparationOperation,
  release: (accountUserId: string, boardId: string, operationId: string) => Promise<boolean>,
): Promise<ReleasedPreparationAuthority | null> {
  if (!RELEASABLE_PHASES.includes(phase) || !operationId.trim() || !projectId.trim()) return null;
  if (!Number.isInteger(revision) || revision < 0) return null;
  if (!(await release(accountUserId, boardId, operationId))) return null;
  return Object.freeze({ accountUserId, boardId, operationId, phase, projectId, revision });
}

/**
 * Refreshes who may write to the board, and then reloads who has access. Returns false if the dialog was closed or the
 * board opened again meanwhile: its newer state must not be replaced.
 */
export async function afterAuthorityReleased<Refreshed, Reloaded>({
  isCurrent,
  notifyAuthorityReleased,
  reloadAccess,
}: {
  isCurrent: () => boolean;
  notifyAuthorityReleased: () => Promise<Refreshed>;
  reloadAccess: () => Promise<Reloaded>;
}): Promise<false | { ok: true; refreshResult: Refreshed; reloadResult: Reloaded }> {
  if (!isCurrent()) return false;
  const refreshResult = await notifyAuthorityReleased();
  if (!isCurrent()) return false;
  const reloadResult = await reloadAccess();
  return isCurrent() && { ok: true, refreshResult, reloadResult };
}

interface BoardContext {
  accountScope: AccountScope;
  liveBoardId: string | null;
}

export function contextChange(before: BoardContext, after: BoardContext): 'account' | 'board' | null {
  const [old, current] = [before.accountScope, after.accountScope];
  if (old.userId !== current.userId || old.generation !== current.generation) return 'account';
  return before.liveBoardId === after.liveBoardId ? null : 'board';
}
