/** Cleans up local jobs at each start, and registers the channels for the cleanup of the asset folder. */
import { ALL_AI_JOBS, typesOf } from '../../../shared/ai/aiJobTable.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { getDb, type LocalDatabase } from '../../db/index.ts';
import { countRows } from '../../db/rows.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { forEachIndependently } from '../../utils/independentItems.ts';
import { deleteTemp } from '../storage/jobStagingFolders.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { localAssetCacheCleanupService } from './localAssetCacheCleanupService.ts';

/** The server continues these jobs while the program is closed. The local row is needed to find them again. */
const SERVER_JOB_TYPES = ALL_AI_JOBS.filter(({ runsOn }) => runsOn === 'server').flatMap(typesOf);
/** The local row is the only trace of a failed job on a team board until its board shows the failure. */
const TEAM_JOB_TYPES = ALL_AI_JOBS.flatMap(({ teamType }) => teamType ?? []);
const RESTART_ERROR = '앱 재시작으로 인해 중단된 작업';
/** Printed PDFs, and files that are downloaded from a URL. */
const UNSAVED_DOWNLOAD = /^(?:print|download)-[\da-f-]{36}(?:\.pdf)?$/;
const STAGING_LIFETIME_MS = 24 * 60 * 60 * 1000;

export interface MaintenanceServiceOptions {
  database?: () => LocalDatabase;
  deleteStaging?: (jobId: string) => Promise<void>;
  cleanup?: typeof localAssetCacheCleanupService;
  now?: () => number;
}

export function createMaintenanceService({
  database = getDb,
  deleteStaging = deleteTemp,
  cleanup = localAssetCacheCleanupService,
  now = Date.now,
}: MaintenanceServiceOptions = {}) {
  const isoNow = () => new Date(now()).toISOString();

  /** Saves in the background. If it fails, the next start finds the same rows and repeats the cleanup. */
  function save(): void {
    database()
      .save()
      .catch((error: unknown) => console.warn('[Startup] saving the jobs failed:', messageOf(error)));
  }

  /** Marks local jobs as failed, because their work ended with the last run of the program. */
  function markZombieJobsFailed(): void {
    const { sql, types } = outside(SERVER_JOB_TYPES);
    const zombies = `status = 'running' AND ${sql}`;
    const count = countRows(database(), 'jobs', zombies, types);
    if (count === 0) return;
    const values = [RESTART_ERROR, isoNow(), ...types];
    database().run(`UPDATE jobs SET status = 'failed', error = ?, updated_at = ? WHERE ${zombies}`, values);
    save();
    console.log(`[Startup] Marked ${count} interrupted jobs as failed`);
  }

  /** Deletes temporary files but keeps the rows: an unacknowledged result may still be placed on its board. */
  async function cleanupOrphanTempFiles(): Promise<void> {
    const jobs = database().query<{ id: string }>(
      "SELECT id FROM jobs WHERE ack = 0 AND status <> 'running' AND created_at < ?",
      [new Date(now() - STAGING_LIFETIME_MS).toISOString()],
    );
    await forEachIndependently(jobs, '[Startup] staging folder not removed:', async ({ id }) => {
      await deleteStaging(id);
      database().run('UPDATE jobs SET updated_at = ? WHERE id = ?', [isoNow(), id]);
    });
    if (jobs.length === 0) return;
    save();
    console.log(`[Startup] Removed the staging folders of ${jobs.length} old jobs`);
  }

  /** They remain if the program ended while it was saving them. */
  async function deleteUnsavedDownloads(): Promise<void> {
    const folder = PATHS.TEMP_DIR();
    const names = (await files.exists(folder)) ? await files.readDir(folder) : [];
    await forEachIndependently(
      names.filter((name) => UNSAVED_DOWNLOAD.test(name)),
      '[Startup] unsaved download not removed:',
      (name) => files.removeFile(files.join(folder, name)),
    );
  }

  function cleanupTerminatedJobs(): void {
    const { sql, types } = outside(TEAM_JOB_TYPES);
    const removable = `(status IN ('failed', 'cancelled') AND (ack = 1 OR ${sql})) OR (status = 'success' AND ack = 1)`;
    const counts = database().query<{ status: string; count: number }>(
      `SELECT status, count(*) AS count FROM jobs WHERE ${removable} GROUP BY status`,
      types,
    );
    if (counts.length === 0) return;
    database().run(`DELETE FROM jobs WHERE ${removable}`, types);
    save();
    const total = counts.reduce((sum, { count }) => sum + count, 0);
    const byStatus = counts.map(({ status, count }) => `${status}=${count}`).join(', ');
    console.log(`[Startup] Cleaned ${total} terminated jobs: ${byStatus}`);
  }

  return Object.freeze({
    /** Never throws, and an error in one step does not prevent the next one. */
    async runStartupMaintenance(): Promise<void> {
      for (const step of [
        markZombieJobsFailed,
        cleanupOrphanTempFiles,
        deleteUnsavedDownloads,
        cleanupTerminatedJobs,
      ]) {
        try {
          await step();
        } catch (error) {
          console.warn(`[Startup] ${step.name} failed (non-fatal):`, messageOf(error));
        }
      }
    },

    register(channels: AppChannels): void {
      const { INFO, SCAN, CLEAN } = IPC_CHANNELS.ORPHAN;
      channels.handle(INFO, () => cleanup.getLocalCacheCleanupSnapshot());
      channels.handle(SCAN, (options) => cleanup.scanLocalAssetCacheCleanup(options ?? {}));
      channels.handle(CLEAN, async (options) => {
        const snapshot = await cleanup.cleanLocalAssetCache(options ?? {});
        const { deleted, failedCount, skipped } = snapshot;
        console.log(`[orphan:clean] deleted=${deleted}, failed=${failedCount}, skipped=${skipped}`);
        return { ...snapshot, revalidated: true as const };
      });
    },
  });
}

export const maintenanceService = createMaintenanceService();

function outside(types: readonly string[]): { sql: string; types: readonly string[] } {
  return { sql: `coalesce(type, '') NOT IN (${types.map(() => '?')})`, types };
}
