/** Updates the labels of old history entries, once for each account on this computer. */
import { useEffect } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { currentExpectedUserId, hasDesktopBridge, invokeMain } from '../../bridge/index.ts';

export const legacyLabelMigrationFlagKey = 'tarvexbrd.historyLabelsMigrated';

/** Used by every screen that shows the history. If the server can't be reached, the next start tries again. */
export function useLegacyHistoryLabelMigration(): void {
  useEffect(() => {
    const flagKey = `${legacyLabelMigrationFlagKey}.${currentExpectedUserId()}`;
    if (!hasDesktopBridge() || localStorage.getItem(flagKey)) return;
    let isShown = true;
    invokeMain('history:migrate-legacy-labels').then(
      ({ success, remoteSkipped, remoteError }) => {
        if (isShown && success && !remoteSkipped && !remoteError)
          localStorage.setItem(flagKey, new Date().toISOString());
      },
      (error) => console.warn('[legacy-label-migration] history migration failed:', messageOf(error)),
    );
    return () => {
      isShown = false;
    };
  }, []);
}
