/**
 * What the sign-in screens do, apart from how they look. The store never holds a password; only the wait for a
 * confirmation keeps one, for as long as it lasts.
 */
import { createStore } from 'zustand';
import type { OAuthComplete, OAuthFailure, SigninAnswer, SocialProvider } from '../../../shared/channels/auth.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { createConfirmationWait } from './confirmationWait.ts';
import type { AuthErrorFacts } from './describeAuthError.ts';

export type SignInMode =
  | 'sign-in'
  | 'sign-up'
  | 'email-sent'
  | 'forgot-password'
  | 'recovery-email-sent'
  | 'password-recovery'
  | 'password-recovery-complete';

export interface SignInState {
  mode: SignInMode;
  /** Carried from view to view, so that nobody types it twice. */
  email: string;
  busy: boolean;
  refusal: AuthErrorFacts | null;
  /** The sign-in that goes on in the browser. */
  browserTrip: SocialProvider | null;
  recoveryId: string | null;
  /** The account has an authenticator app, which has to agree to a new password. */
  needsCode: boolean;
}

const START: SignInState = {
  mode: 'sign-in',
  email: '',
  busy: false,
  refusal: null,
  browserTrip: null,
  recoveryId: null,
  needsCode: false,
};

const SOCIAL_CHANNELS = {
  google: 'auth:signin-google',
  kakao: 'auth:signin-kakao',
  apple: 'auth:signin-apple',
} as const satisfies Record<SocialProvider, string>;

export function createSignIn({
  invoke = invokeMain,
  onSignedIn,
}: {
  invoke?: InvokeMain;
  onSignedIn: (answer: SigninAnswer) => void;
}) {
  const store = createStore<SignInState>(() => START);
  const set = (change: Partial<SignInState>) => store.setState(change);
  const waitForConfirmation = createConfirmationWait({
    invoke,
    isWaiting: () => store.getState().mode === 'email-sent',
    onSignedIn,
  });

  /** One step at a time; its refusal shows until the next one. True: it was accepted. */
  async function step<Answer extends { ok: boolean }>(
    ask: () => Promise<Answer>,
    accepted: (answer: Extract<Answer, { ok: true }>) => void | Promise<void>,
    refused: (answer: Extract<Answer, { ok: false }>) => Partial<SignInState> = () => ({}),
  ): Promise<boolean> {
    if (store.getState().busy) return false;
    set({ busy: true, refusal: null });
    try {
      const answer = await ask();
      if (answer.ok) await accepted(answer as Extract<Answer, { ok: true }>);
      else set({ refusal: answer as AuthErrorFacts, ...refused(answer as Extract<Answer, { ok: false }>) });
      return answer.ok;
    } catch (error) {
      set({ refusal: { message: error instanceof Error ? error.message : String(error) } });
      return false;
    } finally {
      set({ busy: false });
    }
  }

  function signIn(email: string, password: string): Promise<boolean> {
    set({ email, browserTrip: null });
    return step(() => invoke('auth:signin', { email, password }), onSignedIn);
  }

  function signUp(email: string, password: string): Promise<boolean> {
    set({ email });
    return step(
      () => invoke('auth:signup', { email, password }),
      async (answer) => {
        if (answer.needsEmailConfirmation) {
          set({ mode: 'email-sent' });
          void waitForConfirmation({ email, password });
          return;
        }
        // The account stands, but only a sign-in begins a session.
        const signedIn = await invoke('auth:signin', { email, password });
        if (signedIn.ok) onSignedIn(signedIn);
        else set({ mode: 'sign-in', refusal: signedIn });
      },
    );
  }

  return {
    store,
    signIn,
    signUp,
    show: (mode: SignInMode, email = store.getState().email) => set({ mode, email, refusal: null }),
    signInWith(provider: SocialProvider) {
      set({ browserTrip: null });
      return step(
        () => invoke(SOCIAL_CHANNELS[provider]),
        () => set({ browserTrip: provider }),
      );
    },
    /** With the password, where it has just been typed, the program signs in once the address is confirmed. */
    resendConfirmation: (email: string, password?: string) =>
      step(
        () => invoke('auth:resend-confirmation', { email }),
        () => {
          set({ mode: 'email-sent', email });
          if (password) void waitForConfirmation({ email, password });
        },
      ),
    requestRecovery(email: string) {
      set({ email });
      return step(
        () => invoke('auth:request-password-recovery', { email }),
        () => set({ mode: 'recovery-email-sent' }),
      );
    },
    completeRecovery(newPassword: string, code: string) {
      const { recoveryId, needsCode } = store.getState();
      return step(
        () =>
          invoke('auth:complete-password-recovery', {
            recoveryId: recoveryId ?? '',
            newPassword,
            ...(needsCode && { mfaCode: code }),
          }),
        () => set({ mode: 'password-recovery-complete', recoveryId: null, needsCode: false }),
        ({ error, recoveryEnded }) =>
          recoveryEnded
            ? { mode: 'forgot-password', recoveryId: null, needsCode: false }
            : { needsCode: needsCode || error === 'password_recovery_mfa_required' },
      );
    },
    async cancelRecovery() {
      const { recoveryId } = store.getState();
      set({ ...START, email: store.getState().email });
      // A grant that is gone already needs no canceling.
      if (recoveryId) await invoke('auth:cancel-password-recovery', { recoveryId }).catch(() => {});
    },
    /** A link from a mail or the browser came back to the program. One that signs in ends this screen. */
    linkAccepted(result: OAuthComplete) {
      const { email } = store.getState();
      if (result.passwordRecovery) set({ ...START, email, mode: 'password-recovery', recoveryId: result.recoveryId });
    },
    linkRefused: (failure: OAuthFailure) => set({ refusal: failure }),
    /** The next person to see this screen finds nothing of the last one. */
    reset: () => store.setState(START, true),
  };
}

export type SignIn = ReturnType<typeof createSignIn>;
