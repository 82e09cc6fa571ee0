import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './AuthViews.tsx';
import { LocalOutboxNotice } from './LocalOutboxNotice.tsx';

export function EmailSentView({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const [resent, setResent] = useState(false);
  const resend = () => void auth.resendConfirmation().then(() => setResent(auth.store.getState().refusal === null));
  return (
    <AuthView
      title={t('emailSent.title')}
      detail={t('emailSent.body', { email: view.email })}
      error={view.error}
      onSubmit={resend}
    >
      <LocalOutboxNotice email={view.email} />
      {resent && <p role="status">{t('emailSent.resent')}</p>}
      <Button type="submit" fullWidth busy={view.busy}>
        {t('emailSent.resend')}
      </Button>
      <Button variant="quiet" fullWidth onClick={() => auth.show('sign-in')}>
        {t('back')}
      </Button>
    </AuthView>
  );
}
