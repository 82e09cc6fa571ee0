import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import styles from './AuthView.module.css';

/** Without a configured server the mails of this computer's own one lie in its outbox; nothing is ever sent. */
export function LocalOutboxNotice({ email }: { email: string }) {
  const { t } = useTranslation('auth');
  const [outbox, setOutbox] = useState<string | null>(null);
  useEffect(() => {
    invokeMain('supabase:get-config').then(
      ({ url }) => setOutbox(localOutbox(url, email)),
      () => setOutbox(null),
    );
  }, [email]);
  if (!outbox) return null;
  return (
    <p className={styles.aside}>
      {t('localOutbox.body')}{' '}
      <a className={styles.link} href={outbox} target="_blank" rel="noreferrer">
        {t('localOutbox.open')}
      </a>
    </p>
  );
}

function localOutbox(backEnd: string, email: string): string | null {
  const address = URL.parse(backEnd);
  if (!address || !['127.0.0.1', 'localhost', '[::1]'].includes(address.hostname)) return null;
  return `${address.origin}/outbox?to=${encodeURIComponent(email)}`;
}
