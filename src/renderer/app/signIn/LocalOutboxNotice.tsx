import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import { TextButton } from '../../ui/index.ts';
import styles from './AuthView.module.css';

/** The main process passes this in the page's address. */
const usesLocalServer = new URLSearchParams(location.search).get('server') === 'local';

/** The local server sends no email, so this links to its outbox. */
export function LocalOutboxNotice({ email }: { email: string }) {
  const { t } = useTranslation('auth');
  const [backEnd, setBackEnd] = useState<string | null>(null);
  useEffect(() => {
    if (!usesLocalServer) return;
    invokeMain('supabase:get-config').then(
      ({ url }) => setBackEnd(url),
      () => setBackEnd(null),
    );
  }, []);
  if (!backEnd) return null;
  const outbox = `${backEnd}/outbox${email && `?to=${encodeURIComponent(email)}`}`;
  return (
    <p className={styles.outbox}>
      {t('localOutbox.body')} <TextButton href={outbox}>{t('localOutbox.open')}</TextButton>
    </p>
  );
}
