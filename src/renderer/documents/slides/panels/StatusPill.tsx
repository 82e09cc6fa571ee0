import { Cloud, CloudAlert, CloudOff, CloudUpload, HardDrive, Lock, type LucideIcon } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { DrawingServerState } from '../../../../shared/drawing/serverStatus.ts';
import { Tip } from '../../../ui/index.ts';
import { useSlides } from '../workspaceContext.ts';
import styles from './Workspace.module.css';

/** Whether the work is safe on this computer. */
export function StatusPill() {
  const { t } = useTranslation('markup');
  const { saveState, hasPreviewFailed, access } = useSlides((state) => state);
  const state = access === 'editing' ? saveState : 'readonly';
  const isPreviewMissing = state === 'saved' && hasPreviewFailed;
  const label = t(`status.${state}`);
  const hint =
    state === 'recovered' ? t('status.recoveredHint') : isPreviewMissing ? t('documents.previewFailed') : label;
  return (
    <Tip label={hint}>
      <span
        className={styles.pill}
        role="status"
        aria-live="polite"
        data-drawing-status={state}
        data-warning={isPreviewMissing || undefined}
      >
        {label}
      </span>
    </Tip>
  );
}

const ICONS: Readonly<Record<DrawingServerState, LucideIcon>> = {
  unsupported: HardDrive,
  local: HardDrive,
  pending: CloudUpload,
  syncing: CloudUpload,
  synced: Cloud,
  offline: CloudOff,
  locked: Lock,
  readonly: Lock,
  error: CloudAlert,
};

/** Whether other computers have it, too. */
export function ServerMark() {
  const { t } = useTranslation('markup');
  const server = useSlides((state) => state.server);
  if (!server) return null;
  const Icon = ICONS[server.state];
  const label = t(`server.${server.state}`);
  return (
    <Tip label={label}>
      <span className={styles.server} role="img" aria-label={label} data-server-state={server.state}>
        <Icon size={16} strokeWidth={1.6} aria-hidden />
      </span>
    </Tip>
  );
}
