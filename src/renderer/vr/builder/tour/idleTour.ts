/**
 * Releases a tour that was left open, for example overnight. Otherwise, colleagues and the user's other computers could
 * not edit it. The next input in the window opens it again.
 */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { exporting } from '../exports/exporting.ts';
import { publication } from '../publishing/publication.ts';
import { sourceProblemOf } from '../sourceState.ts';
import { countFilesLeft } from './importFiles.ts';
import { releaseTour } from './openTour.ts';
import { hasCloudCopy, targetOf, tourSession } from './tourSession.ts';

export const IDLE_MS = 60 * 60_000;
/** While files are dragged into the window, there are no pointer events. */
const INPUT_EVENTS = ['pointermove', 'pointerdown', 'wheel', 'keydown', 'dragenter'];

/** Returns a function that ends this. */
export function releaseWhenIdle(): () => void {
  const watching = new AbortController();
  let isReleased = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function wait(): void {
    clearTimeout(timer);
    timer = setTimeout(() => void release(), IDLE_MS);
  }

  async function release(): Promise<void> {
    // Accepts a name that is still being typed. It could not be saved after the release.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    const { project, source } = tourSession.store.getState();
    const isWorking =
      countFilesLeft() > 0 ||
      publication.getState().status === 'running' ||
      exporting.getState().running !== null ||
      !(await tourSession.flush());
    if (watching.signal.aborted) return;
    if (!project || !hasCloudCopy(project) || source.readOnly || isWorking) return wait();
    isReleased = true;
    tourSession.store.setState({ source: { ...source, readOnly: true } });
    await releaseTour(project.id);
  }

  function onInput(): void {
    wait();
    if (isReleased) reopen();
  }

  /**
   * After a night in sleep mode, the first input often comes before the connection. The tour was then opened read-only, and
   * is opened again here.
   */
  function onOnline(): void {
    const { source, hasUnsaved, isFinishing } = tourSession.store.getState();
    // A released tour stays free for others, because a new connection doesn't mean that the user is back.
    if (isReleased) return;
    if (!source.readOnly || isFinishing) {
      // The message about the connection would otherwise stay until the next heartbeat, which also tries again.
      tourSession.sendAgain().catch((error) => console.warn('[vr] edits are not sent yet:', messageOf(error)));
    } else if (sourceProblemOf(source, null) === 'offline' && !hasUnsaved) {
      // A tour with unsaved edits would lose them, and the next save makes it editable anyway.
      reopen();
    }
  }

  function reopen(): void {
    isReleased = false;
    const { project } = tourSession.store.getState();
    if (!project) return;
    // If this fails, the tour stays read-only, and the user can try again.
    tourSession.load(targetOf(project)).catch((error) => console.warn('[vr] an idle tour was not reopened:', error));
  }

  for (const type of INPUT_EVENTS) addEventListener(type, onInput, { capture: true, signal: watching.signal });
  addEventListener('online', onOnline, { signal: watching.signal });
  wait();
  return () => {
    watching.abort();
    clearTimeout(timer);
  };
}
