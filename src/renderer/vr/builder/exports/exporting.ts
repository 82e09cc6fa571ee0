/** Runs exports, backups and restores. They continue while the user edits or opens another tour. */
import { createStore } from 'zustand/vanilla';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { DAMAGED_BACKUP_CODES } from '../../../../shared/vr/exports/damagedBackup.ts';
import { invokeMain, onMainEvent, sendToMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';
import { failureText } from '../tour/failureText.ts';
import { requireAllFiles } from '../tour/importFiles.ts';
import { type OpenTarget, releaseTour } from '../tour/openTour.ts';
import { answerOf, tourSession } from '../tour/tourSession.ts';

export type ExportKind = 'zip' | 'backup' | 'restore';

export interface Exporting {
  kind: ExportKind;
  /** The name of the tour, or an empty string for a restore. */
  name: string;
  /** Null until the work has begun, because the user may still be choosing a file. */
  percent: number | null;
  isCanceling: boolean;
}

export const exporting = createStore<{ running: Exporting | null }>(() => ({ running: null }));

export async function exportTour(kind: 'zip' | 'backup', target: OpenTarget, name: string): Promise<void> {
  await run(kind, name, async () => {
    const { project } = tourSession.store.getState();
    const isOpen = project?.id === target.projectId;
    if (isOpen) requireAllFiles();
    const isSaved = !isOpen || (await tourSession.flush());
    if (kind === 'zip' && !isSaved) throw codedError('vr_save_failed');
    const { projectId: tourId, organizationId } = target;
    // A backup contains the current edits even if they can't be saved, so that users can rescue them.
    const unsaved = isSaved ? undefined : project;
    const answer = answerOf(
      kind === 'zip'
        ? await invokeMain('vr-builder:export-zip', { projectId: tourId, organizationId })
        : await invokeMain('vr-builder:export-vrproj', {
            projectId: tourId,
            organizationId,
            ...(unsaved && { project: unsaved }),
          }),
    );
    if ('canceled' in answer) return;
    const { filePath } = answer;
    const file = filePath.split(/[\\/]/).at(-1) ?? filePath;
    addToast({
      type: 'success',
      duration: 12_000,
      title: i18n.t(`vrExports:done.${kind}`),
      message: i18n.t(`vrExports:done.${kind}Detail`, { file }),
      actions: [
        {
          label: i18n.t('vrExports:showFile'),
          onClick: () => void invokeMain('open-containing-folder', filePath).catch(() => ''),
        },
      ],
    });
  });
}

/** Returns the new tour to open it. Null if there is none, or if the user has opened another tour in the meantime. */
export async function restoreTour(organizationId: string | undefined): Promise<OpenTarget | null> {
  return run('restore', '', async () => {
    const answer = answerOf(await invokeMain('vr-builder:import-vrproj', { organizationId }));
    if ('canceled' in answer) return null;
    const { projectId } = answer;
    if (!tourSession.store.getState().project) return { projectId };
    addToast({
      type: 'success',
      title: i18n.t('vrExports:done.restore'),
      message: i18n.t('vrExports:done.restoreDetail'),
    });
    // The main process has opened the tour of a team, so colleagues could not edit it.
    if (organizationId) void releaseTour(projectId);
    return null;
  });
}

export function cancelExport(): void {
  const { running } = exporting.getState();
  if (!running) return;
  exporting.setState({ running: { ...running, isCanceling: true } });
  sendToMain('vr-builder:export-cancel');
}

async function run<Result>(kind: ExportKind, name: string, work: () => Promise<Result>): Promise<Result | null> {
  if (exporting.getState().running) return null;
  exporting.setState({ running: { kind, name, percent: null, isCanceling: false } });
  const stopListening = onMainEvent('vr-builder:export-progress', (_event, { completed, total }) => {
    const { running } = exporting.getState();
    const percent = total > 0 ? (completed / total) * 100 : 100;
    if (running) exporting.setState({ running: { ...running, percent } });
  });
  try {
    return await work();
  } catch (error) {
    addToast({
      type: 'error',
      title: i18n.t(`vrExports:failed.${kind}`),
      message: textOfFailure(kind, messageOf(error)),
    });
    return null;
  } finally {
    stopListening();
    exporting.setState({ running: null });
  }
}

const FAILURES = {
  vr_export_destination_exists: 'exists',
  vr_export_destination_changed: 'changed',
  vr_export_destination_busy: 'busy',
  vr_export_already_running: 'busy',
  vr_export_asset_missing: 'missingFile',
  vrproj_asset_missing: 'missingFile',
  vrproj_export_asset_unsafe: 'damagedFile',
  vrproj_export_asset_integrity_mismatch: 'damagedFile',
  vrproj_export_disk_space_insufficient: 'diskSpace',
  vrproj_import_disk_space_insufficient: 'diskSpace',
  ENOSPC: 'diskSpace',
  EACCES: 'denied',
  EPERM: 'denied',
  EROFS: 'denied',
  vr_export_destination_unsafe: 'denied',
  vr_external_path_unsafe: 'denied',
  vr_restored_to_own_tours: 'keptAsOwn',
} as const;

const DAMAGED_BACKUP: readonly string[] = DAMAGED_BACKUP_CODES;

function textOfFailure(kind: ExportKind, error: string): string {
  // Some codes are followed by a colon and the name of the file.
  const [code = ''] = error.split(':');
  const isBackupDamaged = kind === 'restore' && DAMAGED_BACKUP.includes(code);
  if (isBackupDamaged) return i18n.t('vrExports:failures.badBackup');
  if (!Object.hasOwn(FAILURES, code)) return failureText(code);
  return i18n.t(`vrExports:failures.${FAILURES[code as keyof typeof FAILURES]}`);
}
