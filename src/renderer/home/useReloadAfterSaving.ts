import { useEffect } from 'react';
import type { ProjectId } from '../../shared/ids.ts';
import { openBoards } from '../project/index.ts';

/** The server confirms edits of a shared board before its lists contain them. */
const SHARED_SCHEDULE_MS = 2_000;

/**
 * Calls `reload` when the project has been saved, or any project if `boardId` is null. A schedule is still being saved when
 * the user leaves it, so the first answer of the server has the previous dates.
 */
export function useReloadAfterSaving(reload: () => unknown, boardId: ProjectId | null): void {
  useEffect(() => {
    const sessions = openBoards.all().filter((session) => boardId === null || session.boardId === boardId);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const reloadShared = () => {
      clearTimeout(timer);
      timer = setTimeout(() => void reload(), SHARED_SCHEDULE_MS);
    };
    const stops = sessions.map((session) =>
      session.saving.subscribe(({ status }, before) => {
        if (status !== 'saved' || before.status === 'saved') return;
        if (session.people) reloadShared();
        else void reload();
      }),
    );
    // A shared board may have been saved just before the user left it.
    if (sessions.some(({ people }) => people)) reloadShared();
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [reload, boardId]);
}
