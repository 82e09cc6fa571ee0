/** Restores the saved session when the program starts, and decides whether the first screen is the sign-in. */
import { setTimeout as wait } from 'node:timers/promises';
import { withDeadline } from '../../../shared/async/deadline.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { completeAcceptedSignIn } from './acceptedSignIn.ts';
import { authCoordinatorState } from './authCoordinatorState.ts';
import { sendToMainWindow } from './authPlatform.ts';
import { type AuthSession, authSessionProvider as provider } from './authSessionProvider.ts';
import { runAuthTransition } from './authTransition.ts';
import { recoverLeftoverWriteLeases } from './leftoverWriteLeases.ts';
import {
  clearPersistedSession,
  loadPersistedReauthState,
  loadPersistedSession,
  savePersistedSession,
} from './sessionFiles.ts';
import {
  broadcastReauthRequired,
  type InstalledSession,
  initializeAuthStateSyncListener,
  isTerminalSessionRestoreError,
  isUserBanned,
  logBannedUser,
  markSessionReauthRequired,
  rejectBannedSession,
  repairSupabaseClientForCurrentAccount,
  restoreSessionToClientResult,
  saveSession,
} from './sessionRefresh.ts';

/** What the main window needs to know to show the right first screen. */
export interface StartupReadiness {
  uiState: 'authenticated' | 'login';
  sessionIncarnation: number;
  accountUserId: string | null;
}

export interface StartupRestoreOptions {
  /** Starts the background work that follows a sign-in. */
  followSignIn?: (session: AuthSession) => void;
  timeoutMs?: number;
  /** The pause between attempts if the server can't be reached at start. */
  retryMs?: number;
}

/** Without a network, the back end's client retries for half a minute. The window has to open before that. */
const RESTORE_TIMEOUT_MS = 6_000;
const RETRY_MS = 5_000;

export async function initAuth({
  followSignIn = recoverLeftoverWriteLeases,
  timeoutMs = RESTORE_TIMEOUT_MS,
  retryMs = RETRY_MS,
}: StartupRestoreOptions = {}): Promise<AuthSession | null> {
  initializeAuthStateSyncListener();

  const ended = loadPersistedReauthState();
  if (ended) {
    clearPersistedSession();
    markSessionReauthRequired({ user: { id: ended.userId } }, ended.reason);
    console.warn('[Auth] Sign-in required before session restore:', ended.reason, ended.userId.slice(0, 8));
    return null;
  }
  const saved = loadPersistedSession();
  if (!saved) {
    console.log('[Auth] No saved session');
    return null;
  }

  const { session, error, late } = await installWithin(timeoutMs, saved);
  if (!session) {
    const isTerminal = isTerminalSessionRestoreError(error);
    markSessionReauthRequired(saved, isTerminal ? 'session_expired' : 'session_restore_failed', {
      persistTerminalState: isTerminal,
    });
    if (!isTerminal) {
      restoreLater(saved, late, retryMs).catch((failure) => {
        console.warn('[Auth] A late session could not be taken over:', messageOf(failure));
      });
    }
    return null;
  }
  if (isUserBanned(session.user)) {
    logBannedUser('cold-start', session.user);
    await rejectBannedSession();
    return null;
  }
  provider.beginSessionIncarnation(session);
  saveSession(session);
  followSignIn(session);
  console.log('[Auth] Session restored for user:', session.user.id.slice(0, 8));
  return session;
}

export function captureStartupAuthReadiness(): StartupReadiness {
  const session = provider.getCurrentSession();
  return {
    uiState: session ? 'authenticated' : 'login',
    sessionIncarnation: provider.getSessionIncarnation(),
    accountUserId: session?.user?.id ?? provider.getReauthState()?.userId ?? null,
  };
}

interface StartedInstallation extends InstalledSession {
  /** The pending request, if it didn't finish in time. */
  late: Promise<InstalledSession> | null;
}

/** Sets the saved session. After an error or a timeout, the file is kept for the next start. */
async function installWithin(timeoutMs: number, saved: AuthSession): Promise<StartedInstallation> {
  const installation = install(saved);
  try {
    const installed = await withDeadline(() => installation, { ms: timeoutMs, code: 'session_restore_timeout' });
    return { ...installed, late: null };
  } catch (error) {
    return { session: null, error, late: installation };
  }
}

function install(saved: AuthSession): Promise<InstalledSession> {
  return restoreSessionToClientResult(saved).catch((error: unknown) => ({ session: null, error }));
}

/** Keeps trying to restore the session until the server can be reached. */
async function restoreLater(saved: AuthSession, late: Promise<InstalledSession> | null, retryMs: number) {
  let installed = (await late) ?? { session: null, error: null };
  while (!installed.session && !isTerminalSessionRestoreError(installed.error)) {
    await wait(retryMs, undefined, { ref: false });
    // Stop if the user has signed in meanwhile, because the client must keep that session.
    if (!isAwaited(saved.user.id)) return;
    installed = await install(saved);
  }
  if (installed.session) await settleLateInstallation(installed.session);
  else if (isAwaited(saved.user.id)) {
    // Otherwise, the sign-in screen would go on saying that the user will be signed in automatically.
    markSessionReauthRequired(saved, 'session_expired', { persistTerminalState: true });
    broadcastReauthRequired('session_expired');
  }
}

function isAwaited(userId: string): boolean {
  return !provider.getCurrentSession() && provider.getReauthState()?.userId === userId;
}

/**
 * Completes the sign-in when the session is restored after the sign-in screen has appeared. On a slow computer this is
 * often only a moment later, and the user shouldn't have to enter the password for that.
 */
async function settleLateInstallation(session: AuthSession): Promise<void> {
  if (!isAwaited(session.user.id)) {
    await repairSupabaseClientForCurrentAccount();
    return;
  }
  // The server may have replaced the tokens, and the next start would fail with the old ones.
  savePersistedSession(session);
  if (isUserBanned(session.user) || authCoordinatorState.activePasswordRecovery) return;
  await runAuthTransition('restore-session', async () => {
    const answer = completeAcceptedSignIn(session);
    sendToMainWindow('auth:oauth-complete', { ...answer, passwordRecovery: false, reauth: false });
  });
}
