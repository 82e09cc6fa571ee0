/**
 * Tracks every AI job in the main process: its owner, the events for windows, and its row on this computer. The server
 * owns the state of its jobs. The row is needed after a restart, and it is the only record of jobs that run locally.
 */

import type { Events } from '../../../../shared/channels/index.ts';
import type { JobEvents } from '../../../../shared/channels/job.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase, type SqlRow } from '../../../db/index.ts';
import { upsertRows } from '../../../db/rows.ts';
import { sendToAllWindows } from '../../../supabase/auth/authPlatform.ts';

export interface LocalJobRow extends SqlRow {
  id: string;
  type: string;
  status: string;
  temp_path: string | null;
  final_path: string | null;
  asset_id: string | null;
  task_id: string | null;
  board_id: string | null;
  temp_task_id: string | null;
  user_id: string | null;
  ack: number;
  error: string | null;
  created_at: string;
  updated_at: string | null;
  acked_at: string | null;
}

/** Null and undefined keep the stored value. Only `ack` and `error` can be reset. */
export interface JobPatch {
  id: string;
  type?: string | null;
  status?: string | null;
  finalPath?: string | null;
  assetId?: string | null;
  taskId?: string | null;
  boardId?: ProjectId | null;
  tempTaskId?: string | null;
  userId?: string | null;
  ack?: boolean;
  error?: string | null;
  createdAt?: string | null;
  updatedAt?: string | null;
  ackedAt?: string | null;
}

export type JobWrite =
  { ok: true } | { ok: false; reason: 'missing_job_id' | 'job_owner_conflict' } | { ok: false; error: unknown };

/** The details from the sender. This module adds the owner. */
export type JobEventDetails<Name extends keyof JobEvents> = Omit<JobEvents[Name], 'id' | 'ownerUserId'>;

export interface JobLifecycleOptions {
  database?: () => LocalDatabase;
  tell?: <Name extends keyof JobEvents>(channel: Name, event: Events[Name]) => void;
  now?: () => Date;
}

export type JobLifecycle = ReturnType<typeof createJobLifecycle>;

export function createJobLifecycle({
  database = getDb,
  tell = sendToAllWindows,
  now = () => new Date(),
}: JobLifecycleOptions = {}) {
  /** Entries are never removed, because a job never changes its owner. */
  const owners = new Map<string, string>();

  /** Returns the owner, or null if the job belongs to another user. */
  function registerJobOwner(jobId: string, userId: unknown): string | null {
    const [id, owner] = [textOf(jobId), textOf(userId)];
    if (!id || !owner) return null;
    const known = owners.get(id) ?? textOf(storedRow(id)?.user_id);
    if (known && known !== owner) {
      console.warn(`[jobs] refused conflicting ${owners.has(id) ? 'in-memory' : 'persisted'} job owner:`, id);
      return null;
    }
    owners.set(id, owner);
    return owner;
  }

  function emitJobEvent<Name extends keyof JobEvents>(
    channel: Name,
    jobId: string,
    details: JobEventDetails<Name>,
  ): void {
    const ownerUserId = owners.get(jobId) ?? registerJobOwner(jobId, storedRow(jobId)?.user_id);
    if (!ownerUserId) {
      console.warn('[jobs] skipped unowned lifecycle broadcast:', jobId);
      return;
    }
    tell(channel, { ...details, id: jobId, ownerUserId } as unknown as Events[Name]);
  }

  /**
   * Updates the row in memory. The file is saved later together with other changes, unless the caller defers that to
   * save once, or to wait until it is on disk.
   */
  function upsertLocalJobCache(patch: JobPatch, context: string, { deferSave = false } = {}): JobWrite {
    if (!patch.id) return { ok: false, reason: 'missing_job_id' };
    try {
      const stored = storedRow(patch.id);
      const owner = patch.userId ?? stored?.user_id;
      if (owner && !registerJobOwner(patch.id, owner)) return { ok: false, reason: 'job_owner_conflict' };
      upsertRows(database(), 'jobs', [mergedRow(stored, patch, now().toISOString())]);
      if (!deferSave) saveLater(context);
      return { ok: true };
    } catch (error) {
      console.warn('[jobs] local lifecycle cache update failed:', context, patch.id, messageOf(error));
      return { ok: false, error };
    }
  }

  /**
   * Does the same, but resolves only once the row is on the disk, so that it survives a crash. Never rejects.
   */
  async function persistJob(patch: JobPatch, context: string): Promise<JobWrite> {
    const write = upsertLocalJobCache(patch, context, { deferSave: true });
    if (!write.ok) return write;
    try {
      await database().save();
      return write;
    } catch (error) {
      console.warn('[jobs] saving the jobs failed:', context, messageOf(error));
      return { ok: false, error };
    }
  }

  function saveLater(context: string): void {
    database()
      .save()
      .catch((error: unknown) => console.warn('[jobs] saving the jobs failed:', context, messageOf(error)));
  }

  function storedRow(jobId: string): LocalJobRow | undefined {
    return database().query<LocalJobRow>('SELECT * FROM jobs WHERE id = ?', [jobId])[0];
  }

  return Object.freeze({ registerJobOwner, emitJobEvent, upsertLocalJobCache, persistJob, saveLater });
}

export const jobLifecycle = createJobLifecycle();

function mergedRow(stored: LocalJobRow | undefined, patch: JobPatch, now: string): SqlRow {
  return {
    id: patch.id,
    type: patch.type ?? stored?.type ?? 'unknown',
    status: patch.status ?? stored?.status ?? 'pending',
    temp_path: stored?.temp_path ?? null,
    final_path: patch.finalPath ?? stored?.final_path ?? null,
    asset_id: patch.assetId ?? stored?.asset_id ?? null,
    task_id: patch.taskId ?? stored?.task_id ?? null,
    board_id: patch.boardId ?? stored?.board_id ?? null,
    temp_task_id: patch.tempTaskId ?? stored?.temp_task_id ?? null,
    user_id: textOf(patch.userId) || (stored?.user_id ?? null),
    ack: patch.ack === undefined ? (stored?.ack ?? 0) : Number(patch.ack),
    error: patch.error === undefined ? (stored?.error ?? null) : patch.error,
    created_at: patch.createdAt ?? stored?.created_at ?? now,
    updated_at: patch.updatedAt ?? now,
    acked_at: patch.ackedAt ?? stored?.acked_at ?? null,
  };
}
