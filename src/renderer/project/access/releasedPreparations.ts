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

interface AuthorityReceipt {
  accountUserId: string;
  boardId: string;
  projectId: string;
}

interface AuthorityChange<Reloaded> extends AuthorityReceipt {
  receipt: AuthorityReceipt | null;
  /** False after the dialog was closed or the board was opened again: its newer state must not be replaced. */
  isCurrent: () => boolean;
  reloadAccess: () => Promise<Reloaded>;
}

type AccessUpdate<Refreshed, Reloaded> = false | { ok: true; refreshResult: Refreshed; reloadResult: Reloaded };

/** Refreshes who may write to the board, and then reloads who has access. */
export function afterAuthorityReleased<Refreshed, Reloaded>({
  notifyAuthorityReleased,
  ...change
}: AuthorityChange<Reloaded> & { notifyAuthorityReleased: () => Promise<Refreshed> }) {
  return updateAccess(change, notifyAuthorityReleased);
}

/** The same if the server did not confirm the release, which may have succeeded anyway. */
export function afterAuthorityUncertain<Refreshed, Reloaded>({
  notifyAuthorityUncertain,
  ...change
}: AuthorityChange<Reloaded> & { notifyAuthorityUncertain: () => Promise<Refreshed> }) {
  return updateAccess(change, notifyAuthorityUncertain);
}

async function updateAccess<Refreshed, Reloaded>(
  { receipt, accountUserId, boardId, projectId, isCurrent, reloadAccess }: AuthorityChange<Reloaded>,
  refresh: () => Promise<Refreshed>,
): Promise<AccessUpdate<Refreshed, Reloaded>> {
  const isOfBoard = receipt?.boardId === boardId && receipt.projectId === projectId;
  if (!isOfBoard || receipt.accountUserId !== accountUserId || !isCurrent()) return false;
  const refreshResult = await refresh();
  if (!isCurrent()) return false;
  const reloadResult = await reloadAccess();
  return isCurrent() && { ok: true, refreshResult, reloadResult };
}

interface ShareModeReceipt {
  mutationKind?: string;
  sharingMode?: string | null;
  sharingStateVersion?: number | null;
  status?: string | null;
  boardRevision?: number | null;
}

/** Describes a change of the sharing mode. Without a receipt, the board counts as not shared. */
export function shareModeChange(
  accountUserId: string,
  boardId: string,
  projectId: string,
  receipt: ShareModeReceipt | null,
) {
  const { mutationKind = 'share-mode', sharingMode = null, sharingStateVersion = null, status = null } = receipt ?? {};
  return {
    accountUserId,
    boardId,
    projectId,
    mutationKind,
    sharingEnabled: sharingMode === 'shared',
    sharingMode,
    sharingStateVersion,
    status,
    ...(receipt?.boardRevision !== undefined && { revision: receipt.boardRevision }),
  };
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
