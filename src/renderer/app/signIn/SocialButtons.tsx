/*
 * Offers a button for each sign-in provider and starts the chosen one through `auth.signInWith`.
 * The divider sets these buttons apart from a password form.
 */
import { useTranslation } from 'react-i18next';
import type { SocialProvider } from '../../../shared/channels/auth.ts';
import { isFlagOn } from '../../bridge/index.ts';
import { Button } from '../../ui/index.ts';
import styles from './AuthView.module.css';
import type { AuthViewProps } from './authViewModel.ts';

export function SocialButtons({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const providers: SocialProvider[] = [
    'google',
    'kakao',
    ...(isFlagOn('APPLE_SIGNIN_ENABLED') ? ['apple' as const] : []),
  ];
  // `authViewModel` uses `browserTrip` to name the provider in an error, so it may be set together
  // with a refusal. The waiting message is then hidden, so that it does not contradict the error.
  return (
    <div className={styles.social}>
      {providers.map((provider) => (
        <Button
          key={provider}
          aria-label={t(`social.${provider}`)}
          disabled={view.busy}
          onClick={() => void auth.signInWith(provider)}
        >
          {t(`providers.${provider}`)}
        </Button>
      ))}
      {view.browserTrip && !view.refusal && (
        <p className={styles.aside} role="status">
          {t('social.waiting')}
        </p>
      )}
    </div>
  );
}

export function AuthOrDivider() {
  const { t } = useTranslation('auth');
  return <div className={styles.divider}>{t('or')}</div>;
}
