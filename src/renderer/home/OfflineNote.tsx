import { CloudOff } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { projects } from '../project/index.ts';
import styles from './OfflineNote.module.css';

/** Shown above a project list that could not be updated from the server. */
export function OfflineNote() {
  const { t } = useTranslation();
  const isShown = useStore(projects.store, ({ isOffline, status }) => isOffline && status === 'ready');
  if (!isShown) return null;
  return (
    <p className={styles.note} role="status">
      <CloudOff size={16} strokeWidth={1.6} aria-hidden />
      {t('boardList.offline')}
    </p>
  );
}
