/**
 * Handles sign-in links from e-mails and the browser. Depending on its type, a link signs in, starts a password
 * recovery, or confirms the identity of the signed-in user. Any program can open such a link, so a rejected one must
 * not change anything.
 */
import { randomUUID } from 'node:crypto';
import type { SigninAnswer } from '../../../shared/channels/auth.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { accountUserId, completeAcceptedSignIn } from './acceptedSignIn.ts';
import { decodeAccessTokenPayload } from './accessTokenPayload.ts';
import { type PendingReauthOAuth, authCoordinatorState as state } from './authCoordinatorState.ts';
import { authSessionProvider as provider, userIdOf } from './authSessionProvider.ts';
import { clearPasswordRecoverySession, PASSWORD_RECOVERY_GRANT_MS } from './passwordRecovery.ts';
import { createPasswordRecoverySession } from './passwordRecoverySession.ts';
import {
  consumePendingReauthOAuth,
  isFreshAppleSignIn,
  rememberAppleRevocationGrant,
  rememberReauthWithoutAppleToken,
} from './reauthRecords.ts';
import { isMailRequested } from './requestedMails.ts';
import { clearPersistedSession } from './sessionFiles.ts';
import {
  endBannedSession,
  isUserBanned,
  rejectBannedSession,
  repairSupabaseClientForCurrentAccount,
  restoreSessionToClient,
} from './sessionRefresh.ts';
import { isSocialSignInPending } from './socialSignInMark.ts';

export interface CallbackTokens {
  access_token: string;
  refresh_token: string;
  type: string | null;
  /** The address of the account, if the user has agreed to use this link for it. Empty if the account has none. */
  confirmedEmail?: string;
  /** Tokens of the social provider, such as Apple. */
  provider_token?: string;
  provider_refresh_token?: string;
}

interface CallbackRefusal {
  ok: false;
  error: string;
  /** Set if the link was opened to confirm the identity of the signed-in user. */
  reauth?: true;
  /**
   * Set if the user has to agree to use this account, because the program hasn't requested the link, or because
   * `leavesWork` is set. Empty if the account has no address.
   */
  unexpectedEmail?: string;
  /** Set if another user has to sign in again, whose work is still open and would be closed. */
  leavesWork?: boolean;
}

type RecoveryOpened = { ok: true; passwordRecovery: true; recoveryId: string };
export type CallbackAnswer = RecoveryOpened | (SigninAnswer & { reauth: boolean }) | CallbackRefusal;

/** The types of links in e-mails. Links from a social sign-in have no type. */
const MAILED_LINK_TYPES: readonly (string | null)[] = ['signup', 'magiclink', 'invite', 'recovery'];
/** The account was signed in automatically while the link was being opened. No error is shown for this. */
const ALREADY_SIGNED_IN = 'already_signed_in';
const NO_SESSION = 'Failed to restore session from OAuth tokens';

export async function consumeOAuthTokensUnlocked(tokens: CallbackTokens): Promise<CallbackAnswer> {
  if (!tokens.access_token || !tokens.refresh_token) return refusal('Invalid OAuth tokens');
  const recovery = state.activePasswordRecovery;
  if (recovery) {
    if (Date.now() <= recovery.expiresAt) return refusal('password_recovery_in_progress');
    clearPasswordRecoverySession('password-recovery-expired');
  }
  const isSignedIn = provider.getCurrentSession() !== null;
  if (tokens.type === 'recovery') {
    if (isSignedIn) return refusal('password_recovery_signout_required');
    return refusalOfMailedLink(tokens) ?? openPasswordRecovery(tokens);
  }
  const isMailed = MAILED_LINK_TYPES.includes(tokens.type);
  const isConfirmation = !isMailed && state.pendingReauthOAuth !== null;
  const expected = consumePendingReauthOAuth();
  if (expected) return completeReauthentication(tokens, expected);
  // Without an error, the dialog would wait for the browser forever.
  if (isSignedIn && isConfirmation) return refusalOfConfirmation('reauth_expired');
  if (isSignedIn) return refusal(isOfCurrentAccount(tokens) ? ALREADY_SIGNED_IN : 'account_switch_requires_signout');
  const leavesWork = isWorkOfOtherAccountOpen(tokens);
  const refused = isMailed ? refusalOfMailedLink(tokens) : null;
  if (refused) return { ...refused, leavesWork };
  if (!isMailed && !isSocialSignInPending()) return refusal('social_signin_not_started');
  const email = namedAddress(tokens);
  if (leavesWork && tokens.confirmedEmail !== email) {
    return { ...refusal('signin_account_unexpected'), unexpectedEmail: email, leavesWork };
  }

  const session = await restoreSessionToClient(tokens);
  if (!session) return refusal(NO_SESSION);
  if (isMailed && addressOf(session.user) !== namedAddress(tokens)) {
    await repairSupabaseClientForCurrentAccount();
    return refusal(NO_SESSION);
  }
  if (isUserBanned(session.user)) return rejectBannedSession();
  return { ...completeAcceptedSignIn(session), reauth: false };
}

/** Uses a separate client, so that nobody is signed in. */
async function openPasswordRecovery(tokens: CallbackTokens): Promise<RecoveryOpened | CallbackRefusal> {
  const { data } = await createPasswordRecoverySession(tokens);
  if (!data) return refusal(NO_SESSION);
  const { handle, user } = data;
  const isNamed = addressOf(user) === namedAddress(tokens);
  if (!isNamed || isUserBanned(user)) {
    void handle.dispose();
    return refusal(isNamed ? 'account_banned' : NO_SESSION);
  }
  clearPersistedSession();
  const recoveryId = randomUUID();
  const expiresAt = Date.now() + PASSWORD_RECOVERY_GRANT_MS;
  state.activePasswordRecovery = { recoveryId, handle, user, expiresAt, inFlight: false };
  return { ok: true, passwordRecovery: true, recoveryId };
}

async function completeReauthentication(tokens: CallbackTokens, expected: PendingReauthOAuth): Promise<CallbackAnswer> {
  // Any web page can open a link. The user can still finish in the browser until their account is confirmed.
  state.pendingReauthOAuth = expected;
  // Check the user id in the token first. It isn't verified, but it is enough to reject a link before any request is
  // sent as another account.
  const named = decodeAccessTokenPayload(tokens.access_token)?.sub;
  if (typeof named === 'string' && named !== expected.userId) return refusalOfConfirmation('reauth_account_mismatch');
  const session = await restoreSessionToClient(tokens);
  // A forced sign-out may have happened in the meantime, and the link must not undo it.
  const hasLeft = accountUserId() !== expected.userId;
  if (hasLeft || userIdOf(session) === expected.userId) state.pendingReauthOAuth = null;
  if (session && (hasLeft || userIdOf(session) !== expected.userId)) {
    await repairSupabaseClientForCurrentAccount();
    return refusalOfConfirmation(hasLeft ? 'auth_account_changed' : 'reauth_account_mismatch');
  }
  if (!session) return refusal(NO_SESSION);
  if (isUserBanned(session.user)) return endBannedSession();
  const answer = completeAcceptedSignIn(session);
  if (expected.provider !== 'apple') rememberReauthWithoutAppleToken(expected.userId);
  else rememberAppleRevocationGrant(expected.userId, isFreshAppleSignIn(session.user) ? tokens : {});
  return { ...answer, reauth: true };
}

/**
 * Any web page can open a link of this kind with the tokens of its own account. So the link must be for an address for
 * which this program has requested an e-mail, or the user must agree.
 */
function refusalOfMailedLink(tokens: CallbackTokens): CallbackRefusal | null {
  const email = namedAddress(tokens);
  if (!email) return refusal(NO_SESSION);
  if (isMailRequested(email) || tokens.confirmedEmail === email) return null;
  return { ...refusal('signin_link_unexpected'), unexpectedEmail: email };
}

/** The token isn't verified here, so compare the result with the address that the back end returns. */
function namedAddress({ access_token }: CallbackTokens): string {
  return addressOf(decodeAccessTokenPayload(access_token) ?? {});
}

function addressOf({ email }: { email?: unknown }): string {
  return textOf(email).toLowerCase();
}

/**
 * The browser may offer another account than the one that has to sign in again. After a restart, no work is open. The
 * token isn't verified: this only decides whether the user is asked.
 */
function isWorkOfOtherAccountOpen({ access_token }: CallbackTokens): boolean {
  const lockedUserId = provider.getReauthState()?.userId;
  const isOther = lockedUserId !== undefined && decodeAccessTokenPayload(access_token)?.sub !== lockedUserId;
  return isOther && provider.getSessionIncarnation() > 0;
}

/** The token isn't verified: this only decides whether an error is shown for the rejected link. */
function isOfCurrentAccount({ access_token }: CallbackTokens): boolean {
  return decodeAccessTokenPayload(access_token)?.sub === accountUserId();
}

function refusal(error: string): CallbackRefusal {
  return { ok: false, error };
}

function refusalOfConfirmation(error: string): CallbackRefusal {
  return { ok: false, error, reauth: true };
}
