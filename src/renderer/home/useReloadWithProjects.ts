import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { projects } from '../project/index.ts';

/**
 * Calls `reload` when the number of listed projects changes. After the first sign-in on a computer, the projects of teams
 * and those shared by others are listed later than the account's own.
 */
export function useReloadWithProjects(reload: () => Promise<void>): void {
  const count = useStore(projects.store, (state) => state.projects.reduce((sum, { boards }) => sum + boards.length, 0));
  const loadedCount = useRef(count);
  useEffect(() => {
    if (loadedCount.current === count) return;
    loadedCount.current = count;
    void reload();
  }, [count, reload]);
}
