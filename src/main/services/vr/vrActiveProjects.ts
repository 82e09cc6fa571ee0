import { codedError } from '../../../shared/errors/codedError.ts';
import type { TourId } from '../../../shared/ids.ts';
import type { VrProject } from '../../../shared/vr/model.ts';
import { requireVrAccountContext } from './account/vrAccountScope.ts';

/**
 * Remembers which tour the builder shows, for each user. It still shows it after the user has signed in again. `leave`
 * closes a tour that is no longer shown.
 */
export function createVrActiveProjects(leave: (tourId: TourId) => Promise<void> | undefined) {
  const shown = new Map<string, string>();
  const switches = new Map<string, number>();
  /** Each promise resolves when the last requested tour was opened, even if that failed. */
  const settled = new Map<string, Promise<void>>();
  const accountKey = () => requireVrAccountContext().fence.userId;

  function leaveInBackground(tourId: TourId): void {
    leave(tourId)?.catch((error) => console.warn('[vr] a tour could not be left:', error));
  }

  async function whenSettled(key = accountKey()): Promise<void> {
    let last: Promise<void> | undefined;
    while (last !== settled.get(key)) {
      last = settled.get(key);
      await last;
    }
  }

  /** Waits for later requests first, because they may open the same tour, for example after a double click. */
  async function leaveUnlessShown(key: string, tourId: TourId): Promise<void> {
    await whenSettled(key);
    if (shown.get(key) !== tourId) leaveInBackground(tourId);
  }

  return {
    /** If several tours are being opened, the one that was requested last is shown. */
    async switchTo<Opened extends { project: VrProject }>(open: () => Promise<Opened>): Promise<Opened> {
      const key = accountKey();
      const turn = (switches.get(key) ?? 0) + 1;
      switches.set(key, turn);
      const opening = open();
      settled.set(key, opening.then(ignore, ignore));
      const opened = await opening;
      const { id } = opened.project;
      const previous = shown.get(key);
      if (switches.get(key) !== turn) {
        void leaveUnlessShown(key, id);
        throw codedError('vr_team_source_session_changed');
      }
      shown.set(key, id);
      if (previous && previous !== id) leaveInBackground(previous);
      return opened;
    },

    /** Resolves when the builder is opening no tour any more. */
    whenSettled: () => whenSettled(),

    current: (): string | undefined => shown.get(accountKey()),

    forget(tourId: TourId): void {
      const key = accountKey();
      if (shown.get(key) === tourId) shown.delete(key);
    },

    /** Also cancels openings that are still running. */
    clear(): void {
      shown.clear();
      for (const [key, turn] of switches) switches.set(key, turn + 1);
    },
  };
}

function ignore(): void {}
