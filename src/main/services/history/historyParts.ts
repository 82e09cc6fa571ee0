/** What the operations of the history work with, and whose history it is. */
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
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
  /** Null when the server can't be asked, with the reason. */
  user: HistoryUser | null;
  reason: string | null;
}

const DEFAULTS = {
  accounts: authSessionProvider as Pick<
    typeof authSessionProvider,
    'getCurrentSession' | 'captureAccountScope' | 'isAccountScopeCurrent'
  >,
  openUser,
  local: createLocalHistory(),
  listLocal: getLocalQuerySnapshot,
  reads: remoteHistoryReads,
  writes: createRemoteHistoryWrites(),
  retention: createHistoryRetention(),
  findEndAssetId: createVideoHistoryEndFrameAssetServerClient(),
  runWrite: runRemoteHistoryWrite,
  isLeaseEnabled: () => isHistoryWriteLeaseEnabled(),
};

/** This computer knows the history too: without a connection it answers at once, not after the last attempt. */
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
    /** For writes, which go on without the server only after they have tried it. */
    async requireUser(): Promise<HistoryUser> {
      const { user, reason } = await resolveHistoryUserReadAccess();
      if (!user) throw codedError(reason ?? 'auth_required');
      return user;
    },
    /** Then a change that lives on this computer alone is a failed one. */
    isDurableRemoteRequired: (userId: string | null) => userId !== null && parts.isLeaseEnabled(),
  });
}

/** Logs it, since it means that the back end's rules are wrong. Then this computer's copy must not answer either. */
export function isReadDenied(operation: string, error: unknown): boolean {
  if (!isHistoryReadPermissionDenied(error)) return false;
  const facts = { operation, code: codeOf(error), message: messageOf(error) };
  console.error('[history:read] RLS denied — policy/grant misconfig:', facts);
  return true;
}
