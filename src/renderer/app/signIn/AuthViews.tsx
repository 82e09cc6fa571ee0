import { useStore } from 'zustand';
import { type AuthViewModel, authViewModel } from './authViewModel.ts';
import { EmailSentView, RecoveryEmailSentView } from './mailSentViews.tsx';
import { ForgotPasswordView, RecoveryCompleteView, RecoveryView } from './recoveryViews.tsx';
import { SignInForm, SocialSignInForm } from './SignInForm.tsx';
import type { SignIn } from './signIn.ts';

/** The sign-in area: one view at a time. */
export function AuthViews({ auth, ...facts }: { auth: SignIn } & Pick<AuthViewModel, 'account' | 'occasion'>) {
  const view = authViewModel(useStore(auth.store), facts);
  const View = viewOf(view);
  // Every view begins anew, with the focus in its first field.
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
