import { useEffect } from 'react';
import { reportUnreadSettings } from './openTool.ts';

/** The results whose marks were restored. The user may have changed them since. */
const restoredIds = new Set<string>();

/** Calls `restore` once for each reopened result. The page then shows what the user has marked for it. */
export function useRestoredMarks(restoreId: string | null | undefined, restore: () => Promise<void>): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when a result is reopened
  useEffect(() => {
    if (!restoreId || restoredIds.has(restoreId)) return;
    restoredIds.add(restoreId);
    restore().catch(reportUnreadSettings);
  }, [restoreId]);
}
