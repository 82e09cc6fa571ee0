import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { session, useSession } from '../../platform/session/session.ts';
import { ExpiredSessionDialog } from './ExpiredSessionDialog.tsx';

const REFRESH_INTERVAL_MS = 1_000;

/** Covers a window with a document or a tour while its session is expired. Users can only sign in in the main window. */
export function ExpiredSessionNotice() {
  const isExpired = useSession().status === 'locked';
  return isExpired && <Notice />;
}

function Notice() {
  const { t } = useTranslation('auth');
  useEffect(() => {
    // Only the main window is notified when the user has signed in.
    const timer = setInterval(() => void session.refresh(), REFRESH_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);
  return (
    <ExpiredSessionDialog>
      <h1>{t('again.title')}</h1>
      <p>{t('again.inMainWindow')}</p>
    </ExpiredSessionDialog>
  );
}
