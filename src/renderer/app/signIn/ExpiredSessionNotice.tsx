import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { session, useSession } from '../../platform/session/session.ts';
import styles from './SignInScreen.module.css';

const REFRESH_INTERVAL_MS = 1_000;

/** Covers a window with a document or a tour while its session is expired. Users can only sign in in the main window. */
export function ExpiredSessionNotice() {
  const isExpired = useSession().status === 'locked';
  return isExpired && <Notice />;
}

function Notice() {
  const { t } = useTranslation('auth');
  const card = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    const dialog = card.current;
    dialog?.showModal();
    // Only the main window is notified when the user has signed in.
    const timer = setInterval(() => void session.refresh(), REFRESH_INTERVAL_MS);
    return () => {
      clearInterval(timer);
      // Closing the dialog returns the focus to the document; removing it would not.
      dialog?.close();
    };
  }, []);
  return (
    <dialog
      ref={card}
      className={styles.card}
      closedby="none"
      aria-label={t('again.title')}
      onKeyDown={(event) => event.stopPropagation()}
      onPaste={(event) => event.stopPropagation()}
    >
      <h1>{t('again.title')}</h1>
      <p>{t('again.inMainWindow')}</p>
    </dialog>
  );
}
