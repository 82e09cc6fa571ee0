/**
 * Signs out and deletes the account's data on this computer. The session is removed before the first `await`, so that
 * no running request or refresh can restore it. Write leases stay in their journal and are released at the account's
 * next sign-in.
 */
import { withDeadline } from '../../../shared/async/deadline.ts';
import type { AuthCalls, SessionAnswer } from '../../../shared/channels/auth.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { removeFilesOfDeletedAccount } from '../../services/account/deletedAccountFiles.ts';
import { accountUserId, sessionForPages } from './acceptedSignIn.ts';
import { broadcastAccountCleanup } from './accountCleanup.ts';
import { clearAccountSQLite, removeRowsOfDeletedAccount } from './accountLocalRows.ts';
import { authRepository } from './authRepository.ts';
import { type AccountScope, authSessionProvider as provider } from './authSessionProvider.ts';
import { clearPendingReauthOAuth } from './reauthRecords.ts';
import { repairSupabaseClientForCurrentAccount, saveSession } from './sessionRefresh.ts';

/**
 * The window shows the account's data until the sign-out is done. Without a network, the back end's client would spend
 * half a minute trying to refresh an expired session first.
 */
const SIGN_OUT_LIMIT_MS = 6_000;
const LATE = 'signout_timeout';

type SignoutAnswer = AuthCalls['auth:signout']['answer'];
type ForcedSignoutAnswer = AuthCalls['auth:force-signout']['answer'];

export async function handleSignoutUnlocked({ hasUnsyncedEdits = false } = {}): Promise<SignoutAnswer> {
  clearPendingReauthOAuth();
  provider.clearCurrentSession();
  saveSession(null);
  const scope = provider.captureAccountScope();
  const failure = await signOutClient();
  if (!provider.isAccountScopeCurrent(scope)) {
    await repairSupabaseClientForCurrentAccount();
    return { ok: true, superseded: true };
  }
  clearAccountSQLite();
  broadcastAccountCleanup({ reason: 'signout', ...(hasUnsyncedEdits && { hasUnsyncedEdits }) });
  return failure ? { ok: false, error: failure } : { ok: true };
}

/**
 * Signs out at the request of a window. The window sends the account and the sign-in that it knows, so that it can't
 * end a newer one.
 */
export async function handleForceSignout(
  payload?: { expectedUserId?: unknown; expectedSessionIncarnation?: unknown } | null,
): Promise<ForcedSignoutAnswer> {
  const { expectedUserId, expectedSessionIncarnation: incarnation } = payload ?? {};
  const userId = typeof expectedUserId === 'string' ? expectedUserId.trim() : '';
  if (userId && userId !== accountUserId()) return { ok: false, error: 'auth_account_changed' };
  const namesIncarnation = Number.isSafeInteger(incarnation) && Number(incarnation) >= 0;
  if (namesIncarnation && incarnation !== provider.getSessionIncarnation()) {
    return { ok: false, error: 'auth_session_changed' };
  }
  return forceSignoutCurrentAccount();
}

/** Called when the server has accepted the deletion of the account. */
export async function handleAcceptedAccountDeletion(expectedAccountScope: AccountScope): Promise<ForcedSignoutAnswer> {
  const answer = await forceSignoutCurrentAccount({ expectedAccountScope, reason: 'account-deleted' });
  const { userId } = expectedAccountScope;
  if (answer.ok && userId) {
    removeRowsOfDeletedAccount(userId);
    await removeFilesOfDeletedAccount(userId);
  }
  return answer;
}

/** Signs out without waiting for the network or for other sign-in operations. */
export async function forceSignoutCurrentAccount({
  expectedAccountScope,
  reason = 'forced-signout',
}: {
  expectedAccountScope?: AccountScope;
  reason?: 'forced-signout' | 'account-deleted';
} = {}): Promise<ForcedSignoutAnswer> {
  if (expectedAccountScope && !provider.isAccountScopeCurrent(expectedAccountScope)) {
    return { ok: false, error: 'auth_account_changed' };
  }
  // Otherwise a browser window that is still open could sign in to the account again.
  clearPendingReauthOAuth();
  saveSession(null);
  const scope = provider.captureAccountScope();
  clearAccountSQLite();
  if (!provider.isAccountScopeCurrent(scope)) return { ok: false, error: 'auth_session_changed' };
  broadcastAccountCleanup({ reason });
  void signOutClient().then(async (failure) => {
    if (failure) console.warn('[Auth] forced sign-out of the data client failed:', failure);
    if (!provider.isAccountScopeCurrent(scope)) await repairSupabaseClientForCurrentAccount();
  });
  return { ok: true, forced: true };
}

export function handleGetSession(): SessionAnswer {
  const session = provider.getCurrentSession();
  return {
    ok: true,
    session: session && sessionForPages(session),
    user: session?.user ?? null,
    reauthRequired: provider.getReauthState(),
    sessionIncarnation: provider.getSessionIncarnation(),
  };
}

/** Returns the error message, or an empty string if the sign-out succeeded. */
async function signOutClient(): Promise<string> {
  const request = Promise.try(authRepository.signOut);
  try {
    const { error } = await withDeadline(() => request, { ms: SIGN_OUT_LIMIT_MS, code: LATE });
    return error?.message ?? '';
  } catch (error) {
    if (codeOf(error) === LATE) void request.catch(() => {}).then(restoreNextAccount);
    return messageOf(error) || 'signout_failed';
  }
}

/** A sign-out that completes late also removes the session of the next account from the client, so set it again. */
async function restoreNextAccount(): Promise<void> {
  if (provider.getCurrentSession()) await repairSupabaseClientForCurrentAccount();
}
