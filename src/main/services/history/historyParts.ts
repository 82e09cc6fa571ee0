/** The services that the history operations use, and the account to which the history belongs. */
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { getDb } from '../../db/index.ts';
import { authSessionProvider, userIdOf } from '../../supabase/auth/authSessionProvider.ts';
import { accountClient, getUserScopedDataContext, type UserScopedDataContext } from '../../supabase/userDataClient.ts';
import { isHistoryWriteLeaseEnabled, runRemoteHistoryWrite } from './historyWriteLease.ts';
import { getLocalQuerySnapshot } from './local/historyList.ts';
import { createLocalHistory } from './local/historyTable.ts';
import { createHistoryRetention } from './remote/historyRetention.ts';
import { type HistoryUser, isHistoryReadPermissionDenied, remoteHistoryReads } from './remote/remoteHistoryReads.ts';
import { createRemoteHistoryWrites } from './remote/remoteHistoryWrites.ts';
import { createVideoHistoryEndFrameAssetServerClient } from './remote/videoEndFrames.ts';

export type HistoryParts = ReturnType<typeof createHistoryParts>;

export interface HistoryReadAccess {
  /** Null if the server can't be asked; `reason` then says why. */
  user: HistoryUser | null;
  reason: string | null;
}

const DEFAULTS = {
  accounts: authSessionProvider as Pick<
    typeof authSessionProvider,
    'getCurrentSession' | 'captureAccountScope' | 'isAccountScopeCurrent'
  >,
  openUser,
  openDb: getDb,
  local: createLocalHistory(),
  listLocal: getLocalQuerySnapshot,
  reads: remoteHistoryReads,
  writes: createRemoteHistoryWrites(),
  retention: createHistoryRetention(),
  findEndAssetId: createVideoHistoryEndFrameAssetServerClient(),
  runWrite: runRemoteHistoryWrite,
  isLeaseEnabled: () => isHistoryWriteLeaseEnabled(),
};

/**
 * Checks the connection without retries, because this computer also has a copy of the history and can answer at once.
 */
async function openUser(): Promise<UserScopedDataContext> {
  const context = await getUserScopedDataContext();
  if (context.error) return context;
  return { ...context, client: accountClient(context.expectedAccountScope, { retry: false }) };
}

export function createHistoryParts(given: Partial<typeof DEFAULTS> = {}) {
  const parts = { ...DEFAULTS, ...given };
  const currentUserId = () => userIdOf(parts.accounts.getCurrentSession());

  async function resolveHistoryUserReadAccess(): Promise<HistoryReadAccess> {
    if (!currentUserId()) return { user: null, reason: 'no-user' };
    const context = await parts.openUser();
    return context.error ? { user: null, reason: context.error } : { user: context, reason: null };
  }

  return Object.freeze({
    ...parts,
    currentUserId,
    resolveHistoryUserReadAccess,
    /** For writes, which use only the local copy after trying the server. */
    async requireUser(): Promise<HistoryUser> {
      const { user, reason } = await resolveHistoryUserReadAccess();
      if (!user) throw codedError(reason ?? 'auth_required');
      return user;
    },
    /** If this returns true, a change that was made only on this computer counts as failed. */
    isDurableRemoteRequired: (userId: string | null) => userId !== null && parts.isLeaseEnabled(),
  });
}

/**
 * Returns whether the server denied the read, and logs it, because its access rules must be wrong. The local copy must
 * not be used in that case.
 */
export function isReadDenied(operation: string, error: unknown): boolean {
  if (!isHistoryReadPermissionDenied(error)) return false;
  const facts = { operation, code: codeOf(error), message: messageOf(error) };
  console.error('[history:read] RLS denied — policy/grant misconfig:', facts);
  return true;
}
