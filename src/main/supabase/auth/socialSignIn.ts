/**
 * Sign-in with Google, Kakao or Apple. The user signs in in the browser, and a link returns the tokens to this program.
 */
import type { AuthCalls, SocialProvider } from '../../../shared/channels/auth.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { authCoordinatorState as state } from './authCoordinatorState.ts';
import { authPlatform, sendToMainWindow } from './authPlatform.ts';
import { authRepository, refusalOf } from './authRepository.ts';
import { clearPendingReauthOAuth } from './reauthRecords.ts';
import { markSocialSignInPending } from './socialSignInMark.ts';

type BrowserTrip = AuthCalls['auth:signin-google']['answer'];

const AUTHORIZATION_ADDRESS = {
  google: authRepository.signInWithGoogle,
  kakao: authRepository.signInWithKakao,
  apple: authRepository.signInWithApple,
} satisfies Record<SocialProvider, unknown>;

export async function handleSocialSigninUnlocked(
  provider: SocialProvider,
  { forReauthentication = false } = {},
): Promise<BrowserTrip> {
  // Otherwise the sign-in link would be treated as the result of an earlier identity check that was never completed.
  if (!forReauthentication) clearPendingReauthOAuth();
  if (state.activePasswordRecovery) return { ok: false, error: 'password_recovery_in_progress' };
  const { data, error } = await AUTHORIZATION_ADDRESS[provider]();
  if (error) return refusalOf(error);
  if (!data.url) return { ok: false, error: 'No OAuth URL returned' };
  if (!forReauthentication) markSocialSignInPending();
  void openBrowser(data.url, forReauthentication);
  return { ok: true, pendingBrowser: true };
}

/** Runs in the background. If the browser can't be opened, the main window shows an error. */
async function openBrowser(address: string, reauth: boolean): Promise<void> {
  try {
    await authPlatform().shell.openExternal(address);
  } catch (error) {
    console.warn('[Auth/OAuth] The browser could not be opened:', messageOf(error));
    if (reauth) clearPendingReauthOAuth();
    sendToMainWindow(IPC_CHANNELS.AUTH.OAUTH_ERROR, { error: 'oauth_failed', message: 'external_open_failed', reauth });
  }
}
