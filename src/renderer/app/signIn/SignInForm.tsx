import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { ACCOUNT_PASSWORD_MIN_LENGTH } from '../../../shared/constants/passwordLimitsData.ts';
import { isFlagOn } from '../../bridge/index.ts';
import { Button, PasswordField, TextField } from '../../ui/index.ts';
import styles from './AuthView.module.css';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './AuthViews.tsx';

/** Signing in, and its twin for those who have no account yet. */
export function SignInForm({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const [email, setEmail] = useState(view.email);
  const [password, setPassword] = useState('');
  const isNew = view.mode === 'sign-up';
  const passwordFits = isNew ? password.length >= ACCOUNT_PASSWORD_MIN_LENGTH : password.length > 0;
  const submit = () => void (isNew ? auth.signUp : auth.signIn)(email.trim(), password);

  return (
    <AuthView title={t(isNew ? 'signUp.title' : 'signIn.title')} error={view.error} onSubmit={submit}>
      <TextField
        label={t('email')}
        type="email"
        autoComplete="username"
        autoFocus={!view.email}
        value={email}
        onChange={setEmail}
      />
      <PasswordField
        label={t('password')}
        autoComplete={isNew ? 'new-password' : 'current-password'}
        autoFocus={!!view.email}
        hint={isNew ? t('signUp.passwordHint', { count: ACCOUNT_PASSWORD_MIN_LENGTH }) : undefined}
        value={password}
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
      <p className={styles.aside}>
        {t(isNew ? 'signUp.toSignIn' : 'signIn.toSignUp')}{' '}
        <button type="button" className={styles.link} onClick={() => auth.show(isNew ? 'sign-in' : 'sign-up')}>
          {t(isNew ? 'signUp.toSignInAction' : 'signIn.toSignUpAction')}
        </button>
        {!isNew && (
          <>
            {' · '}
            <button type="button" className={styles.link} onClick={() => auth.show('forgot-password')}>
              {t('signIn.forgot')}
            </button>
          </>
        )}
      </p>
      <AuthOrDivider />
      <SocialButtons auth={auth} view={view} />
    </AuthView>
  );
}

export function AuthOrDivider() {
  const { t } = useTranslation('auth');
  return <div className={styles.divider}>{t('or')}</div>;
}

function SocialButtons({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const providers: SocialProvider[] = [
    'google',
    'kakao',
    ...(isFlagOn('APPLE_SIGNIN_ENABLED') ? ['apple' as const] : []),
  ];
  return (
    <div className={styles.social}>
      {providers.map((provider) => (
        <Button key={provider} fullWidth disabled={view.busy} onClick={() => void auth.signInWith(provider)}>
          {t(`social.${provider}`)}
        </Button>
      ))}
      {view.browserTrip && !view.error && (
        <p className={styles.aside} role="status">
          {t('social.waiting')}
        </p>
      )}
    </div>
  );
}
