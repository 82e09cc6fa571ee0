/**
 * Stores images that a window made itself, such as tile patterns, in the same way as results of server jobs: as an
 * asset with a history entry and a row in the jobs table. The row stays unacknowledged until a window has placed the
 * result, so a crash in between does not lose it.
 */

import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { TilePicture } from '../../../../shared/tiles/tileManagerRequest.ts';
import { getDb } from '../../../db/index.ts';
import type { AccountSessions } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { ensureAssetDir, findAssetFile } from '../../file/assets/assetFolder.ts';
import { saveAsset } from '../../file/assets/save/assetSave.ts';
import { historyService } from '../../history/historyService.ts';
import { type JobEventDetails, type JobLifecycle, jobLifecycle } from '../jobs/jobLifecycle.ts';
import { localHistoryIdOf } from '../jobs/localHistoryId.ts';
import type { RequestAccount } from '../submits/requestAccount.ts';

export interface LocalResultHost {
  session: AccountSessions;
  lifecycle: JobLifecycle;
  saveAsset: typeof saveAsset;
  findFile: (assetId: string) => Promise<string | null>;
  insertHistoryEntry: typeof historyService.insertHistoryEntry;
  readHistoryType: (historyId: string) => Promise<string | null>;
  saveDatabase: () => Promise<unknown>;
}

export const localResultHost: LocalResultHost = {
  session: authSessionProvider,
  lifecycle: jobLifecycle,
  saveAsset,
  findFile: async (assetId) => findAssetFile(await ensureAssetDir(), assetId),
  insertHistoryEntry: historyService.insertHistoryEntry,
  readHistoryType: historyService.readTypeOf,
  saveDatabase: () => getDb().save(),
};

export interface LocalJob {
  jobId: string;
  /** Used in the row and in the events. */
  type: 'tile_manager' | 'seamless' | 'bg_remove_local';
  label: string;
  boardId: ProjectId | null;
  tempTaskId: string | null;
}

export interface StoredResult {
  assetId: string;
  finalPath: string | null;
  historyId: string;
}

type HistoryFields = HistoryEntryDraft & { type: string };

export interface LocalResult {
  job: LocalJob;
  picture: Pick<TilePicture, 'bytes' | 'mime'>;
  /** Builds the history entry after the image is stored. */
  entry: (stored: StoredResult) => HistoryFields | Promise<HistoryFields>;
  completed: (stored: StoredResult) => JobEventDetails<'job:completed'>;
}

/** Stores the result. If that fails, it marks the job as failed and throws. */
export async function storeLocalResult(
  host: LocalResultHost,
  account: RequestAccount,
  result: LocalResult,
): Promise<StoredResult> {
  const { job } = result;
  const { lifecycle } = host;
  const row = {
    id: job.jobId,
    type: job.type,
    userId: account.userId,
    boardId: job.boardId,
    tempTaskId: job.tempTaskId,
  };
  // This throws if the row belongs to another account, before anything in it changes.
  const opened = lifecycle.upsertLocalJobCache({ ...row, status: 'running', ack: false, error: null }, job.label);
  if (!opened.ok) throw codedError('reason' in opened ? opened.reason : 'job_local_cache_failed');
  lifecycle.emitJobEvent('job:created', job.jobId, {
    type: job.type,
    status: 'pending',
    progress: 0,
    label: job.label,
    meta: { taskId: job.tempTaskId },
  });
  try {
    reportProgress(host, job, 20, 'verifying-source');
    const { assetId } = await host.saveAsset({
      sourceBytes: result.picture.bytes,
      mimeType: result.picture.mime,
      expectedUserId: account.userId,
      expectedAccountScope: account.scope,
      // The history entry is written after this upload, because it must not refer to an image that the server does not
      // have.
      remoteUpload: 'background',
    });
    account.assertCurrent();
    reportProgress(host, job, 75, 'finalizing');
    const stored = { assetId, finalPath: await host.findFile(assetId), historyId: localHistoryIdOf(job.jobId) };
    await insertEntry(host, account, job, stored, await result.entry(stored));
    lifecycle.upsertLocalJobCache(
      { ...row, status: 'success', assetId, taskId: assetId, finalPath: stored.finalPath, ack: false, error: null },
      job.label,
      { deferSave: true },
    );
    await host.saveDatabase();
    account.assertCurrent();
    lifecycle.emitJobEvent('job:completed', job.jobId, result.completed(stored));
    return stored;
  } catch (error) {
    account.assertCurrent();
    const message = messageOf(error) || 'job_failed';
    console.warn(`[${job.type}:submit]`, { jobId: job.jobId, message });
    lifecycle.upsertLocalJobCache({ ...row, status: 'failed', error: message }, job.label);
    lifecycle.emitJobEvent('job:failed', job.jobId, { error: message, failureCode: codeOf(error) ?? 'job_failed' });
    throw error;
  }
}

async function insertEntry(
  { insertHistoryEntry }: LocalResultHost,
  account: RequestAccount,
  { jobId, boardId }: LocalJob,
  { assetId, historyId }: StoredResult,
  entry: HistoryFields,
): Promise<void> {
  const now = new Date().toISOString();
  const { sourceAssetId, sourceNodeId } = entry;
  const source = { assetId: sourceAssetId, role: 'source', type: 'referenceNode', nodeId: sourceNodeId ?? null };
  await insertHistoryEntry({
    status: 'success',
    boardId,
    resultAssetId: assetId,
    apiGenerationId: jobId,
    connectedNodes: [
      ...(sourceAssetId ? [source] : []),
      { assetId, role: 'result', type: 'mediaNode', mode: 'render' },
    ],
    hasLocalHistory: true,
    createdAt: now,
    updatedAt: now,
    ...entry,
    id: historyId,
  });
  account.assertCurrent();
}

function reportProgress({ lifecycle }: LocalResultHost, { jobId, boardId }: LocalJob, progress: number, stage: string) {
  lifecycle.emitJobEvent('job:updated', jobId, {
    status: 'running',
    progress,
    meta: { boardId, serverBacked: true, stage },
  });
}
