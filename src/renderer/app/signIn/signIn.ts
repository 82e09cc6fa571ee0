/**
 * The state and the actions of the sign-in screens. The store never contains a password; only `waitForConfirmation`
 * keeps one while it runs.
 */
import { createStore } from 'zustand';
import type { OAuthComplete, OAuthFailure, SigninAnswer, SocialProvider } from '../../../shared/channels/auth.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import type { AuthErrorFacts } from './authRefusals.ts';
import { createConfirmationWait } from './confirmationWait.ts';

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
  /** Shared by all views, so that users don't enter it twice. */
  email: string;
  busy: boolean;
  refusal: AuthErrorFacts | null;
  /** The provider of a sign-in that continues in the browser. */
  browserTrip: SocialProvider | null;
  recoveryId: string | null;
  /** The account requires the code of an authenticator app to change the password. */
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

  /** Runs one request at a time and shows its error until the next one. Returns true if it succeeded. */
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
        // Creating an account does not start a session, so sign in.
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
    /** With a password, the program signs in as soon as the address is confirmed. */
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
      // Canceling fails if the recovery has already expired.
      if (recoveryId) await invoke('auth:cancel-password-recovery', { recoveryId }).catch(() => {});
    },
    /** Handles a link from an email or the browser. If it signed the user in, the session closes this screen. */
    linkAccepted(result: OAuthComplete) {
      const { email } = store.getState();
      if (result.passwordRecovery) set({ ...START, email, mode: 'password-recovery', recoveryId: result.recoveryId });
    },
    linkRefused(failure: OAuthFailure) {
      // The link arrived while `waitForConfirmation` was asking the server. Its next attempt signs in.
      const isWaiting = store.getState().mode === 'email-sent';
      if (!isWaiting || failure.error !== 'auth_transition_in_progress') set({ refusal: failure });
    },
    /** Clears the state, so that the next user does not see it. */
    reset: () => store.setState(START, true),
  };
}

export type SignIn = ReturnType<typeof createSignIn>;
