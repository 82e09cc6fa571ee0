import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { canEditProjectItems } from '../project/access/editRights.ts';
import { projects } from '../project/index.ts';

/**
 * Calls `reload` when other projects are listed, when the account gets or loses the right to edit one, and when the server
 * can be reached again. After the first sign-in on a computer, the projects of teams and those shared by others are listed
 * later than the account's own.
 */
export function useReloadWithProjects(reload: () => Promise<void>): void {
  const rights = useStore(projects.store, (state) => rightsIn(state.projects));
  const isOffline = useStore(projects.store, (state) => state.isOffline);
  const latest = useRef({ rights, isOffline });
  useEffect(() => {
    const before = latest.current;
    latest.current = { rights, isOffline };
    if (before.rights !== rights || (before.isOffline && !isOffline)) void reload();
  }, [rights, isOffline, reload]);
}

/** Returns a text, so that equal lists are equal. */
function rightsIn(folders: readonly ProjectRecord[]): string {
  const rights = folders.flatMap((project) =>
    project.boards.map((board) => `${board.id} ${canEditProjectItems({ board, project })}`),
  );
  return rights.sort().join();
}
