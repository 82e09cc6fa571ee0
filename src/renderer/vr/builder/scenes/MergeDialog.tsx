/*
 * Lists the user's other tours and merges the chosen one into the open tour. The main process does
 * the merge on a copy of the project, and the session then adopts the returned project as a whole.
 * Therefore a result only counts if the open project is still the one that was sent. While a merge
 * runs, the buttons are busy and the dialog stays open.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { addToast, Button, Dialog, ListState, Message } from '../../../ui/index.ts';
import { listTours } from '../projects/listTours.ts';
import { failureText } from '../tour/failureText.ts';
import { answerOf, tourSession } from '../tour/tourSession.ts';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './SceneList.module.css';

/** Adds the types of another tour to this one. */
export function MergeDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('vrBuilder');
  const { project, showType } = useWorkspace();
  const [running, setRunning] = useState<string | null>(null);
  const [tours, reload] = useLoaded(async () => {
    const { projects } = answerOf(await listTours());
    // A tour cannot be merged into itself.
    return projects.filter(({ id }) => id !== project.id);
  });

  const merge = async (sourceProjectId: TourId) => {
    setRunning(sourceProjectId);
    try {
      const answer = await mergeInto(project, sourceProjectId);
      // The project has to be adopted before its new type is shown, because the type does not
      // exist in the old one.
      tourSession.adopt(answer.project);
      showType(answer.typeId);
      // If nothing was skipped, this text is empty, and the toast is a plain success without a
      // message. Otherwise it becomes a warning that lists the names.
      const skipped = answer.skippedSets.map(({ name }) => name).join(', ');
      addToast({
        type: skipped ? 'warning' : 'success',
        title: t('merge.done', { count: answer.sceneCount }),
        ...(skipped && { message: t('merge.skipped', { names: skipped }) }),
      });
      onClose();
    } catch (error) {
      addToast({ type: 'error', title: t('merge.failed'), message: failureText(messageOf(error)) });
      // Only a failure resets this, so that the user can try again or close the dialog. After a
      // success, the dialog is already closed.
      setRunning(null);
    }
  };

  // The result replaces the tour, so the user must not edit it or open another one in the meantime.
  const close = () => {
    if (running === null) onClose();
  };

  return (
    <Dialog open title={t('merge.title')} onClose={close}>
      <ListState
        status={tours.status}
        onRetry={() => void reload()}
        isEmpty={tours.status === 'ready' && tours.value.length === 0}
        empty={<Message title={t('merge.empty')} />}
      >
        <ul className={styles.tours}>
          {tours.status === 'ready' &&
            tours.value.map(({ id, title }) => (
              <li key={id}>
                <Button fullWidth busy={running !== null} onClick={() => void merge(id)}>
                  {title}
                </Button>
              </li>
            ))}
        </ul>
      </ListState>
    </Dialog>
  );
}

/** Repeats the merge if the tour has changed, for example because panoramas are being added. */
async function mergeInto(project: VrProject, sourceProjectId: TourId) {
  for (;;) {
    // Pending edits are saved before each attempt.
    await tourSession.flush();
    // Read after the save, since edits can arrive while it is waiting.
    const current = tourSession.store.getState().project ?? project;
    const sent = { project: current, sourceProjectId };
    const answer = answerOf(await invokeMain('vr-builder:import-project-as-type', sent));
    // Compares object identity, as an edit puts a new project object into the store. If it
    // differs, adopting the answer would drop that edit, so the newest project is sent again.
    if (tourSession.store.getState().project === current) return answer;
  }
}
