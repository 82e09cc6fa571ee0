/** Provides the edit lease for a push: the one of an open document, or a temporary one. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ScopedDrawingRepository, SyncReply } from '../syncContract.ts';
import type { LeaseAnswer, LeaseCalls, RefusedLease } from './leaseCalls.ts';
import type { LeaseEntries, LeaseEntry } from './leaseEntries.ts';
import type { PushSchedule } from './pushSchedule.ts';
import type { CallContext } from './serverCalls.ts';
import type { SyncParts } from './syncParts.ts';

export interface PushLeaseParts {
  parts: SyncParts;
  schedule: PushSchedule;
  entries: LeaseEntries;
  server: LeaseCalls;
  startRenewal(documentId: string, entry: LeaseEntry): void;
  /** Checks regularly until the lease is free again. */
  startPolling(documentId: string, entry: LeaseEntry): void;
}

export function createPushLease({ parts, schedule, entries, server, startRenewal, startPolling }: PushLeaseParts) {
  const { calls, statuses } = parts;

  function keepToken(scoped: ScopedDrawingRepository, documentId: string, token: string): void {
    const entry = entries.of(documentId);
    entry.token = token;
    entry.scoped ??= scoped;
    if (entry.wanted) startRenewal(documentId, entry);
  }

  /**
   * Releases the lease, so that other users need not wait for a document that nobody edits here. If a window has opened the
   * document while a push was creating its server copy, nothing renews the lease yet, and it would expire during the editing.
   */
  async function giveBack(documentId: string): Promise<void> {
    const entry = entries.get(documentId);
    if (entry?.wanted && entry.token) startRenewal(documentId, entry);
    if (!entry || entry.wanted) return;
    entries.forget(documentId);
    await releaseToken(documentId, entry);
  }

  async function releaseToken(documentId: string, entry: LeaseEntry): Promise<void> {
    const { token, scoped } = entry;
    entry.token = null;
    const context = token && scoped && (await calls.contextFor(scoped).catch(() => null));
    if (context) await server.release(context, documentId, token);
  }

  return {
    keepToken,
    giveBack,
    releaseToken,

    async leaseToken(context: CallContext, documentId: string): Promise<LeaseAnswer> {
      const token = entries.get(documentId)?.token;
      if (token) return { kind: 'granted', token, revision: null };
      const answer = await server.acquire(context, documentId);
      if (answer.kind === 'granted') keepToken(context.scoped, documentId, answer.token);
      return answer;
    },

    /** Call this when the server no longer accepts the lease. A renewal or the next push acquires a new one. */
    forgetToken(documentId: string): void {
      const entry = entries.get(documentId);
      if (entry) entry.token = null;
    },

    /** Throws, unless the reason is that another user holds the lease. */
    leaseRefused(scoped: ScopedDrawingRepository, documentId: string, answer: RefusedLease): SyncReply {
      if (answer.kind === 'refused') throw codedError(answer.error);
      statuses.set(documentId, { state: 'locked', holder: answer.holder });
      const entry = entries.get(documentId);
      if (entry?.wanted) startPolling(documentId, entry);
      else schedule.retryLater(scoped, documentId, { isSoon: true });
      return { ok: false, error: 'markup_edit_locked' };
    },
  };
}
