/*
 * Leads through resetting a forgotten password: requesting the email, choosing the new password,
 * and returning to sign-in. Typed text lives in each view, while `view` supplies the errors, the
 * busy state and whether a code is needed. Each step calls `auth` and does not choose the next
 * view itself, except for the plain ways back to sign-in.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { Button, PasswordField, TextField } from '../../ui/index.ts';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './authViewModel.ts';

export function ForgotPasswordView({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  // Starts with the address already known to `view`, for example from the sign-in form. Later
  // changes stay here until they are sent or the user goes back, and both of these trim the
  // address.
  const [email, setEmail] = useState(view.email);
  return (
    <AuthView
      title={t('forgot.title')}
      detail={t('forgot.body')}
      error={view.error}
      onSubmit={() => void auth.requestRecovery(email.trim())}
    >
      <TextField
        label={t('email')}
        type="email"
        autoComplete="username"
        autoFocus
        value={email}
        error={view.fieldErrors.email}
        onChange={setEmail}
      />
      <Button type="submit" variant="primary" fullWidth busy={view.busy} disabled={!email.includes('@')}>
        {t('forgot.submit')}
      </Button>
      <Button variant="quiet" fullWidth onClick={() => auth.show('sign-in', email.trim())}>
        {t('back')}
      </Button>
    </AuthView>
  );
}

export function RecoveryView({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const [password, setPassword] = useState('');
  // Holds at most six digits. The input is stripped before it is cut, so '12 34 56' becomes
  // '123456'. Cutting first would leave only '1234'.
  const [code, setCode] = useState('');
  // The code counts only once `needsCode` is set, so the first attempt can be sent with an empty
  // one.
  const ready = password.length >= ACCOUNT_PASSWORD_MIN_LENGTH && (!view.needsCode || /^\d{6}$/.test(code));
  // Cancelling is disabled while a request is running, so it cannot overlap with a password change
  // that was just submitted.
  return (
    <AuthView
      title={t('recovery.title')}
      error={view.error}
      onSubmit={() => void auth.completeRecovery(password, code)}
    >
      <PasswordField
        label={t('recovery.newPassword')}
        autoComplete="new-password"
        autoFocus
        hint={t('signUp.passwordHint', { count: ACCOUNT_PASSWORD_MIN_LENGTH })}
        value={password}
        error={view.fieldErrors.password}
        onChange={setPassword}
      />
      {view.needsCode && (
        <TextField
          label={t('recovery.code')}
          inputMode="numeric"
          autoComplete="one-time-code"
          autoFocus
          value={code}
          error={view.fieldErrors.code}
          // No `maxLength`: it would cut off a digit if the code is copied with a space.
          onChange={(text) => setCode(text.replace(/\D/g, '').slice(0, 6))}
        />
      )}
      <Button type="submit" variant="primary" fullWidth busy={view.busy} disabled={!ready}>
        {t('recovery.submit')}
      </Button>
      <Button variant="quiet" fullWidth disabled={view.busy} onClick={() => void auth.cancelRecovery()}>
        {t('recovery.cancel')}
      </Button>
    </AuthView>
  );
}

export function RecoveryCompleteView({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  // Submitting only switches to the sign-in view. Nobody is signed in by this step.
  return (
    <AuthView
      title={t('recoveryComplete.title')}
      detail={t('recoveryComplete.body')}
      error={view.error}
      onSubmit={() => auth.show('sign-in')}
    >
      <Button type="submit" variant="primary" fullWidth autoFocus>
        {t('signIn.submit')}
      </Button>
    </AuthView>
  );
}
