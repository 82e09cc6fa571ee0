/*
 * Lets a user sign in or create an account with an address and password, with social sign-in as
 * the other route. One form serves three cases, told apart by `view.mode` and `view.account`:
 * sign-in, sign-up, and signing in again to a known account. Typed text stays in local state.
 * Submitting hands it to `auth`, and progress and errors come back through `view`.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { Button, PasswordField, TextButton, TextField } from '../../ui/index.ts';
import { LegalLinks } from '../legal/LegalLinks.tsx';
import styles from './AuthView.module.css';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './authViewModel.ts';
import { AuthOrDivider, SocialButtons } from './SocialButtons.tsx';

/** The forms for signing in and for creating an account. */
export function SignInForm({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const [typedEmail, setEmail] = useState(view.email);
  const [password, setPassword] = useState('');
  // Only null means that anybody may sign in. An empty `view.account` also counts as fixed, and
  // then `isNew` is false whatever the mode is.
  const isFixed = view.account !== null;
  const isNew = view.mode === 'sign-up' && !isFixed;
  // The known account takes precedence over typed text. Only typed text is trimmed, and the field
  // itself keeps the spaces.
  const email = view.account ?? typedEmail.trim();
  // The minimum length applies to new passwords only. Signing in needs just one character, so an
  // existing shorter password can still be sent.
  const passwordFits = isNew ? password.length >= ACCOUNT_PASSWORD_MIN_LENGTH : password.length > 0;
  const title = isNew ? 'signUp.title' : 'signIn.title';

  // The chosen `auth` function is called without its object, so `signUp` and `signIn` must not
  // depend on `this`.
  return (
    <AuthView
      title={t(isFixed ? 'again.title' : title)}
      detail={view.occasion}
      error={view.error}
      onSubmit={() => void (isNew ? auth.signUp : auth.signIn)(email, password)}
    >
      {view.isUnconfirmed && (
        <Button fullWidth busy={view.busy} onClick={() => void auth.resendConfirmation(email, password)}>
          {t('sendAgain')}
        </Button>
      )}
      <TextField
        label={t('email')}
        type="email"
        autoComplete="username"
        autoFocus={!email}
        readOnly={isFixed}
        value={view.account ?? typedEmail}
        error={view.fieldErrors.email}
        onChange={setEmail}
      />
      <PasswordField
        label={t('password')}
        autoComplete={isNew ? 'new-password' : 'current-password'}
        autoFocus={!!email}
        hint={isNew ? t('signUp.passwordHint', { count: ACCOUNT_PASSWORD_MIN_LENGTH }) : undefined}
        value={password}
        error={view.fieldErrors.password}
        onChange={setPassword}
      />
      <Button
        type="submit"
        variant="primary"
        fullWidth
        busy={view.busy}
        disabled={!email.includes('@') || !passwordFits}
      >
        {t(isNew ? 'signUp.submit' : 'signIn.submit')}
      </Button>
      {isNew && (
        <p className={styles.aside}>
          {t('signUp.agreement')}
          <br />
          <LegalLinks />
        </p>
      )}
      <p className={styles.aside}>
        {!isFixed && t(isNew ? 'signUp.toSignIn' : 'signIn.toSignUp')}{' '}
        {!isFixed && (
          <TextButton onClick={() => auth.show(isNew ? 'sign-in' : 'sign-up', email)}>
            {t(isNew ? 'signUp.toSignInAction' : 'signIn.toSignUpAction')}
          </TextButton>
        )}
        {!isFixed && !isNew && ' · '}
        {!isNew && <TextButton onClick={() => auth.show('forgot-password', email)}>{t('signIn.forgot')}</TextButton>}
      </p>
      <AuthOrDivider />
      <SocialButtons auth={auth} view={view} />
    </AuthView>
  );
}

/** For an account without an email address, which has no password either. */
export function SocialSignInForm({ auth, view }: AuthViewProps) {
  // There is no text to submit, so `onSubmit` does nothing. Sign-in starts from the clicks in
  // `SocialButtons`.
  const { t } = useTranslation('auth');
  return (
    <AuthView title={t('again.title')} detail={view.occasion} error={view.error} onSubmit={() => {}}>
      <SocialButtons auth={auth} view={view} />
    </AuthView>
  );
}
