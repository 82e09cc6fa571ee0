/**
 * Holds the edit lease of every document that a window on this computer edits. The lease never blocks local work:
 * without it, edits are only saved locally until the lease is available again. Users who only read or pause don't hold
 * it, so that others can edit. The next input takes it again, before there is anything to save.
 */
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import { createLeaseCalls, holderCard, type LeaseAnswer, revisionOf } from './leaseCalls.ts';
import { createLeaseEntries, type LeaseEntry, startTimer, stopTimer } from './leaseEntries.ts';
import { createMissingDocuments, isMissing } from './missingDocuments.ts';
import { createPushLease } from './pushLease.ts';
import { type PushSchedule, RETRY_MAX_MS } from './pushSchedule.ts';
import type { CallContext } from './serverCalls.ts';
import { ACCOUNT_CHANGED, DOCUMENT_NOT_FOUND, EDIT_FORBIDDEN, errorCode, isTransient } from './syncCodes.ts';
import { isEligible, type SyncParts } from './syncParts.ts';
import { type DrawingServerSyncState, isSynced } from './syncState.ts';

const LEASE_RENEW_MS = 10_000;
/** Two minutes without input: long enough to pause and think, short enough for a colleague who is waiting. */
const MAX_IDLE_RENEWALS = 12;
const STATUS_POLL_MS = 5_000;
/** Whoever opens a document takes the lease for a moment, to find out whether they may edit. */
const BRIEF_LOCK_MS = 1_000;
const READONLY_STATUS_POLL_MS = 30_000;

export interface EditLeaseParts {
  parts: SyncParts;
  schedule: PushSchedule;
  push: (scoped: ScopedDrawingRepository, documentId: string) => Promise<unknown>;
  unlink: (scoped: ScopedDrawingRepository, documentId: string, code: string) => Promise<SyncReply>;
  /**
   * Returns whether the server is ahead only because of our own save whose answer was lost. If so, this also updates
   * the state.
   */
  recognizeOwnSave: (context: CallContext, documentId: string) => Promise<boolean>;
  /** Resolves when the pushes of all local saves are in the schedule. */
  waitForScheduling: () => Promise<unknown>;
}

export type EditLease = ReturnType<typeof createEditLease>;

export function createEditLease({
  parts,
  schedule,
  push,
  unlink,
  recognizeOwnSave,
  waitForScheduling,
}: EditLeaseParts) {
  const { states, statuses, calls } = parts;
  const entries = createLeaseEntries();
  const { isCurrent, isWanted } = entries;
  const server = createLeaseCalls(parts);
  const missing = createMissingDocuments({ parts, server });
  const startRenewal = (documentId: string, entry: LeaseEntry) =>
    startTimer(documentId, entry, renewLease, LEASE_RENEW_MS);
  const startPolling = (documentId: string, entry: LeaseEntry, ms = STATUS_POLL_MS) =>
    startTimer(documentId, entry, pollStatus, ms);
  const pushLease = createPushLease({ parts, schedule, entries, server, startRenewal, startPolling });

  async function holdLease(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { isEditing } = { isEditing: false },
  ): Promise<void> {
    if (!isEligible(scoped)) return;
    const entry = Object.assign(entries.of(documentId), { wanted: true, scoped });
    if (isEditing) Object.assign(entry, { isEditing, idleRenewals: 0 });
    if (!isEditing || !entry.token) await tryHold(documentId);
  }

  /** Tries to acquire the lease, unless an attempt is already running. */
  async function tryHold(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (!entry?.wanted || !entry.scoped || entry.holding) return;
    entry.holding = true;
    try {
      await holdOnce(documentId, entry, entry.scoped);
      // The user has started to edit while the unused lease was being released.
      if (entry.isEditing && entry.isIdle) await holdOnce(documentId, entry, entry.scoped);
    } catch (failure) {
      noteFailure(documentId, entry, failure);
      if (isCurrent(documentId, entry) && isTransient(errorCode(failure))) startRenewal(documentId, entry);
    } finally {
      entry.holding = false;
    }
  }

  async function holdOnce(documentId: string, entry: LeaseEntry, scoped: ScopedDrawingRepository): Promise<void> {
    const { rootDir } = scoped.repository;
    if (isMissing(await states.read(rootDir, documentId)) && !(await missing.relink(scoped, documentId))) {
      return startPolling(documentId, entry, READONLY_STATUS_POLL_MS);
    }
    const state = await states.read(rootDir, documentId);
    // There is no lease until the server copy exists. The answer to its creation contains one.
    if (!isSynced(state)) return;
    if (entry.token) return startRenewal(documentId, entry);

    const context = await calls.contextFor(scoped);
    const answer = await server.acquire(context, documentId);
    if (!isCurrent(documentId, entry)) {
      if (answer.kind === 'granted') await server.release(context, documentId, answer.token);
      return;
    }
    if (answer.kind === 'granted') {
      entry.token = answer.token;
      startRenewal(documentId, entry);
      // With unsent edits, the user is probably still editing. Don't wait in the queue: while images are downloaded there,
      // the lease would lock others out.
      if (!state.dirty) await releaseIfUnused(documentId, entry, context);
      await parts.queued(scoped, documentId, () => continueFrom(documentId, entry, context, answer.revision));
    } else if (answer.kind === 'locked') {
      showLocked(documentId, entry, state, answer);
    } else if (answer.error === DOCUMENT_NOT_FOUND) {
      await unlinkMissing(scoped, documentId);
    } else if (answer.error === EDIT_FORBIDDEN) {
      await markReadonly(documentId);
    } else {
      statuses.set(documentId, { state: 'error', error: answer.error });
    }
  }

  /**
   * Runs in the document's server queue, because a push may have increased the revision that the server has reported.
   */
  async function continueFrom(
    documentId: string,
    entry: LeaseEntry,
    context: CallContext,
    revision: number | null,
  ): Promise<void> {
    const { rootDir } = context.scoped.repository;
    const state = await states.read(rootDir, documentId);
    if (!isCurrent(documentId, entry) || !state?.linked) return;
    if (isServerAhead(revision, state) && !(await recognizeOwnSave(context, documentId))) {
      markStale(documentId, revision, { state: 'syncing' });
    } else {
      await sendOrSettle(documentId, entry, context.scoped);
    }
  }

  /** The server accepts edits again, so new saves need not wait for a retry. */
  async function sendOrSettle(documentId: string, entry: LeaseEntry, scoped: ScopedDrawingRepository): Promise<void> {
    schedule.forgetRetry(documentId);
    const state = await states.read(scoped.repository.rootDir, documentId);
    if (entry.stale && entry.staleRevision === null) {
      markStale(documentId, `again:${state?.serverRevision}`, { state: 'syncing' });
    } else if (state?.dirty) {
      statuses.set(documentId, { state: 'pending' });
      schedule.schedule(scoped, documentId, { delayMs: 0, force: true });
    } else if (!entry.stale) {
      statuses.setSynced(documentId, state);
    }
  }

  /** Lets others edit until the next edit here. */
  async function releaseIfUnused(documentId: string, entry: LeaseEntry, context: CallContext): Promise<void> {
    const { token } = entry;
    const state = await states.read(context.scoped.repository.rootDir, documentId);
    if (!isCurrent(documentId, entry) || !token || !isSynced(state) || state.dirty || entry.isEditing) return;
    // If the lease could not be released, it would look as if another computer had locked the document.
    const isReleased = await server.release(context, documentId, token);
    if (!isReleased || !isCurrent(documentId, entry) || entry.token !== token) return;
    entry.token = null;
    startPolling(documentId, entry);
    entry.isIdle = true;
  }

  async function renewLease(documentId: string, entry: LeaseEntry): Promise<void> {
    const { token, scoped } = entry;
    if (!entry.wanted || !scoped) return;
    if (!token) return tryHold(documentId);
    try {
      const context = await calls.contextFor(scoped);
      const isRenewed = await server.renew(context, documentId, token);
      if (!isCurrent(documentId, entry) || entry.token !== token) return;
      if (!isRenewed) {
        entry.token = null;
        await server.release(context, documentId, token);
        await tryHold(documentId);
        return;
      }
      if (statuses.isShown(documentId, 'offline')) await sendOrSettle(documentId, entry, scoped);
      const writes = parts.writesOf(documentId);
      entry.idleRenewals = writes === entry.writes ? entry.idleRenewals + 1 : 0;
      entry.writes = writes;
      if (entry.idleRenewals >= MAX_IDLE_RENEWALS) {
        entry.isEditing = false;
        // A running push, for example of an image, still needs the lease.
        await parts.queued(scoped, documentId, () => releaseIfUnused(documentId, entry, context));
        if (entry.isEditing && entry.isIdle) await tryHold(documentId);
      }
    } catch (failure) {
      noteFailure(documentId, entry, failure);
    }
  }

  /** Runs while another user has the lease, or while this computer does not need it. */
  async function pollStatus(documentId: string, entry: LeaseEntry): Promise<void> {
    const { scoped } = entry;
    if (!isCurrent(documentId, entry) || !scoped) return stopTimer(entry);
    if (entry.polling || entry.holding) return;
    entry.polling = true;
    try {
      const context = await calls.contextFor(scoped);
      // In the queue, because the answer must not refer to the lease of our own push.
      const answer = await parts.queued(scoped, documentId, () => server.status(context, documentId));
      if (!isCurrent(documentId, entry) || entry.token || entry.holding) return;
      const state = await states.read(scoped.repository.rootDir, documentId);
      const revision = revisionOf(answer);
      if (answer.success === true && answer.locked === true) {
        showLocked(documentId, entry, state, { holder: holderCard(answer), revision });
      } else if (answer.success !== true && answer.error === DOCUMENT_NOT_FOUND) {
        await unlinkMissing(scoped, documentId);
      } else if (answer.success !== true || !entry.isIdle || state?.dirty || entry.isEditing) {
        await tryHold(documentId);
      } else if (isServerAhead(revision, state) || statuses.isShown(documentId, 'offline')) {
        await parts.queued(scoped, documentId, () => continueFrom(documentId, entry, context, revision));
      }
    } catch (failure) {
      noteFailure(documentId, entry, failure);
    } finally {
      entry.polling = false;
    }
  }

  function showLocked(
    documentId: string,
    entry: LeaseEntry,
    state: DrawingServerSyncState | null,
    { holder, revision }: Pick<Extract<LeaseAnswer, { kind: 'locked' }>, 'holder' | 'revision'>,
  ): void {
    if (!isCurrent(documentId, entry)) return;
    const isAhead = isServerAhead(revision, state);
    const isConfirmed = entry.timer?.ms === BRIEF_LOCK_MS || statuses.isShown(documentId, 'locked');
    startPolling(documentId, entry, isConfirmed ? STATUS_POLL_MS : BRIEF_LOCK_MS);
    // Otherwise, two people who open a document at the same time would both find it locked, and lose what they type.
    if (!isConfirmed && !isAhead && !entry.isEditing) return;
    entry.isIdle = false;
    entry.isEditing = false;
    if (isAhead) markStale(documentId, revision, { state: 'locked', holder });
    else statuses.set(documentId, { state: 'locked', holder });
  }

  function noteFailure(documentId: string, entry: LeaseEntry, failure: unknown): void {
    const code = errorCode(failure);
    if (!isCurrent(documentId, entry) || code === ACCOUNT_CHANGED) return;
    statuses.set(documentId, { state: isTransient(code) ? 'offline' : 'error', error: code });
  }

  /** The document stays linked and keeps its local edits, which are sent once the server allows it again. */
  async function markReadonly(documentId: string): Promise<void> {
    schedule.holdBack(documentId, 0, RETRY_MAX_MS);
    statuses.set(documentId, { state: 'readonly' });
    const entry = entries.get(documentId);
    if (!entry?.wanted) return;
    startPolling(documentId, entry, READONLY_STATUS_POLL_MS);
    // With the old lease, we would only renew it, and never find out that the user may edit again.
    await pushLease.releaseToken(documentId, entry);
  }

  /** Asks the windows to open the document again, once for each revision. */
  function markStale(
    documentId: string,
    revision: LeaseEntry['staleRevision'],
    status: Omit<DrawingServerStatus, 'documentId'>,
  ): void {
    const entry = entries.of(documentId);
    const isNews = entry.staleRevision !== revision;
    Object.assign(entry, { stale: true, staleRevision: revision });
    statuses.set(documentId, { ...status, ...(isNews && { reload: true }) });
  }

  /**
   * Returns whether this computer has the newest version: it has the lease, so that nobody else can change the document, or
   * it checks every few seconds whether somebody has.
   */
  function isUpToDate(documentId: string): boolean {
    const entry = entries.get(documentId);
    // An attempt sets the token before it has compared the revisions, so the server may still turn out to be ahead.
    return Boolean((entry?.token || entry?.isIdle) && !entry.holding && !entry.stale);
  }

  async function unlinkMissing(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply> {
    const entry = entries.get(documentId);
    if (entry) {
      stopTimer(entry);
      entry.token = null;
      // Somebody may restore the document while it is open here.
      if (entry.wanted) startPolling(documentId, entry, READONLY_STATUS_POLL_MS);
    }
    return unlink(scoped, documentId, DOCUMENT_NOT_FOUND);
  }

  /** Call this when no window edits the document any more. Waiting edits are sent first; then other users may edit. */
  async function dropLease(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (entry?.scoped) {
      const { scoped } = entry;
      entry.wanted = false;
      stopTimer(entry);
      // A window saves right before it closes. Without this, the next user would edit a version without that save, and
      // it would end up in a conflict copy.
      await waitForScheduling();
      // If somebody else has the lease, unsent edits wait for it, and not in the schedule.
      const state = await states.read(scoped.repository.rootDir, documentId).catch(() => null);
      const wasWaiting = schedule.cancel(documentId);
      if (wasWaiting || (state?.linked && state.dirty)) await push(scoped, documentId);
      // A running push still needs the lease. A window may have opened the document for editing again meanwhile.
      await parts.queued(scoped, documentId, async () => {
        if (entries.get(documentId) === entry) await pushLease.giveBack(documentId);
      });
    }
    if (!isWanted(documentId)) forgetStatus(documentId);
  }

  /** Call this when the document is being deleted. Nothing is sent: the deletion ends the lease, or it expires. */
  function abandonLease(documentId: string): void {
    schedule.cancel(documentId);
    entries.forget(documentId);
    forgetStatus(documentId);
  }

  function forgetStatus(documentId: string): void {
    if (statuses.isShown(documentId, 'locked')) statuses.forget(documentId);
    statuses.forgetConflict(documentId);
  }

  return {
    server,
    missing,
    holdLease,
    tryHold,
    dropLease,
    abandonLease,
    ...pushLease,
    markReadonly,
    markStale,
    unlinkMissing,
    isWanted,
    isKnown: (documentId: string) => entries.get(documentId) !== undefined,
    holdsToken: (documentId: string) => Boolean(entries.get(documentId)?.token),
    isIdle: (documentId: string) => entries.get(documentId)?.isIdle === true,
    isUpToDate,
    /** Returns whether a window shows the newest version and may edit it. */
    isEditorInCharge: (documentId: string) => isWanted(documentId) && isUpToDate(documentId),
    isStale: (documentId: string) => entries.get(documentId)?.stale === true,
    /**
     * Call this if the server can't be reached while a window opens the newer version. The window is asked again when
     * the connection is back. Otherwise, it would go on editing the old version, and its edits would never be sent.
     */
    askAgainLater(documentId: string): void {
      const entry = entries.get(documentId);
      if (entry) entry.staleRevision = null;
    },
    isStaleForEditor: (documentId: string) => isWanted(documentId) && entries.get(documentId)?.stale === true,
    /** Call this when the document has been opened again. */
    clearStale(documentId: string): void {
      const entry = entries.get(documentId);
      if (entry) Object.assign(entry, { stale: false, staleRevision: null });
    },
  };
}

export function isServerAhead(revision: number | null, state: DrawingServerSyncState | null): boolean {
  return revision !== null && typeof state?.serverRevision === 'number' && revision > state.serverRevision;
}
