/*
 * Tells the user that an email was sent, and lets them request it again or go back. The views for
 * confirmation and recovery differ only in their texts and in the function that sends.
 * `MailSentView` does the work for both.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import { AuthView } from './AuthView.tsx';
import type { AuthViewProps } from './authViewModel.ts';

export function EmailSentView(props: AuthViewProps) {
  // The function is passed without its object, and is later called with the address alone.
  return <MailSentView {...props} texts="emailSent" send={props.auth.resendConfirmation} />;
}

export function RecoveryEmailSentView(props: AuthViewProps) {
  return <MailSentView {...props} texts="recoverySent" send={props.auth.requestRecovery} />;
}

function MailSentView({
  auth,
  view,
  texts,
  send,
}: AuthViewProps & {
  texts: 'emailSent' | 'recoverySent';
  /** Returns true if the email was sent. */
  send: (email: string) => Promise<boolean>;
}) {
  const { t } = useTranslation('auth');
  const [sentAgain, setSentAgain] = useState(false);
  const sendAgain = async () => {
    // Hides the earlier success message first. After a refused attempt it stays hidden, and after
    // another success it appears anew.
    setSentAgain(false);
    setSentAgain(await send(view.email));
  };
  return (
    <AuthView
      title={t(`${texts}.title`)}
      detail={t(`${texts}.body`, { email: view.email })}
      error={view.error}
      onSubmit={() => void sendAgain()}
    >
      {sentAgain && <p role="status">{t('sentAgain')}</p>}
      <Button type="submit" fullWidth busy={view.busy}>
        {t('sendAgain')}
      </Button>
      <Button variant="quiet" fullWidth onClick={() => auth.show('sign-in')}>
        {t('back')}
      </Button>
    </AuthView>
  );
}
