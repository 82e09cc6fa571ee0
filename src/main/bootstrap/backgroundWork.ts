/** Cleanup tasks that run at startup, and background tasks that continue while the user works. */
import { assetCacheMaintenanceLogRepository } from '../services/assetLifecycle/assetCacheMaintenanceLogRepository.ts';
import { boardReferenceSyncReplayService } from '../services/assetLifecycle/boardReferenceSyncReplayService.ts';
import { localAssetCacheCleanupScheduler } from '../services/assetLifecycle/localAssetCacheCleanupScheduler.ts';
import { maintenanceService } from '../services/assetLifecycle/maintenanceService.ts';
import { historyService } from '../services/history/historyService.ts';

/**
 * Awaited by the start before the migrations, so a rejection from the maintenance service stops
 * the start.
 */
export async function runStartupMaintenance(): Promise<void> {
  const pruned = assetCacheMaintenanceLogRepository.pruneAssetCacheMaintenanceLogs();
  // A failed prune comes back as a result and is only logged; the maintenance below still runs.
  if (!pruned.ok) console.warn('[main] asset cache maintenance log prune failed:', pruned.error);
  await maintenanceService.runStartupMaintenance();
}

/**
 * Called after the services are registered. The upload starter is passed in, while the other tasks
 * come from imported services.
 */
export function startBackgroundSchedulers({ startUnfinishedUploads }: { startUnfinishedUploads: () => void }): void {
  startUnfinishedUploads();
  historyService.startSendingUnsentEntries();
  const cleanup = localAssetCacheCleanupScheduler.startLocalCacheCleanupScheduler();
  // The configuration is read even if the scheduler declined to start; in that case only the
  // reason is logged.
  const { startDelayMs, intervalMs } = cleanup.config;
  if (cleanup.started) console.log('[main] local cache cleanup scheduler started:', { startDelayMs, intervalMs });
  else console.log('[main] local cache cleanup scheduler not started:', cleanup.reason);
  // The call inside the log statement is what starts the replay, so removing this line would also
  // stop the replay from running.
  console.log('[main] board reference sync replay:', boardReferenceSyncReplayService.startBoardReferenceSyncReplay());
}
