import { useStore } from 'zustand';
import { describeAuthError } from './describeAuthError.ts';
import { EmailSentView } from './EmailSentView.tsx';
import { ForgotPasswordView, RecoveryCompleteView, RecoveryEmailSentView, RecoveryView } from './recoveryViews.tsx';
import { SignInForm } from './SignInForm.tsx';
import type { SignIn, SignInState } from './signIn.ts';

export interface AuthViewProps {
  auth: SignIn;
  view: AuthViewModel;
}

export interface AuthViewModel extends Omit<SignInState, 'refusal'> {
  /** The refusal in words. */
  error: string | null;
}

/** The sign-in area: one view at a time. */
export function AuthViews({ auth }: { auth: SignIn }) {
  const { refusal, ...state } = useStore(auth.store);
  const error = refusal && describeAuthError(refusal, { provider: state.browserTrip });
  const View = viewOf(state.mode);
  return <View auth={auth} view={{ ...state, error }} />;
}

function viewOf(mode: SignInState['mode']) {
  switch (mode) {
    case 'email-sent':
      return EmailSentView;
    case 'forgot-password':
      return ForgotPasswordView;
    case 'recovery-email-sent':
      return RecoveryEmailSentView;
    case 'password-recovery':
      return RecoveryView;
    case 'password-recovery-complete':
      return RecoveryCompleteView;
    default:
      return SignInForm;
  }
}
