/**
 * The session of the signed-in user. The main process decides it: the page reads it at the start, takes over the answer
 * of a sign-in, and follows the events that other windows cause.
 */
import { createStore, useStore } from 'zustand';
import type { StartupReadiness } from '../../../shared/channels/app.ts';
import type {
  AuthEvents,
  ReauthRequired,
  SessionAnswer,
  SessionUser,
  SigninAnswer,
} from '../../../shared/channels/auth.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { cleanUpAccount } from './accountCleanup.ts';

export type SessionState =
  | { status: 'loading' }
  /** The main process did not answer. A retry may help. */
  | { status: 'unavailable' }
  | { status: 'signed-out'; sessionIncarnation: number; reauth: ReauthRequired | null }
  /**
   * The session has expired. The user's work stays in the window, and can be saved after the same user has signed in
   * again.
   */
  | { status: 'locked'; sessionIncarnation: number; reauth: ReauthRequired; user: SessionUser }
  | { status: 'signed-in'; sessionIncarnation: number; user: SessionUser };

type SessionFacts = Pick<SessionAnswer, 'user' | 'reauthRequired' | 'sessionIncarnation'>;

export function createSession({
  invoke = invokeMain,
  listen = onMainEvent,
  reloadWindow = () => location.reload(),
  retryRequests = () => dispatchEvent(new Event('online')),
}: {
  invoke?: InvokeMain;
  listen?: OnMainEvent;
  reloadWindow?: () => void;
  /** Without a session, the server refused all requests. By default, this repeats all that wait for the connection. */
  retryRequests?: () => void;
} = {}) {
  const store = createStore<SessionState>(() => ({ status: 'loading' }));
  /**
   * Answers may arrive out of order. Only the answer to the latest request counts, and a sign-in invalidates all
   * earlier requests.
   */
  let latestRequest = 0;
  /** The next account is shown only after the data of the previous one has been removed. */
  let cleaning: Promise<void> = Promise.resolve();
  /** True once an account has been signed in since the page was loaded. Stores may then contain data of it. */
  let hasHeldAccount = false;
  /** The page keeps running for a moment after it was asked to reload. */
  let isReloading = false;

  function adopt({ user, reauthRequired: reauth, sessionIncarnation }: SessionFacts): void {
    latestRequest += 1;
    const before = store.getState();
    const held = accountOf(before);
    if (user) {
      hasHeldAccount = true;
      setCurrentAccount({ userId: user.id, sessionIncarnation });
      store.setState({ status: 'signed-in', sessionIncarnation, user }, true);
      if (before.status === 'locked') retryRequests();
    } else if (reauth && reauth.userId === held?.id) {
      setCurrentAccount({ userId: held.id, signedIn: false, sessionIncarnation });
      store.setState({ status: 'locked', sessionIncarnation, reauth, user: held }, true);
    } else {
      setCurrentAccount({ userId: null, sessionIncarnation });
      store.setState({ status: 'signed-out', sessionIncarnation, reauth }, true);
    }
  }

  async function refresh(): Promise<void> {
    latestRequest += 1;
    const request = latestRequest;
    try {
      const answer = await invoke('auth:get-session');
      if (request === latestRequest) adopt(answer);
    } catch (error) {
      if (request !== latestRequest) return;
      console.error('[session] the session could not be read:', error);
      if (store.getState().status === 'loading') store.setState({ status: 'unavailable' }, true);
    }
  }

  function follow(): () => void {
    const subscriptions = [
      listen('auth:cleanup-local', async (_event, cleanup) => {
        // Nothing of the account may be on the screen, or write to a store, while the stores are cleared.
        if (accountOf(store.getState())) store.setState({ status: 'loading' }, true);
        // Read this before the await: the next account may sign in during the cleanup, and needs no reload.
        const mustReload = hasHeldAccount;
        cleaning = cleanUpAccount(cleanup);
        await cleaning;
        // The next account must not see any data of the previous one. Only a reload clears the stores of all features
        // reliably.
        if (!mustReload) return refresh();
        isReloading = true;
        reloadWindow();
      }),
      listen(
        'auth:reauth-required',
        (_event, { reason, userId, sessionIncarnation }: AuthEvents['auth:reauth-required']) =>
          adopt({ user: null, reauthRequired: { userId: userId ?? '', reason }, sessionIncarnation }),
      ),
      listen('auth:oauth-complete', (_event, result) => {
        if (!result.passwordRecovery) void signedIn(result);
      }),
    ];
    return () => {
      for (const release of subscriptions) release();
    };
  }

  async function signedIn({ user, sessionIncarnation }: Pick<SigninAnswer, 'user' | 'sessionIncarnation'>) {
    latestRequest += 1;
    const request = latestRequest;
    await cleaning;
    if (!isReloading && request === latestRequest) adopt({ user, reauthRequired: null, sessionIncarnation });
  }

  return { store, refresh, follow, signedIn };
}

export type Session = ReturnType<typeof createSession>;

export const session = createSession();

export function useSession(): SessionState {
  return useStore(session.store);
}

/** Returns the user whose work is in the window, or null. */
export function accountOf(state: SessionState): SessionUser | null {
  return state.status === 'signed-in' || state.status === 'locked' ? state.user : null;
}

/** Returns the state that the first screen reports to the main process, or null while there is no screen. */
export function readinessOf(state: SessionState): StartupReadiness | null {
  if (state.status === 'signed-in') {
    return { uiState: 'authenticated', sessionIncarnation: state.sessionIncarnation, accountUserId: state.user.id };
  }
  if (state.status === 'signed-out' || state.status === 'locked') {
    const accountUserId = state.reauth?.userId || null;
    return { uiState: 'login', sessionIncarnation: state.sessionIncarnation, accountUserId };
  }
  return null;
}
