/** Updates a document after a push: its sync state, its status in the windows, and the time of the next attempt. */
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import type { EditLease } from './editLease.ts';
import { canRetryRefusedMedia } from './media/mediaPlan.ts';
import type { OutgoingChanges } from './outgoingChanges.ts';
import type { PushSchedule } from './pushSchedule.ts';
import {
  ACCOUNT_CHANGED,
  DOCUMENT_NOT_FOUND,
  EDIT_FORBIDDEN,
  EDIT_LEASE_LOST,
  errorCode,
  isTransient,
  NO_ANSWER_CODES,
} from './syncCodes.ts';
import type { SyncParts } from './syncParts.ts';
import type { DrawingServerSyncState } from './syncState.ts';

export interface PushOutcomeParts {
  parts: SyncParts;
  schedule: PushSchedule;
  lease: Pick<EditLease, 'isStale' | 'markReadonly' | 'unlinkMissing' | 'forgetToken'>;
}

export type PushOutcome = ReturnType<typeof createPushOutcome>;

export function createPushOutcome({ parts, schedule, lease }: PushOutcomeParts) {
  const { states, statuses } = parts;

  async function finish(
    scoped: ScopedDrawingRepository,
    documentId: string,
    changes: OutgoingChanges,
    fields: Partial<DrawingServerSyncState>,
    { keepLocked = false } = {},
  ): Promise<void> {
    const { writes, isPart } = changes;
    const state = await states.updateLinked(scoped.repository.rootDir, documentId, () => ({
      ...fields,
      dirty: isPart || parts.writesOf(documentId) !== writes,
    }));
    if (isPart) return; // The next part follows at once.
    const keepsStatus = keepLocked && statuses.isShown(documentId, 'locked');
    // Only images have failed, so later edits must not wait for the retry.
    if (canRetryMediaUpload(state)) schedule.retryLater(scoped, documentId, { holdsSaves: false });
    else schedule.forgetRetry(documentId);
    if (state?.dirty) {
      if (!keepsStatus) statuses.set(documentId, { state: 'pending' });
      schedule.schedule(scoped, documentId);
      return;
    }
    if (!keepsStatus && !lease.isStale(documentId)) statuses.setSynced(documentId, state);
  }

  async function reportFailure(
    scoped: ScopedDrawingRepository,
    documentId: string,
    failure: unknown,
  ): Promise<SyncReply> {
    const error = errorCode(failure);
    if (error === ACCOUNT_CHANGED) return { ok: false, error };
    if (error === DOCUMENT_NOT_FOUND) return lease.unlinkMissing(scoped, documentId);
    if (error === EDIT_FORBIDDEN) {
      await lease.markReadonly(documentId);
      return { ok: false, error };
    }
    if (error === EDIT_LEASE_LOST) lease.forgetToken(documentId);
    // The next attempt hashes every image file again.
    if (error === 'markup_media_changed')
      await states.updateLinked(scoped.repository.rootDir, documentId, () => ({ mediaHashes: {} }));
    if (isTransient(error)) {
      statuses.setOffline(documentId, error);
      schedule.retryLater(scoped, documentId, { isSoon: NO_ANSWER_CODES.includes(error) });
    } else {
      statuses.set(documentId, { state: 'error', error });
    }
    return { ok: false, error };
  }

  /** Stops synchronizing the document. It stays on this computer until the user links it again. */
  async function unlink(scoped: ScopedDrawingRepository, documentId: string, error: string): Promise<SyncReply> {
    await states.update(scoped.repository.rootDir, documentId, (state) =>
      state ? { ...state, ...deletionFields(state, error), linked: false, refusedError: error } : null,
    );
    schedule.forgetRetry(documentId);
    statuses.set(documentId, { state: 'local', error });
    return { ok: false, error };
  }

  return { finish, reportFailure, unlink };
}

/** Later calls, for an unlinked document, don't change the answer of the first one. */
function deletionFields(state: DrawingServerSyncState, error: string): Partial<DrawingServerSyncState> {
  if (error !== DOCUMENT_NOT_FOUND || !state.linked) return {};
  return { unchangedSinceDeletion: !state.dirty && !hasUnsyncedMedia(state) };
}

/**
 * Returns whether another attempt could send missing images. An image that a team has refused is not sent again for a
 * while.
 */
export function canRetryMediaUpload(state: DrawingServerSyncState | null): boolean {
  if (!state || !hasUnsyncedMedia(state)) return false;
  return state.mediaIssue !== 'markup_media_team_unshared' || canRetryRefusedMedia(state);
}

/** Returns whether this computer has images that the server lacks. */
export function hasUnsyncedMedia(state: DrawingServerSyncState | null): boolean {
  return Boolean(state?.mediaIssue) && state?.mediaIssue !== 'markup_media_file_missing';
}

/** Returns whether this computer has edits or images that the server lacks, also those of a deleted document. */
export function hasUnsentWork(state: DrawingServerSyncState): boolean {
  // Edits after the deletion don't set `dirty`.
  const isEditedSinceDeletion = !state.linked && state.unchangedSinceDeletion === false;
  return state.dirty || isEditedSinceDeletion || hasUnsyncedMedia(state);
}
