import { useStore } from 'zustand';
import { type AuthViewModel, authViewModel } from './authViewModel.ts';
import { EmailSentView, RecoveryEmailSentView } from './mailSentViews.tsx';
import { ForgotPasswordView, RecoveryCompleteView, RecoveryView } from './recoveryViews.tsx';
import { SignInForm, SocialSignInForm } from './SignInForm.tsx';
import type { SignIn } from './signIn.ts';

/** Shows the current view of the sign-in area. */
export function AuthViews({ auth, ...facts }: { auth: SignIn } & Pick<AuthViewModel, 'account' | 'occasion'>) {
  const view = authViewModel(useStore(auth.store), facts);
  const View = viewOf(view);
  // The key resets the fields and moves the focus when the view changes.
  return <View key={view.mode} auth={auth} view={view} />;
}

function viewOf({ mode, account }: AuthViewModel) {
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
      return account === '' ? SocialSignInForm : SignInForm;
  }
}
