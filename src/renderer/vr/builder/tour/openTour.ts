import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import type { VrTextLanguage } from '../../../../shared/vr/newTour.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast, confirm } from '../../../ui/index.ts';
import { failureText } from './failureText.ts';
import { countFilesLeft, whenAllFilesAdded } from './importFiles.ts';
import { answerOf, hasCloudCopy, tourSession } from './tourSession.ts';

export interface OpenTarget {
  projectId: TourId;
  /** Set for tours of a team. */
  organizationId?: string | undefined;
  /** Discards the edits on this computer and loads the version from the cloud. */
  discardLocalChanges?: boolean;
}

/**
 * The error if the user opens another tour while one is being created or copied. The new tour exists, and the main
 * process closes it.
 */
export const OTHER_TOUR_OPENED = 'vr_team_source_session_changed';

let releasing: Promise<void> | null = null;

/** Saves the open tour first, and throws if that fails, so that no edits are lost. */
export async function openTour(target: OpenTarget): Promise<void> {
  if (!(await tourSession.flush())) throw codedError('vr_save_failed');
  await tourSession.load(target);
}

export async function createTour(title: string, language: VrTextLanguage, organizationId?: string): Promise<void> {
  const openCreated = tourSession.openWhenCreated();
  const sent = { title, language, organizationId, persist: true };
  const created = answerOf(await invokeMain('vr-builder:create-project', sent));
  // The main process has opened the tour, so colleagues could not edit it.
  if (!openCreated(created) && hasCloudCopy(created.project)) await releaseTour(created.project.id);
}

/** Asks first if files are still being added to the tour. Returns false if the tour stays open. */
export async function leaveTour(): Promise<boolean> {
  const count = countFilesLeft();
  if (count > 0 && !(await confirmLeaving(count))) return false;
  const { project } = tourSession.store.getState();
  if (!(await tourSession.flush())) {
    const { saveError } = tourSession.store.getState();
    const title = i18n.t('vrBuilder:source.notSaved');
    addToast({ type: 'error', title, message: failureText(saveError ?? ''), replaceKey: 'tour-not-left' });
    return false;
  }
  tourSession.close();
  if (project && hasCloudCopy(project)) {
    const release = releaseTour(project.id).finally(() => {
      if (releasing === release) releasing = null;
    });
    releasing = release;
  }
  return true;
}

function confirmLeaving(count: number): Promise<boolean> {
  return confirm({
    title: i18n.t('vrBuilder:scenes.leave.title'),
    message: i18n.t('vrBuilder:scenes.leave.detail', { count }),
    confirmLabel: i18n.t('vrBuilder:scenes.leave.confirm'),
    cancelLabel: i18n.t('vrBuilder:scenes.leave.stay'),
    obsolete: whenAllFilesAdded(),
  });
}

/** Resolves when colleagues can edit the tour that was closed last. Null if they already can. */
export const runningRelease = (): Promise<void> | null => releasing;

/** Releases the tour, so that colleagues can edit it. If the last edits can't be sent now, the main process retries. */
export async function releaseTour(tourId: TourId): Promise<void> {
  try {
    answerOf(await invokeMain('vr-builder:team-source', { action: 'release', projectId: tourId }));
  } catch (error) {
    console.warn('[vr] a tour is not released yet:', messageOf(error));
  }
}
