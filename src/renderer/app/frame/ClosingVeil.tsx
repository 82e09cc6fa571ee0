import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { windowClose } from '../../platform/closing/index.ts';
import styles from './ClosingVeil.module.css';

/** Seen only when saving before a close takes longer than a moment. */
export function ClosingVeil() {
  const { t } = useTranslation();
  const closing = useStore(windowClose.store, (state) => state.closing);
  if (!closing) return null;
  return (
    <div className={styles.veil} role="status">
      {t('closing')}
    </div>
  );
}
