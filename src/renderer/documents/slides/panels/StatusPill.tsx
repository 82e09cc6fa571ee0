/*
 * Renders two indicators from the slides store: a labelled pill for the local save state, and a
 * small icon for the state on the server. Both read the same server status but share out the work.
 * Once the server is synced, the icon disappears, and the hint of a saved pill mentions the server
 * instead. A server error for a project in the trash takes precedence over the reported server
 * state in the icon.
 */
import {
  Check,
  CloudAlert,
  CloudOff,
  CloudUpload,
  HardDrive,
  Lock,
  type LucideIcon,
  TriangleAlert,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { DrawingServerState, DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import { Tip } from '../../../ui/index.ts';
import { useSlides } from '../workspaceContext.ts';
import styles from './Workspace.module.css';

/**
 * A state that is not listed here, such as "readonly", has no icon, and the pill then shows its
 * label alone.
 */
const STATUS_ICONS: Readonly<Record<string, LucideIcon>> = {
  saved: Check,
  recovered: TriangleAlert,
  failed: TriangleAlert,
  conflict: TriangleAlert,
};

/** Shows whether the changes are saved on this computer. */
export function StatusPill() {
  const { t } = useTranslation('markup');
  const { saveState, hasPreviewFailed, access, server } = useSlides((state) => state);
  const state = access === 'editing' ? saveState : 'readonly';
  // Because this needs "saved", readers without editing access get no preview warning. The label
  // stays the same, and only the icon, the hint and data-warning change.
  const isPreviewMissing = state === 'saved' && hasPreviewFailed;
  const Icon = isPreviewMissing ? TriangleAlert : STATUS_ICONS[state];
  const label = t(`status.${state}`);
  // Mentions the server only if both copies are up to date. Otherwise the hint repeats the label.
  const savedHint = state === 'saved' && server?.state === 'synced' ? t('server.synced') : label;
  const hint =
    state === 'recovered' ? t('status.recoveredHint') : isPreviewMissing ? t('documents.previewFailed') : savedHint;
  return (
    <Tip label={hint}>
      <span
        className={styles.pill}
        role="status"
        aria-live="polite"
        data-drawing-status={state}
        data-server-state={server?.state}
        data-warning={isPreviewMissing || undefined}
      >
        {Icon && <Icon size={14} strokeWidth={1.6} aria-hidden />}
        {label}
      </span>
    </Tip>
  );
}

/**
 * "synced" can be left out because ServerMark returns before the lookup. For other states that are
 * added to the type, the compiler asks for an icon here.
 */
const SERVER_ICONS: Readonly<Record<Exclude<DrawingServerState, 'synced'>, LucideIcon>> = {
  unsupported: HardDrive,
  local: HardDrive,
  pending: CloudUpload,
  syncing: CloudUpload,
  offline: CloudOff,
  locked: Lock,
  readonly: Lock,
  error: CloudAlert,
};

export const PROJECT_IN_TRASH = 'board_not_found';

/** The edits are sent when the project is restored, so the status can also be "offline". */
export function isInTrash(server: DrawingServerStatus | null): boolean {
  return server?.error === PROJECT_IN_TRASH;
}

/** Shows why other computers don't have the latest version. */
export function ServerMark() {
  const { t } = useTranslation('markup');
  const server = useSlides((state) => state.server);
  if (!server || server.state === 'synced') return null;
  // With state "offline" and this error, the mark shows CloudAlert and the error text instead of
  // CloudOff.
  const state = isInTrash(server) ? 'error' : server.state;
  const Icon = SERVER_ICONS[state];
  const label = t(`server.${state}`);
  return (
    <Tip label={label}>
      <span className={styles.server} role="img" aria-label={label}>
        <Icon size={16} strokeWidth={1.6} aria-hidden />
      </span>
    </Tip>
  );
}
