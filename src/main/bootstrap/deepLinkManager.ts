/**
 * Receives the links that bring a user back from the browser and passes each to its service once the page can react.
 */
import { createHash } from 'node:crypto';
import type { Application, AppWindow, Dialogs } from '../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { sendEvent } from '../bridge/channels.ts';
import { mainTexts } from '../locales/index.ts';
import {
  findDeepLinkArg,
  type OAuthCallbackError,
  type OAuthCallbackTokens,
  PROTOCOL,
  parseLinkInviteDeepLink,
  parseOAuthDeepLink,
} from './deepLinks.ts';
import { devProfileArgument } from './devProfile.ts';

const OAUTH_CALLBACK_REPLAY_WINDOW_MS = 10 * 60_000;
/** The page has its own texts for these codes. All other refusals are shown as a failed sign-in with a message. */
const WORDED_REFUSALS: readonly string[] = [
  'password_recovery_signout_required',
  'password_recovery_in_progress',
  'auth_transition_in_progress',
  'reauth_account_mismatch',
  'reauth_expired',
];
/** Any web page can open an error link, so the page never receives other texts from it. */
const PROVIDER_ERRORS: readonly (string | null)[] = [
  'access_denied',
  'provider_disabled',
  'server_error',
  'signup_disabled',
  'temporarily_unavailable',
  'user_banned',
];
/** After these errors the token is used up, so opening the same link again would only fail again. */
const SPENDING_REFUSALS: readonly string[] = ['account_deletion_in_progress', 'account_banned'];

export type ConsumedTokens =
  | { ok: true; passwordRecovery: true; recoveryId: string }
  | {
      ok: true;
      passwordRecovery?: false;
      session: unknown;
      user: { id: string };
      userChanged: boolean;
      sessionIncarnation: number;
      reauth: boolean;
    }
  | {
      ok: false;
      error?: string;
      reauth?: boolean;
      /** The user has to agree to use the account with this address. Empty if the account has no address. */
      unexpectedEmail?: string;
      /** Another user's work is still open and would be closed. */
      leavesWork?: boolean;
    };

export interface DeepLinkParts {
  application: Application;
  dialogs: Pick<Dialogs, 'message'>;
  auth: {
    consumeOAuthTokens(tokens: OAuthCallbackTokens & { confirmedEmail?: string }): Promise<ConsumedTokens>;
    /** Returns what the user was sent to the browser for, or null. */
    pendingBrowserSignIn(): 'sign-in' | 'confirmation' | null;
  };
  linkInvites: { setPendingToken(token: string): boolean };
  getMainWindow: () => AppWindow | null;
  /** The profile suffix of a development run; empty for the primary profile. */
  devProfileSuffix?: string;
  now?: () => number;
}

export function createDeepLinkManager({
  application,
  dialogs,
  auth,
  linkInvites,
  getMainWindow,
  devProfileSuffix = '',
  now = Date.now,
}: DeepLinkParts) {
  // The browser opens a link without this run's environment variables, so the profile is passed as an argument.
  const linkArguments = application.developmentLaunch ? [devProfileArgument(devProfileSuffix)] : [];
  const pendingLinks: string[] = [];
  const recentOAuthCallbacks = new Map<string, number>();
  let rendererReady = false;

  function liveMainWindow(): AppWindow | null {
    const window = getMainWindow();
    return window && !window.destroyed ? window : null;
  }

  function bringToFront(window = liveMainWindow(), { show = true } = {}): void {
    if (!window) return;
    if (window.minimized) window.restore();
    if (show) window.show();
    window.focus();
  }

  function notifyPage(
    channel: 'auth:oauth-complete' | 'auth:oauth-error' | 'link-invite:opened',
    payload: object,
  ): void {
    const window = liveMainWindow();
    if (window) sendEvent(window.page, channel, Object.freeze(payload) as never);
  }

  function receive(link: string): void {
    if (rendererReady) void handleDeepLink(link);
    else pendingLinks.push(link);
  }

  async function handleDeepLink(link: string): Promise<void> {
    const invite = parseLinkInviteDeepLink(link);
    if (!invite) return handleOAuthDeepLink(link);
    console.log('[LinkInvite] Invite link received');
    if (linkInvites.setPendingToken(invite.token)) notifyPage(IPC_CHANNELS.LINK_INVITE.OPENED, {});
    bringToFront();
  }

  async function handleOAuthDeepLink(link: string): Promise<void> {
    const callback = parseOAuthDeepLink(link);
    if (!callback) {
      console.warn('[Auth/OAuth] Deep link parse 실패 (invalid URL or not OAuth callback)');
      return;
    }
    if ('error' in callback ? reportErrorLink(callback) : await takeTokens(callback)) bringToFront();
  }

  /**
   * Returns whether the window should come to the front. The sign-in in the browser stays pending, because the link can be
   * from another web page.
   */
  function reportErrorLink({ error, error_code, type }: OAuthCallbackError): boolean {
    console.warn('[Auth/OAuth] Deep link error:', error, `(type: ${type ?? 'unknown'})`);
    // Links in emails can be opened after the program has forgotten that it requested them. They aren't part of a
    // confirmation in the browser, so the error must also be shown without its dialog.
    if (error_code === 'otp_expired') {
      notifyPage(IPC_CHANNELS.AUTH.OAUTH_ERROR, { error: 'auth_email_link_invalid_or_expired', reauth: false });
      return true;
    }
    const pending = auth.pendingBrowserSignIn();
    if (!pending) return false;
    const reauth = pending === 'confirmation';
    const message = [error_code, error].find((code) => PROVIDER_ERRORS.includes(code)) ?? '';
    notifyPage(IPC_CHANNELS.AUTH.OAUTH_ERROR, { error: 'oauth_provider_error', message, reauth });
    return true;
  }

  /**
   * Returns whether the window should come to the front. Errors of the sign-in service itself are thrown to the caller.
   */
  async function takeTokens(tokens: OAuthCallbackTokens): Promise<boolean> {
    const claim = claimOAuthCallback(tokens.access_token);
    if (!claim) {
      console.log('[Auth/OAuth] Same callback delivered again — ignored');
      return true;
    }
    console.log('[Auth/OAuth] Deep link tokens received (content redacted)', { type: tokens.type ?? 'unknown' });
    let result: ConsumedTokens;
    try {
      result = await auth.consumeOAuthTokens(tokens);
      const { unexpectedEmail: email = null, leavesWork = false } = result.ok ? {} : result;
      if (email !== null) {
        const isWanted = await askForAccount(email, { type: tokens.type, leavesWork });
        if (isWanted) result = await auth.consumeOAuthTokens({ ...tokens, confirmedEmail: email });
        else {
          recentOAuthCallbacks.delete(claim);
          return true;
        }
      }
    } catch (error) {
      recentOAuthCallbacks.delete(claim);
      throw error;
    }
    if (!result.ok && !SPENDING_REFUSALS.includes(result.error ?? '')) recentOAuthCallbacks.delete(claim);
    reportOutcome(result);
    return true;
  }

  async function askForAccount(
    email: string,
    { type, leavesWork }: { type: string | null; leavesWork: boolean },
  ): Promise<boolean> {
    const { cancel, signInLink } = mainTexts(application.locale);
    const { question, answer } = signInLink[type === 'recovery' ? 'password' : 'signIn'];
    bringToFront();
    const pressed = await dialogs.message({
      type: 'question',
      title: 'Tarvexbrd',
      window: liveMainWindow(),
      message: question(email),
      detail: leavesWork ? signInLink.leavesWork : signInLink.warning,
      buttons: [cancel, answer],
      defaultId: 0,
      cancelId: 0,
    });
    return pressed === 1;
  }

  function reportOutcome(result: ConsumedTokens): void {
    if (!result.ok) {
      console.warn('[Auth/OAuth] consumeOAuthTokens failed:', result.error);
      const refusal = refusalForPage(result.error);
      if (refusal) notifyPage(IPC_CHANNELS.AUTH.OAUTH_ERROR, { ...refusal, reauth: result.reauth === true });
      return;
    }
    if (result.passwordRecovery) {
      console.log('[Auth/OAuth] consumeOAuthTokens OK', { flow: 'password-recovery' });
      notifyPage(IPC_CHANNELS.AUTH.OAUTH_COMPLETE, { ok: true, passwordRecovery: true, recoveryId: result.recoveryId });
      return;
    }
    const { session, user, userChanged, sessionIncarnation, reauth } = result;
    console.log('[Auth/OAuth] consumeOAuthTokens OK', { user: user.id.slice(0, 8), userChanged });
    notifyPage(IPC_CHANNELS.AUTH.OAUTH_COMPLETE, {
      ok: true,
      session,
      user,
      userChanged,
      sessionIncarnation,
      passwordRecovery: false,
      reauth,
    });
  }

  /** Stores only a fingerprint of the token, in memory, to detect a link that is opened twice. */
  function claimOAuthCallback(accessToken: string): string | null {
    for (const [fingerprint, claimedAt] of recentOAuthCallbacks) {
      if (now() - claimedAt > OAUTH_CALLBACK_REPLAY_WINDOW_MS) recentOAuthCallbacks.delete(fingerprint);
    }
    const fingerprint = createHash('sha256').update(accessToken).digest('hex');
    if (recentOAuthCallbacks.has(fingerprint)) return null;
    recentOAuthCallbacks.set(fingerprint, now());
    return fingerprint;
  }

  return {
    /** If the system refuses the registration, only links from the browser stop working, so the start continues. */
    async registerProtocolClient(): Promise<boolean> {
      const registered = await application.registerProtocol(PROTOCOL, linkArguments);
      if (!registered) console.warn('[Auth/OAuth] protocol registration failed');
      return registered;
    },
    registerEarlyHandlers(): void {
      application.on('second-instance', (argv) => {
        const link = findDeepLinkArg(argv);
        if (link) receive(link);
        // Don't show a main window that the readiness handshake still hides.
        const window = liveMainWindow();
        if (window?.visible || window?.minimized) bringToFront(window, { show: false });
      });
      application.on('open-url', receive);
    },
    handleDeepLink,
    handleInitialArgv(argv: readonly string[] = application.argv): void {
      const link = findDeepLinkArg(argv);
      if (link) receive(link);
    },
    hasPendingDeepLinks: () => pendingLinks.length > 0,
    flushPendingDeepLinks(): void {
      rendererReady = true;
      for (const link of pendingLinks.splice(0)) void handleDeepLink(link);
    },
  };
}

function refusalForPage(error = 'OAuth failed'): { error: string; message?: string } | null {
  // The sign-in service has already told the page that the account is being deleted.
  if (error === 'account_deletion_in_progress') return null;
  if (error === 'already_signed_in') return null;
  if (error === 'account_banned' || WORDED_REFUSALS.includes(error)) return { error };
  return { error: 'oauth_failed', message: error };
}
