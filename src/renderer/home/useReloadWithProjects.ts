import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { projects } from '../project/index.ts';

/**
 * Calls `reload` when the number of listed projects changes, and when the server can be reached again. After the first
 * sign-in on a computer, the projects of teams and those shared by others are listed later than the account's own.
 */
export function useReloadWithProjects(reload: () => Promise<void>): void {
  const count = useStore(projects.store, (state) => state.projects.reduce((sum, { boards }) => sum + boards.length, 0));
  const isOffline = useStore(projects.store, (state) => state.isOffline);
  const latest = useRef({ count, isOffline });
  useEffect(() => {
    const before = latest.current;
    latest.current = { count, isOffline };
    if (before.count !== count || (before.isOffline && !isOffline)) void reload();
  }, [count, isOffline, reload]);
}
