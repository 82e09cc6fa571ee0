/** The page of the builder window: the list of tours, and the tour that is open. */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { onMainEvent, sendToMain } from '../../bridge/index.ts';
import { useSession } from '../../platform/session/session.ts';
import { addToast } from '../../ui/index.ts';
import { ExportProgress } from './exports/ExportProgress.tsx';
import { OWN_TOURS, TourList } from './projects/TourList.tsx';
import { InterruptedPublication } from './publishing/InterruptedPublication.tsx';
import { failureText } from './tour/failureText.ts';
import { type OpenTarget, openTour } from './tour/openTour.ts';
import { tourSession, useTour } from './tour/tourSession.ts';
import { Workspace } from './Workspace.tsx';

export function VrBuilderApp() {
  const session = useSession();
  // The window closes with its account, so there is always somebody signed in soon after its start.
  const userId = session.status === 'signed-in' || session.status === 'locked' ? session.user.id : null;
  return userId && <Builder key={userId} />;
}

function Builder() {
  const { t } = useTranslation('vrBuilder');
  const id = useTour().project?.id;
  /** After a tour is closed, the list that contains it is shown. */
  const [place, setPlace] = useState(OWN_TOURS);
  const [opening, setOpening] = useState<string | null>(null);

  const open = async (target: OpenTarget) => {
    setOpening(target.projectId);
    try {
      await openTour(target);
      setPlace(target.organizationId ?? OWN_TOURS);
    } catch (error) {
      addToast({ type: 'error', title: t('list.openFailed'), message: failureText(messageOf(error)) });
    } finally {
      setOpening(null);
    }
  };
  return (
    <>
      {id ? (
        <Workspace key={id} onOpen={open} />
      ) : (
        <TourList place={place} onPlace={setPlace} opening={opening} onOpen={open} />
      )}
      <ExportProgress />
      <InterruptedPublication />
    </>
  );
}

// The main process closes the window only after this page has answered that its edits are saved. That must work without
// the components above: React removes them when one of them fails, and the window could never be closed.
onMainEvent('vr-builder:flush-autosave-request', async (_event, { requestId }) => {
  const success = await tourSession.flush();
  const error = tourSession.store.getState().saveError;
  sendToMain('vr-builder:flush-autosave-response', { requestId, success, ...(error && { error }) });
});
// Signing out in the main window closes this one without asking. The user has to leave this window for that.
addEventListener('blur', () => void tourSession.flush());
