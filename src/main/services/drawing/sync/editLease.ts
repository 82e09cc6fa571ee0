/**
 * Holds the edit lease of every document that a window on this computer edits. The lease never blocks local work: without
 * it, saves stay on this computer until it is held again.
 */
import type { DrawingServerStatus } from '../../../../shared/drawing/serverStatus.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import { createLeaseCalls, holderCard, type LeaseAnswer, type RefusedLease, revisionOf } from './leaseCalls.ts';
import { type PushSchedule, RETRY_MAX_MS } from './pushSchedule.ts';
import type { CallContext } from './serverCalls.ts';
import { ACCOUNT_CHANGED, DOCUMENT_NOT_FOUND, EDIT_FORBIDDEN, errorCode, isTransient } from './syncCodes.ts';
import { isEligible, type SyncParts } from './syncParts.ts';
import type { DrawingServerSyncState } from './syncState.ts';

const LEASE_RENEW_MS = 10_000;
const LOCKED_STATUS_POLL_MS = 5_000;
const READONLY_STATUS_POLL_MS = 30_000;

interface LeaseEntry {
  /** A window on this computer edits the document. */
  wanted: boolean;
  token: string | null;
  scoped: ScopedDrawingRepository | null;
  /** The server copy is ahead of the open document. Pushes wait until the window opens it again. */
  stale: boolean;
  /** What the windows were last asked to reload for. */
  staleRevision: number | string | null;
  holding: boolean;
  polling: boolean;
  /** Renews the lease, or asks whether it is free again. */
  timer: { task: 'renew' | 'poll'; ms: number; handle: NodeJS.Timeout } | null;
}

export interface LeaseNeighbours {
  parts: SyncParts;
  schedule: PushSchedule;
  push: (scoped: ScopedDrawingRepository, documentId: string) => Promise<unknown>;
  unlink: (scoped: ScopedDrawingRepository, documentId: string, code: string) => Promise<SyncReply>;
  /** Whether the server is ahead only by a save of ours, whose answer was lost. The state then says so. */
  recognizeOwnSave: (context: CallContext, documentId: string) => Promise<boolean>;
}

export type EditLease = ReturnType<typeof createEditLease>;

export function createEditLease({ parts, schedule, push, unlink, recognizeOwnSave }: LeaseNeighbours) {
  const { states, statuses, calls } = parts;
  const entries = new Map<string, LeaseEntry>();
  const server = createLeaseCalls(parts);

  function entryOf(documentId: string): LeaseEntry {
    const entry = entries.get(documentId) ?? newEntry();
    entries.set(documentId, entry);
    return entry;
  }

  /** Answers that come for another entry are too late. */
  function isCurrent(documentId: string, entry: LeaseEntry): boolean {
    return entry.wanted && entries.get(documentId) === entry;
  }

  function isWanted(documentId: string): boolean {
    return entries.get(documentId)?.wanted === true;
  }

  function startTimer(documentId: string, entry: LeaseEntry, task: 'renew' | 'poll', ms: number): void {
    if (entry.timer?.task === task && entry.timer.ms === ms) return;
    stopTimer(entry);
    const tick = task === 'renew' ? renewLease : pollLocked;
    entry.timer = { task, ms, handle: setInterval(() => void tick(documentId, entry), ms) };
  }

  async function holdLease(scoped: ScopedDrawingRepository, documentId: string): Promise<void> {
    if (!isEligible(scoped)) return;
    Object.assign(entryOf(documentId), { wanted: true, scoped });
    await tryHold(documentId);
  }

  /** Makes an attempt at the lease unless one is under way. */
  async function tryHold(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (!entry?.wanted || !entry.scoped || entry.holding) return;
    entry.holding = true;
    try {
      await holdOnce(documentId, entry, entry.scoped);
    } catch (failure) {
      noteFailure(documentId, entry, failure);
      if (isCurrent(documentId, entry) && isTransient(errorCode(failure)))
        startTimer(documentId, entry, 'renew', LEASE_RENEW_MS);
    } finally {
      entry.holding = false;
    }
  }

  async function holdOnce(documentId: string, entry: LeaseEntry, scoped: ScopedDrawingRepository): Promise<void> {
    const state = await states.read(scoped.repository.rootDir, documentId);
    // Until the server copy exists there is no lease. The answer to its creation brings one.
    if (!state?.linked || state.serverRevision === null) return;
    if (entry.token) return startTimer(documentId, entry, 'renew', LEASE_RENEW_MS);

    const context = await calls.contextFor(scoped);
    const answer = await server.acquire(context, documentId);
    if (!isCurrent(documentId, entry)) {
      if (answer.kind === 'granted') await server.release(context, documentId, answer.token);
      return;
    }
    if (answer.kind === 'granted') {
      entry.token = answer.token;
      startTimer(documentId, entry, 'renew', LEASE_RENEW_MS);
      await parts.queued(scoped, documentId, () => goOnWithLease(documentId, entry, context, answer.revision));
    } else if (answer.kind === 'locked') {
      startTimer(documentId, entry, 'poll', LOCKED_STATUS_POLL_MS);
      showLocked(documentId, entry, state, answer);
    } else if (answer.error === DOCUMENT_NOT_FOUND) {
      await unlinkMissing(scoped, documentId);
    } else if (answer.error === EDIT_FORBIDDEN) {
      markReadonly(documentId);
    } else {
      statuses.set(documentId, { state: 'error', error: answer.error });
    }
  }

  /** Runs after a push that is under way: it may have raised the revision that the lease was granted with. */
  async function goOnWithLease(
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

  async function sendOrSettle(documentId: string, entry: LeaseEntry, scoped: ScopedDrawingRepository): Promise<void> {
    const state = await states.read(scoped.repository.rootDir, documentId);
    if (state?.dirty) {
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
      } else if (statuses.isShown(documentId, 'offline')) {
        schedule.forgetRetry(documentId);
        await sendOrSettle(documentId, entry, scoped);
      }
    } catch (failure) {
      noteFailure(documentId, entry, failure);
    }
  }

  async function pollLocked(documentId: string, entry: LeaseEntry): Promise<void> {
    const { scoped } = entry;
    if (!isCurrent(documentId, entry) || !scoped) return stopTimer(entry);
    if (entry.polling || entry.holding) return;
    entry.polling = true;
    try {
      const answer = await server.status(await calls.contextFor(scoped), documentId);
      if (!isCurrent(documentId, entry)) return;
      if (answer.success === true && answer.locked === true) {
        const state = await states.read(scoped.repository.rootDir, documentId);
        showLocked(documentId, entry, state, { holder: holderCard(answer), revision: revisionOf(answer) });
      } else if (answer.success !== true && answer.error === DOCUMENT_NOT_FOUND) {
        await unlinkMissing(scoped, documentId);
      } else {
        await tryHold(documentId);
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
    if (isServerAhead(revision, state)) markStale(documentId, revision, { state: 'locked', holder });
    else statuses.set(documentId, { state: 'locked', holder });
  }

  function noteFailure(documentId: string, entry: LeaseEntry, failure: unknown): void {
    const code = errorCode(failure);
    if (!isCurrent(documentId, entry) || code === ACCOUNT_CHANGED) return;
    statuses.set(documentId, { state: isTransient(code) ? 'offline' : 'error', error: code });
  }

  /** The link and the local edits stay; they are sent once the server allows it again. */
  function markReadonly(documentId: string): void {
    schedule.holdBack(documentId, 0, RETRY_MAX_MS);
    statuses.set(documentId, { state: 'readonly' });
    const entry = entries.get(documentId);
    if (entry?.wanted) startTimer(documentId, entry, 'poll', READONLY_STATUS_POLL_MS);
  }

  /** Asks the windows once for each revision to open the document again. */
  function markStale(
    documentId: string,
    revision: LeaseEntry['staleRevision'],
    status: Omit<DrawingServerStatus, 'documentId'>,
  ): void {
    const entry = entryOf(documentId);
    const isNews = entry.staleRevision !== revision;
    Object.assign(entry, { stale: true, staleRevision: revision });
    statuses.set(documentId, { ...status, ...(isNews && { reload: true }) });
  }

  async function unlinkMissing(scoped: ScopedDrawingRepository, documentId: string): Promise<SyncReply> {
    const entry = entries.get(documentId);
    if (entry) {
      stopTimer(entry);
      entry.token = null;
    }
    return unlink(scoped, documentId, DOCUMENT_NOT_FOUND);
  }

  /** No window edits the document any more: a push that is waiting is sent now, then the others may edit. */
  async function dropLease(documentId: string): Promise<void> {
    const wasWaiting = schedule.cancel(documentId);
    const entry = entries.get(documentId);
    if (entry) {
      entry.wanted = false;
      stopTimer(entry);
      if (wasWaiting && entry.scoped) await push(entry.scoped, documentId);
      // A window may have claimed the document again meanwhile.
      if (entries.get(documentId) === entry && !entry.wanted) await forgetEntry(documentId, entry);
    }
    if (!isWanted(documentId)) forgetStatus(documentId);
  }

  /** The document is being deleted. Nothing is sent: the deletion takes the lease itself, or the lease expires. */
  function abandonLease(documentId: string): void {
    schedule.cancel(documentId);
    const entry = entries.get(documentId);
    if (entry) stopTimer(entry);
    entries.delete(documentId);
    forgetStatus(documentId);
  }

  function forgetStatus(documentId: string): void {
    if (statuses.isShown(documentId, 'locked')) statuses.forget(documentId);
    statuses.forgetConflict(documentId);
  }

  async function forgetEntry(documentId: string, entry: LeaseEntry): Promise<void> {
    entries.delete(documentId);
    stopTimer(entry);
    const { token, scoped } = entry;
    if (!token || !scoped) return;
    const context = await calls.contextFor(scoped).catch(() => null);
    if (context) await server.release(context, documentId, token);
  }

  /** For a push: the lease that is held, or a new one. */
  async function leaseToken(context: CallContext, documentId: string): Promise<LeaseAnswer> {
    const token = entries.get(documentId)?.token;
    if (token) return { kind: 'granted', token, revision: null };
    const answer = await server.acquire(context, documentId);
    if (answer.kind === 'granted') keepToken(context.scoped, documentId, answer.token);
    return answer;
  }

  function keepToken(scoped: ScopedDrawingRepository, documentId: string, token: string): void {
    const entry = entryOf(documentId);
    entry.token = token;
    entry.scoped ??= scoped;
    if (entry.wanted) startTimer(documentId, entry, 'renew', LEASE_RENEW_MS);
  }

  /** The server no longer accepts it. A renewal or the next push takes a new lease. */
  function forgetToken(documentId: string): void {
    const entry = entries.get(documentId);
    if (entry) entry.token = null;
  }

  /** After a push: others should not wait for a document that nobody edits here. */
  async function releaseIfUnwanted(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (entry && !entry.wanted) await forgetEntry(documentId, entry);
  }

  /** A push finds the document locked, or cannot go on. */
  function leaseRefused(scoped: ScopedDrawingRepository, documentId: string, answer: RefusedLease): SyncReply {
    if (answer.kind === 'refused') throw codedError(answer.error);
    statuses.set(documentId, { state: 'locked', holder: answer.holder });
    const entry = entries.get(documentId);
    if (entry?.wanted) startTimer(documentId, entry, 'poll', LOCKED_STATUS_POLL_MS);
    else schedule.retryLater(scoped, documentId);
    return { ok: false, error: 'markup_edit_locked' };
  }

  return {
    server,
    holdLease,
    tryHold,
    dropLease,
    abandonLease,
    leaseToken,
    keepToken,
    forgetToken,
    releaseIfUnwanted,
    leaseRefused,
    markReadonly,
    markStale,
    unlinkMissing,
    isWanted,
    isKnown: (documentId: string) => entries.has(documentId),
    holdsToken: (documentId: string) => Boolean(entries.get(documentId)?.token),
    isStale: (documentId: string) => entries.get(documentId)?.stale === true,
    isStaleForEditor: (documentId: string) => isWanted(documentId) && entries.get(documentId)?.stale === true,
    /** The document was opened again. */
    clearStale(documentId: string): void {
      const entry = entries.get(documentId);
      if (entry) Object.assign(entry, { stale: false, staleRevision: null });
    },
  };
}

export function isServerAhead(revision: number | null, state: DrawingServerSyncState | null): boolean {
  return revision !== null && typeof state?.serverRevision === 'number' && revision > state.serverRevision;
}

function newEntry(): LeaseEntry {
  return {
    wanted: false,
    token: null,
    scoped: null,
    stale: false,
    staleRevision: null,
    holding: false,
    polling: false,
    timer: null,
  };
}

function stopTimer(entry: LeaseEntry): void {
  clearInterval(entry.timer?.handle);
  entry.timer = null;
}
