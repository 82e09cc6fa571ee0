import { CloudOff } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { useSession } from '../platform/session/session.ts';
import { projects } from '../project/index.ts';
import styles from './OfflineNote.module.css';

/** Shown above a project list that could not be updated from the server. */
export function OfflineNote() {
  const { t } = useTranslation();
  const isOffline = useStore(projects.store, (state) => state.isOffline && state.status === 'ready');
  // Without a session, the list can't be updated either, but the connection may be fine.
  const isExpired = useSession().status === 'locked';
  if (!isOffline || isExpired) return null;
  return (
    <p className={styles.note} role="status">
      <CloudOff size={16} strokeWidth={1.6} aria-hidden />
      {t('boardList.offline')}
    </p>
  );
}
