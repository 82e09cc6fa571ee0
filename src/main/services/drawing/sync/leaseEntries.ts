/** What this process knows about the edit lease of each document. */
import type { ScopedDrawingRepository } from '../syncContract.ts';

export interface LeaseEntry {
  /** True if a window on this computer edits the document. */
  wanted: boolean;
  token: string | null;
  scoped: ScopedDrawingRepository | null;
  /**
   * True if the server has a newer version than the open document. Pushes wait until the window opens the document
   * again.
   */
  stale: boolean;
  /** The revision for which windows were last asked to reload. */
  staleRevision: number | string | null;
  /** True while an attempt to acquire the lease is running. */
  holding: boolean;
  polling: boolean;
  /** Renews the lease, or checks whether somebody else has it. */
  timer: { task: LeaseTask; ms: number; handle: NodeJS.Timeout } | null;
}

export type LeaseTask = (documentId: string, entry: LeaseEntry) => Promise<void>;

export type LeaseEntries = ReturnType<typeof createLeaseEntries>;

export function createLeaseEntries() {
  const entries = new Map<string, LeaseEntry>();

  return {
    get: (documentId: string) => entries.get(documentId),
    of(documentId: string): LeaseEntry {
      const entry = entries.get(documentId) ?? newEntry();
      entries.set(documentId, entry);
      return entry;
    },
    forget(documentId: string): void {
      const entry = entries.get(documentId);
      if (entry) stopTimer(entry);
      entries.delete(documentId);
    },
    isWanted: (documentId: string) => entries.get(documentId)?.wanted === true,
    /**
     * Returns false if the entry was replaced or nobody edits the document any more, so that a late answer is ignored.
     */
    isCurrent: (documentId: string, entry: LeaseEntry) => entry.wanted && entries.get(documentId) === entry,
  };
}

/** Replaces the timer of the entry, which has at most one. */
export function startTimer(documentId: string, entry: LeaseEntry, task: LeaseTask, ms: number): void {
  if (entry.timer?.task === task && entry.timer.ms === ms) return;
  stopTimer(entry);
  entry.timer = { task, ms, handle: setInterval(() => void task(documentId, entry), ms) };
}

export function stopTimer(entry: LeaseEntry): void {
  clearInterval(entry.timer?.handle);
  entry.timer = null;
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
