import { useEffect } from 'react';
import { projects, syncSupabaseProjects } from '../project/index.ts';

/**
 * Updates the list of projects when it is shown. The server saves shared boards and documents, so their thumbnails and
 * times come only with the list.
 */
export function useUpdatedProjects(): void {
  useEffect(() => {
    // At the start of the program, the list is still loading.
    if (projects.store.getState().isComplete) syncSupabaseProjects().catch(() => {}); // The current list stays.
  }, []);
}
