import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { invokeMain } from '../../bridge/index.ts';
import { TextButton } from '../../ui/index.ts';
import styles from './AuthView.module.css';

/** The main process passes this in the page's address. */
const usesLocalServer = new URLSearchParams(location.search).get('server') === 'local';

/** The local server sends no email, so this opens its outbox in the browser. */
export function LocalOutboxNotice({ email }: { email: string }) {
  const { t } = useTranslation('auth');
  const [backEnd, setBackEnd] = useState<string | null>(null);
  const [outcome, setOutcome] = useState<'opening' | 'failed' | null>(null);
  useEffect(() => {
    if (!usesLocalServer) return;
    invokeMain('supabase:get-config').then(
      ({ url }) => setBackEnd(url),
      () => setBackEnd(null),
    );
  }, []);
  if (!backEnd) return null;
  const open = async () => {
    // The browser may take several seconds to appear. Without a message, the click seems to have no effect.
    setOutcome('opening');
    const url = `${backEnd}/outbox${email && `?to=${encodeURIComponent(email)}`}`;
    const answer = await invokeMain('link:open-external', { url }).catch(() => null);
    if (!answer?.ok) setOutcome('failed');
  };
  return (
    <p className={styles.outbox}>
      {t('localOutbox.body')} <TextButton onClick={() => void open()}>{t('localOutbox.open')}</TextButton>{' '}
      <span role="status">{outcome && t(`localOutbox.${outcome}`)}</span>
    </p>
  );
}
