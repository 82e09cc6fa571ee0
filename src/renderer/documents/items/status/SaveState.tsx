import { Check, CloudOff, type LucideIcon, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { commonFailureOf } from '../../../platform/errors/commonFailures.ts';
import { Button, Tip } from '../../../ui/index.ts';
import { type ContentSaveStatus, isDocumentEditable, type SessionState } from '../session/documentKind.ts';
import styles from './DocumentStatus.module.css';

const STATE_ICONS: Partial<Record<ContentSaveStatus, LucideIcon>> = {
  saved: Check,
  waiting: CloudOff,
  conflict: TriangleAlert,
};

/** Shows whether the open document is saved. */
export function SaveState({ state }: { state: SessionState }) {
  const { t } = useTranslation('pages');
  const { contentSaveStatus: status, contentSaveError, isUnkept } = state;
  if (status === 'idle') return null;
  const Icon = STATE_ICONS[status];
  const isRefused = status === 'waiting' && commonFailureOf(contentSaveError) !== 'offline';
  return (
    <Tip label={t(isUnkept ? 'unkept' : `savingDetail.${isRefused ? 'refused' : status}`)}>
      <span className={styles.state} data-state={status} role="status">
        {Icon && <Icon size={14} strokeWidth={1.6} aria-hidden />}
        {t(`saving.${status}`)}
      </span>
    </Tip>
  );
}

export interface EditSwitchProps {
  state: SessionState;
  canEdit: boolean;
  /** Shown after a pause, when the lease was released and others can edit. */
  idleNotice: string;
  onEdit: () => void;
  /** Resolves when the last changes are sent. For photos that are still uploading, this can take minutes. */
  onDone: () => Promise<void>;
}

/** Takes and releases the edit lease of the open document. */
export function EditSwitch({ state, canEdit, idleNotice, onEdit, onDone }: EditSwitchProps) {
  const { t } = useTranslation('pages');
  const { editLeaseStatus: status, idleCloseNotice } = state;
  const [isFinishing, setFinishing] = useState(false);
  async function finish(): Promise<void> {
    setFinishing(true);
    await onDone().finally(() => setFinishing(false));
  }
  if (!canEdit || (status === 'locked' && !isDocumentEditable(state))) return <span>{t('lease.viewOnly')}</span>;
  if (status === 'view-only' && !isDocumentEditable(state))
    return (
      <Button size="sm" variant="primary" onClick={onEdit}>
        {t('lease.edit')}
      </Button>
    );
  if (status === 'editing')
    return (
      <Button size="sm" busy={isFinishing} onClick={() => void finish()}>
        {t('lease.done')}
      </Button>
    );
  return idleCloseNotice && <span>{idleNotice}</span>;
}
