/** The page of the builder window: the list of tours, or the open tour. */
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { onMainEvent, sendToMain } from '../../bridge/index.ts';
import { useSession } from '../../platform/session/session.ts';
import { addToast } from '../../ui/index.ts';
import { followRequestedTeam, OWN_TOURS } from '../requestedTeam.ts';
import { ExportProgress } from './exports/ExportProgress.tsx';
import { exporting } from './exports/exporting.ts';
import { TourList } from './projects/TourList.tsx';
import { InterruptedPublication } from './publishing/InterruptedPublication.tsx';
import { publication } from './publishing/publication.ts';
import { isFinishingPublication } from './publishing/Recovery.tsx';
import { teams } from './teams.ts';
import { failureText } from './tour/failureText.ts';
import { countFilesLeft } from './tour/importFiles.ts';
import { type OpenTarget, openTour } from './tour/openTour.ts';
import { tourSession, useTour } from './tour/tourSession.ts';
import { Workspace } from './Workspace.tsx';

export function VrBuilderApp() {
  const session = useSession();
  // This window closes on a sign-out, so a user is signed in soon after it has opened.
  const userId = session.status === 'signed-in' || session.status === 'locked' ? session.user.id : null;
  return userId && <Builder key={userId} />;
}

function Builder() {
  const { t } = useTranslation('vrBuilder');
  const { project } = useTour();
  const owner = project && (project.teamSource?.organizationId ?? OWN_TOURS);
  /** Where to return after a tour is closed: the user's own tours, or those of a team. */
  const [place, setPlace] = useState(OWN_TOURS);
  const [opening, setOpening] = useState<string | null>(null);
  const newest = useRef<OpenTarget | null>(null);
  // Copies of tours can have another owner.
  useEffect(() => {
    if (owner) setPlace(owner);
  }, [owner]);
  useEffect(
    () =>
      followRequestedTeam(async (organizationId) => {
        if (organizationId === OWN_TOURS) return setPlace(OWN_TOURS);
        // The team may be newer than this window.
        await teams.read().catch(() => {});
        const { organizations } = teams.store.getState().membership;
        if (organizations.some((team) => team.organizationId === organizationId)) setPlace(organizationId);
      }),
    [],
  );

  const open = async (target: OpenTarget) => {
    // The second click of a double click.
    if (opening === target.projectId) return;
    newest.current = target;
    setOpening(target.projectId);
    try {
      await openTour(target);
    } catch (error) {
      // The user has chosen another tour in the meantime, which ends this request with an error.
      if (newest.current !== target) return;
      addToast({ type: 'error', title: t('list.openFailed'), message: failureText(messageOf(error)) });
    } finally {
      if (newest.current === target) setOpening(null);
    }
  };
  return (
    <>
      {project ? (
        <Workspace key={project.id} onOpen={open} />
      ) : (
        <TourList place={place} onPlace={setPlace} opening={opening} onOpen={open} />
      )}
      <ExportProgress />
      <InterruptedPublication />
    </>
  );
}

// The main process closes the window only after this page has answered that its edits are saved. It asks the user before
// it cancels unfinished work. This listener is outside of React on purpose: React unmounts the components above when one
// of them fails, and the window could then never be closed.
onMainEvent('vr-builder:flush-autosave-request', async (_event, { requestId }) => {
  // Accepts a name that is still being typed.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  const success = await tourSession.flush();
  const error = tourSession.store.getState().saveError;
  const unfinished = {
    files: countFilesLeft(),
    isExporting: exporting.getState().running !== null,
    isPublishing: publication.getState().status === 'running' || isFinishingPublication(),
  };
  sendToMain('vr-builder:flush-autosave-response', { requestId, success, unfinished, ...(error && { error }) });
});
// A sign-out in the main window closes this window without asking. To do that, the user has to leave this window first,
// so saving on blur is early enough.
addEventListener('blur', () => void tourSession.flush());
