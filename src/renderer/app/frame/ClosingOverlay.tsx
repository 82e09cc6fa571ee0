import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { windowClose } from '../../platform/closing/index.ts';
import styles from './ClosingOverlay.module.css';

/** Covers the window while it saves before closing or signing out. Only visible if that takes a while. */
export function ClosingOverlay() {
  const { t } = useTranslation();
  const closing = useStore(windowClose.store, (state) => state.closing);
  if (!closing) return null;
  return (
    <div className={styles.veil} role="status">
      {t(closing === 'window' ? 'closing' : 'signingOut')}
    </div>
  );
}
