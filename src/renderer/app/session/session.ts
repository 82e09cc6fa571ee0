/**
 * Who is signed in, as the main process says. The page never decides it: it asks at the start, takes the answers of a
 * sign-in, and follows the events of every other window.
 */
import { createStore, useStore } from 'zustand';
import type { StartupReadiness } from '../../../shared/channels/app.ts';
import type { AuthEvents, SessionAnswer, SessionUser, SigninAnswer } from '../../../shared/channels/auth.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { type InvokeMain, invokeMain, type OnMainEvent, onMainEvent } from '../../bridge/index.ts';
import { cleanUpAccount } from './accountCleanup.ts';

export type SessionState =
  | { status: 'loading' }
  /** The main process did not answer; asking again may help. */
  | { status: 'unavailable' }
  | { status: 'signed-out'; sessionIncarnation: number; reauth: { userId: string | null; reason: string } | null }
  | { status: 'signed-in'; sessionIncarnation: number; user: SessionUser };

type SessionFacts = Pick<SessionAnswer, 'user' | 'reauthRequired' | 'sessionIncarnation'>;

export function createSession({
  invoke = invokeMain,
  listen = onMainEvent,
}: {
  invoke?: InvokeMain;
  listen?: OnMainEvent;
} = {}) {
  const store = createStore<SessionState>(() => ({ status: 'loading' }));
  /** Answers may overtake each other: only the newest question counts, and a sign-in meanwhile counts more. */
  let question = 0;

  function adopt({ user, reauthRequired, sessionIncarnation }: SessionFacts): void {
    question += 1;
    setCurrentAccount({ userId: user?.id ?? null, sessionIncarnation });
    store.setState(
      user
        ? { status: 'signed-in', sessionIncarnation, user }
        : { status: 'signed-out', sessionIncarnation, reauth: reauthRequired },
      true,
    );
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
      listen('auth:cleanup-local', async () => {
        await cleanUpAccount();
        await refresh();
      }),
      listen(
        'auth:reauth-required',
        (_event, { reason, userId, sessionIncarnation }: AuthEvents['auth:reauth-required']) =>
          adopt({ user: null, reauthRequired: { userId: userId ?? '', reason }, sessionIncarnation }),
      ),
      listen('auth:oauth-complete', (_event, result) => {
        if (!result.passwordRecovery) signedIn(result);
      }),
    ];
    return () => {
      for (const release of subscriptions) release();
    };
  }

  function signedIn({ user, sessionIncarnation }: Pick<SigninAnswer, 'user' | 'sessionIncarnation'>): void {
    adopt({ user, reauthRequired: null, sessionIncarnation });
  }

  return { store, refresh, follow, signedIn };
}

export type Session = ReturnType<typeof createSession>;

export const session = createSession();

export function useSession(): SessionState {
  return useStore(session.store);
}

/** What the main process expects the first screen to say of itself; nothing while there is no first screen. */
export function readinessOf(state: SessionState): StartupReadiness | null {
  if (state.status === 'signed-in') {
    return { uiState: 'authenticated', sessionIncarnation: state.sessionIncarnation, accountUserId: state.user.id };
  }
  if (state.status === 'signed-out') {
    const accountUserId = state.reauth?.userId || null;
    return { uiState: 'login', sessionIncarnation: state.sessionIncarnation, accountUserId };
  }
  return null;
}
