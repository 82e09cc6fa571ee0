import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import { VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY } from '../../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../../shared/vr/vrTexts.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { answerOf, hasCloudCopy, tourSession } from './tourSession.ts';

export interface OpenTarget {
  projectId: string;
  /** For the tour of a team. */
  organizationId?: string | undefined;
  /** Takes the cloud's version in place of the edits on this computer. */
  discardLocalChanges?: boolean;
}

let releasing: Promise<void> | null = null;

/** Nothing of the tour before is lost: it must be saved before another one takes its place. */
export async function openTour(target: OpenTarget): Promise<void> {
  if (!(await tourSession.flush())) throw codedError('vr_save_failed');
  tourSession.open(answerOf(await invokeMain('vr-builder:load-project', target)));
}

export async function createTour(title: string, language: 'ko' | 'en', organizationId?: string): Promise<void> {
  const sent = { title, organizationId, persist: true };
  const { project, ...source } = answerOf(await invokeMain('vr-builder:create-project', sent));
  // Visitors read the name of the base version, which a new tour has in Korean.
  const name = VR_TEXTS[language].optionSetNames[VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY];
  const globalOptionSets = project.globalOptionSets.map((set) => ({ ...set, name }));
  const named = answerOf(await invokeMain('vr-builder:save-config', { project: { ...project, globalOptionSets } }));
  tourSession.open({ ...source, project: named.project });
}

export async function leaveTour(): Promise<boolean> {
  const { project } = tourSession.store.getState();
  if (!(await tourSession.flush())) return false;
  tourSession.close();
  if (project && hasCloudCopy(project)) {
    const release = releaseTour(project.id).finally(() => {
      if (releasing === release) releasing = null;
    });
    releasing = release;
  }
  return true;
}

/** Ends when colleagues can edit the tour that was left last; null when they can already. */
export const runningRelease = (): Promise<void> | null => releasing;

/** Lets colleagues edit the tour. If its last edits can't be sent now, the main process goes on trying. */
async function releaseTour(projectId: string): Promise<void> {
  try {
    answerOf(await invokeMain('vr-builder:team-source', { action: 'release', projectId }));
  } catch (error) {
    console.warn('[vr] a tour is not released yet:', messageOf(error));
  }
}
