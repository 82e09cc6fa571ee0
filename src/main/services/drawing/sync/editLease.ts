/**
 * Holds the edit lease of every document that a window on this computer edits, from the first edit until the window
 * closes. The lease never blocks local work: without it, edits are only saved locally until the lease is available
 * again. Users who only read don't take it, so that others can edit.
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
const STATUS_POLL_MS = 5_000;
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

  async function holdLease(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    if (!isEligible(scoped)) return;
    Object.assign(entries.of(documentId), { wanted: true, scoped });
    await tryHold(documentId);
  }

  /** Tries to acquire the lease if there are edits, unless an attempt is already running. */
  async function tryHold(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (!entry?.wanted || !entry.scoped || entry.holding) return;
    const isFirst = entry.timer === null;
    entry.holding = true;
    try {
      await holdOnce(documentId, entry, entry.scoped);
    } catch (failure) {
      noteFailure(documentId, entry, failure);
      if (isCurrent(documentId, entry) && isTransient(errorCode(failure))) startRenewal(documentId, entry);
    } finally {
      entry.holding = false;
    }
    // Whoever opens a document must know at once if somebody else is editing it.
    if (isFirst && entry.timer?.task === pollStatus) await pollStatus(documentId, entry);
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
    // The push of the first edit takes the lease. If it gets lost later, the renewal acquires it again.
    if (!state.dirty && entry.timer?.task !== renewLease) return startPolling(documentId, entry);

    const context = await calls.contextFor(scoped);
    const answer = await server.acquire(context, documentId);
    if (!isCurrent(documentId, entry)) {
      if (answer.kind === 'granted') await server.release(context, documentId, answer.token);
      return;
    }
    if (answer.kind === 'granted') {
      entry.token = answer.token;
      startRenewal(documentId, entry);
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
    } catch (failure) {
      noteFailure(documentId, entry, failure);
    }
  }

  /** Runs while another user has the lease, or while nobody has edited the document in this window. */
  async function pollStatus(documentId: string, entry: LeaseEntry): Promise<void> {
    const { scoped } = entry;
    if (!isCurrent(documentId, entry) || !scoped) return stopTimer(entry);
    if (entry.polling || entry.holding) return;
    entry.polling = true;
    try {
      const { rootDir } = scoped.repository;
      const known = await states.read(rootDir, documentId);
      if (!isSynced(known) || known.dirty) return await tryHold(documentId);
      const context = await calls.contextFor(scoped);
      // In the queue, because the answer must not refer to the lease of our own push.
      const answer = await parts.queued(scoped, documentId, () => server.status(context, documentId));
      if (!isCurrent(documentId, entry) || entry.token || entry.holding) return;
      const state = await states.read(rootDir, documentId);
      const revision = revisionOf(answer);
      if (answer.success !== true) {
        if (answer.error === DOCUMENT_NOT_FOUND) await unlinkMissing(scoped, documentId);
      } else if (answer.locked === true) {
        showLocked(documentId, entry, state, { holder: holderCard(answer), revision });
      } else if (isServerAhead(revision, state) || statuses.isShown(documentId, 'offline', 'locked', 'readonly')) {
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
    startPolling(documentId, entry);
    if (isServerAhead(revision, state)) markStale(documentId, revision, { state: 'locked', holder });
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

  /** Returns whether this computer has the lease and the newest version, so that nobody else can change the document. */
  function isUpToDate(documentId: string): boolean {
    const entry = entries.get(documentId);
    // An attempt sets the token before it has compared the revisions, so the server may still turn out to be ahead.
    return Boolean(entry?.token && !entry.holding && !entry.stale);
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
