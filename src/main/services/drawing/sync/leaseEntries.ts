/** What is known of the edit lease of each document, in the memory of this process. */
import type { ScopedDrawingRepository } from '../syncContract.ts';

export interface LeaseEntry {
  /** A window on this computer edits the document. */
  wanted: boolean;
  token: string | null;
  scoped: ScopedDrawingRepository | null;
  /** The server copy is ahead of the open document. Pushes wait until the window opens it again. */
  stale: boolean;
  /** What the windows were last asked to reload for. */
  staleRevision: number | string | null;
  /** An attempt at the lease is under way. */
  holding: boolean;
  polling: boolean;
  /** Renews the lease, or asks whether it is free again. */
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
    /** Answers that come for another entry, or when nobody edits any more, are too late. */
    isCurrent: (documentId: string, entry: LeaseEntry) => entry.wanted && entries.get(documentId) === entry,
  };
}

/** Each entry has one timer at most. */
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
