/** Brings back the session that the last run saved, or leaves the right first screen. */
import { setTimeout as wait } from 'node:timers/promises';
import { withDeadline } from '../../../shared/async/deadline.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { completeAcceptedSignIn } from './acceptedSignIn.ts';
import { authCoordinatorState } from './authCoordinatorState.ts';
import { tellMainWindow } from './authPlatform.ts';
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
  type InstalledSession,
  initializeAuthStateSyncListener,
  isTerminalSessionRestoreError,
  isUserBanned,
  markSessionReauthRequired,
  rejectBannedSession,
  repairSupabaseClientForCurrentAccount,
  restoreSessionToClientResult,
  saveSession,
  warnBanned,
} from './sessionRefresh.ts';

/** What the main window's first screen must match before it is shown. */
export interface StartupReadiness {
  uiState: 'authenticated' | 'login';
  sessionIncarnation: number;
  accountUserId: string | null;
}

export interface StartupRestoreOptions {
  /** Starts what follows every accepted sign-in, without being waited for. */
  followSignIn?: (session: AuthSession) => void;
  timeoutMs?: number;
  /** Between the attempts after a start without a network. */
  retryMs?: number;
}

/** Without a network the back end's client tries again for half a minute. The window opens before that. */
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
    warnBanned('cold-start', session.user);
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
  /** The answer that did not come in time. */
  late: Promise<InstalledSession> | null;
}

/** Every failure, a late answer included, leaves the saved file for the next start. */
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

/** After a start without a network, restores the session as soon as the network is back. */
async function restoreLater(saved: AuthSession, late: Promise<InstalledSession> | null, retryMs: number) {
  let installed = (await late) ?? { session: null, error: null };
  while (!installed.session && !isTerminalSessionRestoreError(installed.error)) {
    await wait(retryMs, undefined, { ref: false });
    // The user signed in meanwhile, and the client must keep that session.
    if (!isAwaited(saved.user.id)) return;
    installed = await install(saved);
  }
  await settleLateInstallation(installed);
}

function isAwaited(userId: string): boolean {
  return !provider.getCurrentSession() && provider.getReauthState()?.userId === userId;
}

/**
 * By now the screen asks for a sign-in. On a busy computer the server often answers a moment later, and the user must not
 * have to type the password for that: the window goes on as if the answer had come in time.
 */
async function settleLateInstallation({ session }: InstalledSession): Promise<void> {
  if (!session) return;
  if (!isAwaited(session.user.id)) {
    await repairSupabaseClientForCurrentAccount();
    return;
  }
  // The server may have renewed the tokens, and the next start would be refused with the old ones.
  savePersistedSession(session);
  if (isUserBanned(session.user) || authCoordinatorState.activePasswordRecovery) return;
  await runAuthTransition('restore-session', async () => {
    const answer = completeAcceptedSignIn(session);
    tellMainWindow('auth:oauth-complete', { ...answer, passwordRecovery: false, reauth: false });
  });
}
