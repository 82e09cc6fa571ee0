/** Registers the channels for accounts and sessions, and exports the session to other services. */
import type { ChannelEvent } from '../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import type { AppChannels } from '../bridge/channels.ts';
import { handleGetDisplayName, handleUpdateDisplayName } from '../services/account/accountProfileService.ts';
import { createAccountSelfDeleteService } from '../services/account/accountSelfDeleteService.ts';
import { isAuxiliaryWindowUrl } from '../utils/auxiliaryWindows.ts';
import { runPostSignInTasks } from './auth/acceptedSignIn.ts';
import * as coordinator from './auth/authCoordinator.ts';
import { authRepository } from './auth/authRepository.ts';
import { authSessionProvider } from './auth/authSessionProvider.ts';
import { finishBeforeSignOut } from './auth/beforeSignOut.ts';
import { initAuth as restoreSession } from './auth/startupRestore.ts';

export { consumeOAuthTokens } from './auth/authCoordinator.ts';
export { endAbandonedPasswordRecovery } from './auth/passwordRecovery.ts';
export { pendingBrowserSignIn } from './auth/pendingBrowserSignIn.ts';
export { ensureFreshSession } from './auth/sessionRefresh.ts';
export { captureStartupAuthReadiness } from './auth/startupRestore.ts';

/**
 * Taken out of its object, so callers run it without `this`. It must not come to depend on `this`
 * in the provider.
 */
export const { getCurrentSession } = authSessionProvider;
/**
 * Replaces the default follow-up, `recoverLeftoverWriteLeases`, and keeps the default timeout and
 * retry pause. The callback runs only if the session is restored within the timeout. A session
 * that arrives later is completed by `completeAcceptedSignIn` instead.
 */
export const initAuth = () => restoreSession({ followSignIn: runPostSignInTasks });

/**
 * A refusal is a normal answer and not an exception, so callers have to check `ok`. All refused
 * calls share this object, hence the freeze.
 */
const MAIN_WINDOW_ONLY = Object.freeze({ ok: false, error: 'auth_main_window_only' } as const);

/**
 * Created once when the module loads, so both self-delete channels use the same service. It
 * reaches the session only through these two callbacks.
 */
const selfDelete = createAccountSelfDeleteService({
  terminateAcceptedSession: coordinator.handleAcceptedAccountDeletion,
  getAppleRevocation: coordinator.peekAppleRevocationGrant,
});

/**
 * Signing up, signing in and the three steps of password recovery are limited to the main window.
 * The remaining channels answer whichever window calls them. Handlers that aren't wrapped get at
 * most the payload, because their arrow functions drop the event.
 */
export function register(channels: AppChannels): void {
  const { AUTH, SUPABASE } = IPC_CHANNELS;
  channels.handle(AUTH.SIGNUP, mainWindowOnly(coordinator.handleSignup));
  channels.handle(AUTH.SIGNIN, mainWindowOnly(coordinator.handleSignin));
  channels.handle(AUTH.SIGNIN_GOOGLE, mainWindowOnly(coordinator.handleSigninGoogle));
  channels.handle(AUTH.SIGNIN_KAKAO, mainWindowOnly(coordinator.handleSigninKakao));
  channels.handle(AUTH.SIGNIN_APPLE, mainWindowOnly(coordinator.handleSigninApple));
  // The order matters: the pending work is finished while the account is still signed in, and its
  // result tells the coordinator whether edits remain unsynced. If `finishBeforeSignOut` returns
  // false, `hasUnsyncedEdits` is true.
  channels.handle(AUTH.SIGNOUT, async () => {
    const isSynced = await finishBeforeSignOut();
    return coordinator.handleSignout({ hasUnsyncedEdits: !isSynced });
  });
  // Goes straight to the coordinator, without the `finishBeforeSignOut` step of the normal
  // sign-out.
  channels.handle(AUTH.FORCE_SIGNOUT, (account) => coordinator.handleForceSignout(account));
  channels.handle(AUTH.CHANGE_PASSWORD, (passwords) => coordinator.handleChangePassword(passwords));
  channels.handle(AUTH.GET_REAUTH_STATE, () => coordinator.handleGetReauthState());
  channels.handle(AUTH.REAUTHENTICATE_PASSWORD, (proof) => coordinator.handleReauthenticatePassword(proof));
  channels.handle(AUTH.REAUTHENTICATE_OAUTH, (wish) => coordinator.handleReauthenticateOAuth(wish));
  channels.handle(AUTH.REQUEST_PASSWORD_RECOVERY, mainWindowOnly(coordinator.handleRequestPasswordRecovery));
  channels.handle(AUTH.COMPLETE_PASSWORD_RECOVERY, mainWindowOnly(coordinator.handleCompletePasswordRecovery));
  channels.handle(AUTH.CANCEL_PASSWORD_RECOVERY, mainWindowOnly(coordinator.handleCancelPasswordRecovery));
  channels.handle(AUTH.GET_DISPLAY_NAME, () => handleGetDisplayName());
  channels.handle(AUTH.UPDATE_DISPLAY_NAME, (name) => handleUpdateDisplayName(name));
  channels.handle(AUTH.GET_SELF_DELETE_AVAILABILITY, () => selfDelete.handleAvailability());
  channels.handle(AUTH.REQUEST_SELF_DELETE, (request) => selfDelete.handleRequest(request));
  channels.handle(AUTH.GET_SESSION, () => coordinator.handleGetSession());
  channels.handle(AUTH.RESEND_CONFIRMATION, (account) => coordinator.handleResendConfirmation(account));
  channels.handle(SUPABASE.GET_CONFIG, () => authRepository.getRendererSupabaseConfig());
  console.log('[Auth] IPC handlers registered');
}

/** Rejects calls from other windows. The program has one account for all windows, and the main window manages it. */
function mainWindowOnly<Payload, Answer>(handler: (payload: Payload) => Promise<Answer>) {
  // The sender is checked at every call and not at registration, because one channel serves all
  // windows. A refused call never reaches the handler.
  return async (payload: Payload, event: ChannelEvent): Promise<Answer | typeof MAIN_WINDOW_ONLY> =>
    isMainWindowSender(event) ? handler(payload) : MAIN_WINDOW_ONLY;
}

/**
 * Recognizes the main window by exclusion: an address that isn't empty and doesn't belong to an
 * auxiliary window counts as the main window. A new kind of secondary window therefore has to be
 * known to `isAuxiliaryWindowUrl`, or it is treated as the main one.
 */
function isMainWindowSender({ sender, senderFrame }: ChannelEvent): boolean {
  try {
    // The address of the calling frame comes first. If the frame is null or its address is empty,
    // `||` falls back to the address of the whole page.
    const address = senderFrame?.url || sender.url;
    return address !== '' && !isAuxiliaryWindowUrl(address);
  } catch {
    return false; // The window is being closed.
  }
}
