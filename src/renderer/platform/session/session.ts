/**
 * Who is signed in, as the main process says. The page never decides it: it asks at the start, takes the answers of a
 * sign-in, and follows the events of every other window.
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
  /** The main process did not answer; asking again may help. */
  | { status: 'unavailable' }
  | { status: 'signed-out'; sessionIncarnation: number; reauth: ReauthRequired | null }
  /** The session has ended under the window. Its work stays, and goes on once the same user has signed in again. */
  | { status: 'locked'; sessionIncarnation: number; reauth: ReauthRequired; user: SessionUser }
  | { status: 'signed-in'; sessionIncarnation: number; user: SessionUser };

type SessionFacts = Pick<SessionAnswer, 'user' | 'reauthRequired' | 'sessionIncarnation'>;

export function createSession({
  invoke = invokeMain,
  listen = onMainEvent,
  reloadWindow = () => location.reload(),
}: {
  invoke?: InvokeMain;
  listen?: OnMainEvent;
  reloadWindow?: () => void;
} = {}) {
  const store = createStore<SessionState>(() => ({ status: 'loading' }));
  /** Answers may overtake each other: only the newest question counts, and a sign-in meanwhile counts more. */
  let question = 0;
  /** Nobody comes in before everything of the last account is gone. */
  let cleaning: Promise<void> = Promise.resolve();
  /** An account has been in this window since the page was loaded, so its stores may hold something of it. */
  let hasHeldAccount = false;

  function adopt({ user, reauthRequired: reauth, sessionIncarnation }: SessionFacts): void {
    question += 1;
    const held = accountOf(store.getState());
    if (user) {
      hasHeldAccount = true;
      setCurrentAccount({ userId: user.id, sessionIncarnation });
      store.setState({ status: 'signed-in', sessionIncarnation, user }, true);
    } else if (reauth && reauth.userId === held?.id) {
      setCurrentAccount({ userId: held.id, signedIn: false, sessionIncarnation });
      store.setState({ status: 'locked', sessionIncarnation, reauth, user: held }, true);
    } else {
      setCurrentAccount({ userId: null, sessionIncarnation });
      store.setState({ status: 'signed-out', sessionIncarnation, reauth }, true);
    }
  }

  async function refresh(): Promise<void> {
    question += 1;
    const asked = question;
    try {
      const answer = await invoke('auth:get-session');
      if (asked === question) adopt(answer);
    } catch (error) {
      if (asked !== question) return;
      console.error('[session] the session could not be read:', error);
      if (store.getState().status === 'loading') store.setState({ status: 'unavailable' }, true);
    }
  }

  function follow(): () => void {
    const subscriptions = [
      listen('auth:cleanup-local', async (_event, cleanup) => {
        // Nothing of the account may be on the screen, or write to a store, while the stores are cleared.
        if (accountOf(store.getState())) store.setState({ status: 'loading' }, true);
        // Asked before the wait: the next account may come in during it, and needs no new page for itself.
        const mustReload = hasHeldAccount;
        cleaning = cleanUpAccount(cleanup);
        await cleaning;
        // The next account must see nothing of the last one, whatever store a feature keeps. Only a new page is sure to
        // hold none.
        if (mustReload) reloadWindow();
        else await refresh();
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
    question += 1;
    const asked = question;
    await cleaning;
    if (asked === question) adopt({ user, reauthRequired: null, sessionIncarnation });
  }

  return { store, refresh, follow, signedIn };
}

export type Session = ReturnType<typeof createSession>;

export const session = createSession();

export function useSession(): SessionState {
  return useStore(session.store);
}

/** Whose work the window holds. */
export function accountOf(state: SessionState): SessionUser | null {
  return state.status === 'signed-in' || state.status === 'locked' ? state.user : null;
}

/** What the main process expects the first screen to say of itself; nothing while there is no first screen. */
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
