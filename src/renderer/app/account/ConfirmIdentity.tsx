import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReauthState, SocialProvider } from '../../../shared/channels/auth.ts';
import { invokeMain, useMainEvent } from '../../bridge/index.ts';
import { Button, Form, FormFailure, PasswordField } from '../../ui/index.ts';
import { describeAuthError, fieldOfAuthError } from '../signIn/describeAuthError.ts';
import styles from './account.module.css';
import { accountErrorText } from './describeAccountError.ts';
import { useSending } from './useSending.ts';

/** Asks the signed-in user to confirm their identity with the password or through the browser. */
export function ConfirmIdentity({ ways, onProven }: { ways: ReauthState; onProven: () => void }) {
  const { t } = useTranslation(['account', 'auth']);
  const [password, setPassword] = useState('');
  const [trip, setTrip] = useState<SocialProvider | null>(null);
  const [linkFailure, setLinkFailure] = useState<string | null>(null);
  const { sending, failure, check } = useSending();

  useMainEvent('auth:oauth-complete', (result) => {
    if (!result.passwordRecovery && result.reauth) onProven();
  });
  useMainEvent('auth:oauth-error', (refusal) => {
    // Other links can fail meanwhile. The user can still finish in the browser.
    if (!trip || !refusal.reauth) return;
    setTrip(null);
    setLinkFailure(describeAuthError(refusal, { provider: trip }));
  });

  const provePassword = async () => {
    setLinkFailure(null);
    const proven = await check(async () => {
      const answer = await invokeMain('auth:reauthenticate-password', { password });
      return answer.ok ? null : answer;
    });
    if (proven) onProven();
  };
  const goToBrowser = async (provider: SocialProvider) => {
    setLinkFailure(null);
    const gone = await check(async () => {
      const answer = await invokeMain('auth:reauthenticate-oauth', { provider });
      return answer.ok ? null : answer;
    });
    setTrip(gone ? provider : null);
  };

  const text = linkFailure ?? (failure && accountErrorText(failure));
  const isAboutPassword = !linkFailure && failure !== null && fieldOfAuthError(failure) === 'password';
  return (
    <Form onSubmit={() => void provePassword()}>
      <p>{t('prove.detail')}</p>
      <FormFailure text={isAboutPassword ? null : text} />
      {ways.method === 'password' && (
        <div className={styles.side}>
          <PasswordField
            aria-label={t('prove.password')}
            placeholder={t('prove.password')}
            className={styles.wide}
            autoComplete="current-password"
            autoFocus
            value={password}
            error={isAboutPassword ? text : null}
            onChange={setPassword}
          />
          <Button type="submit" variant="primary" busy={sending} disabled={!password}>
            {t('prove.submit')}
          </Button>
        </div>
      )}
      {ways.method === 'unsupported' && <p>{t('prove.unsupported')}</p>}
      {ways.providers.map((provider) => (
        <Button key={provider} fullWidth disabled={sending} onClick={() => void goToBrowser(provider)}>
          {t(`auth:social.${provider}`)}
        </Button>
      ))}
      {trip && <p role="status">{t('prove.waiting')}</p>}
    </Form>
  );
}
