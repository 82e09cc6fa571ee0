import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import styles from './SignInScreen.module.css';

/**
 * Covers a window while its session is expired. The open work stays behind the dialog. A native modal dialog is always on
 * top, so no other dialog can cover it.
 */
export function ExpiredSessionDialog({ children }: { children: ReactNode }) {
  const { t } = useTranslation('auth');
  const card = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const dialog = card.current;
    dialog?.showModal();
    dialog?.querySelector<HTMLInputElement>('input[type=password]')?.focus();
    // Closing the dialog returns the focus to the page; removing it would not.
    return () => dialog?.close();
  }, []);
  return (
    <dialog
      ref={card}
      className={styles.card}
      closedby="none"
      aria-label={t('again.title')}
      // The page behind handles these events in the whole window. Backspace would delete its selected objects.
      onKeyDown={(event) => event.stopPropagation()}
      onPaste={(event) => event.stopPropagation()}
    >
      {children}
    </dialog>
  );
}
