import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './authViewModel.ts';

export function EmailSentView({ auth, view }: AuthViewProps) {
  const { t } = useTranslation('auth');
  const [resent, setResent] = useState(false);
  const resend = async () => {
    setResent(false);
    setResent(await auth.resendConfirmation(view.email));
  };
  return (
    <AuthView
      title={t('emailSent.title')}
      detail={t('emailSent.body', { email: view.email })}
      error={view.error}
      onSubmit={() => void resend()}
    >
      {resent && !view.busy && <p role="status">{t('emailSent.resent')}</p>}
      <Button type="submit" fullWidth busy={view.busy}>
        {t('emailSent.resend')}
      </Button>
      <Button variant="quiet" fullWidth onClick={() => auth.show('sign-in')}>
        {t('back')}
      </Button>
    </AuthView>
  );
}
