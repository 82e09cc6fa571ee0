/**
 * The link that comes back from a mail or the browser, with its tokens. It signs in, opens a password recovery, or proves
 * that the signed-in user is still there. The program did not ask for every link it gets: a refused one changes nothing.
 */
import { randomUUID } from 'node:crypto';
import type { SigninAnswer } from '../../../shared/channels/auth.ts';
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
import { clearPersistedSession } from './sessionFiles.ts';
import {
  endBannedSession,
  isUserBanned,
  rejectBannedSession,
  repairSupabaseClientForCurrentAccount,
  restoreSessionToClient,
} from './sessionRefresh.ts';
import { isSocialSignInAwaited } from './socialSignInMark.ts';

export interface CallbackTokens {
  access_token: string;
  refresh_token: string;
  type: string | null;
  /** The social provider's own. */
  provider_token?: string;
  provider_refresh_token?: string;
}

interface CallbackRefusal {
  ok: false;
  error: string;
  /** The link answered a re-authentication. */
  reauth?: true;
}

type RecoveryOpened = { ok: true; passwordRecovery: true; recoveryId: string };
export type CallbackAnswer = RecoveryOpened | (SigninAnswer & { reauth: boolean }) | CallbackRefusal;

/** Links that the back end mails; a social sign-in comes back without a type. */
const MAILED_LINK_TYPES: readonly (string | null)[] = ['signup', 'magiclink', 'invite'];
/** The window signed in by itself while the link was on its way from the browser. There is nothing to say about it. */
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
    return isSignedIn ? refusal('password_recovery_signout_required') : openPasswordRecovery(tokens);
  }
  const expected = consumePendingReauthOAuth();
  if (expected) return completeReauthentication(tokens, expected);
  if (isSignedIn) return refusal(isOfCurrentAccount(tokens) ? ALREADY_SIGNED_IN : 'account_switch_requires_signout');
  if (!MAILED_LINK_TYPES.includes(tokens.type) && !isSocialSignInAwaited()) return refusal('social_signin_not_started');

  const session = await restoreSessionToClient(tokens);
  if (!session) return refusal(NO_SESSION);
  if (isUserBanned(session.user)) return rejectBannedSession();
  return { ...completeAcceptedSignIn(session), reauth: false };
}

/** Under a client of its own: nobody is signed in by it. */
async function openPasswordRecovery(tokens: CallbackTokens): Promise<RecoveryOpened | CallbackRefusal> {
  const { data } = await createPasswordRecoverySession(tokens);
  if (!data) return refusal(NO_SESSION);
  const { handle, user } = data;
  if (isUserBanned(user)) {
    void handle.dispose();
    return refusal('account_banned');
  }
  clearPersistedSession();
  const recoveryId = randomUUID();
  const expiresAt = Date.now() + PASSWORD_RECOVERY_GRANT_MS;
  state.activePasswordRecovery = { recoveryId, handle, user, expiresAt, inFlight: false };
  return { ok: true, passwordRecovery: true, recoveryId };
}

async function completeReauthentication(tokens: CallbackTokens, expected: PendingReauthOAuth): Promise<CallbackAnswer> {
  // What the token says of itself only ever refuses: no request may go out as another account in the meantime.
  const named = decodeAccessTokenPayload(tokens.access_token)?.sub;
  if (typeof named === 'string' && named !== expected.userId) return mismatch('reauth_account_mismatch');
  const session = await restoreSessionToClient(tokens);
  // Forced sign-outs do not wait for their turn, and a link must not undo one.
  const hasLeft = accountUserId() !== expected.userId;
  if (session && (hasLeft || userIdOf(session) !== expected.userId)) {
    await repairSupabaseClientForCurrentAccount();
    return mismatch(hasLeft ? 'auth_account_changed' : 'reauth_account_mismatch');
  }
  if (!session) return refusal(NO_SESSION);
  if (isUserBanned(session.user)) return endBannedSession();
  const answer = completeAcceptedSignIn(session);
  if (expected.provider !== 'apple') rememberReauthWithoutAppleToken(expected.userId);
  else rememberAppleRevocationGrant(expected.userId, isFreshAppleSignIn(session.user) ? tokens : {});
  return { ...answer, reauth: true };
}

/** The token is not verified: all that depends on it is whether the refused link gets a message. */
function isOfCurrentAccount({ access_token }: CallbackTokens): boolean {
  return decodeAccessTokenPayload(access_token)?.sub === accountUserId();
}

function refusal(error: string): CallbackRefusal {
  return { ok: false, error };
}

function mismatch(error: string): CallbackRefusal {
  return { ok: false, error, reauth: true };
}
