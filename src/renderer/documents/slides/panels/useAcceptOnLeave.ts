import { useEffect, useRef } from 'react';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import { useWorkspace } from '../workspaceContext.ts';

/**
 * For dialogs that change the page. Calls `accept` if the dialog disappears together with its page, for example after the
 * back button of the mouse, and before the page becomes read-only. `accept` is also called if nothing was entered.
 */
export function useAcceptOnLeave(accept: () => void): void {
  const { openDialogs } = useWorkspace();
  const latest = useRef(accept);
  latest.current = accept;
  useSaveOnUnmount(accept);
  useEffect(() => {
    const acceptLatest = () => latest.current();
    openDialogs.add(acceptLatest);
    return () => void openDialogs.delete(acceptLatest);
  }, [openDialogs]);
}
