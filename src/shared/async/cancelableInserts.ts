/**
 * Inserts that the user has started but that are not in the document yet, such as photos that are still being read. Undo
 * cancels them. Otherwise it would revert the edit before, and the photos would still appear.
 */
export interface PendingInsert {
  /** Aborted when the user cancels the insert. */
  signal: AbortSignal;
  /** The time at which the user started it. Its undo step belongs below the edits that the user has made since. */
  startedAt: number;
  /** Changes the document, unless the insert was canceled. `hasEdited` is true if it has changed since the start. */
  apply(change: (hasEdited: boolean) => void): void;
}

interface Entry<Change> {
  /** The latest change of the document, apart from those of inserts. */
  before: Change;
  canceling: AbortController;
  isPartlyApplied: boolean;
}

/**
 * `latestChange` must return another value after each change of the document, and the earlier one again after the change
 * was undone.
 */
export function createCancelableInserts<Change>(
  latestChange: () => Change,
  isSame: (one: Change, other: Change) => boolean = Object.is,
) {
  const pending = new Set<Entry<Change>>();

  function apply(entry: Entry<Change>, change: (hasEdited: boolean) => void): void {
    if (entry.canceling.signal.aborted) return;
    const before = latestChange();
    change(!isSame(entry.before, before));
    entry.isPartlyApplied = true;
    // This was no edit by the user, so undo can still cancel the inserts that are pending.
    for (const other of pending) if (isSame(other.before, before)) other.before = latestChange();
  }

  return {
    async run<Result>(insert: (pending: PendingInsert) => Promise<Result>): Promise<Result> {
      const entry: Entry<Change> = { before: latestChange(), canceling: new AbortController(), isPartlyApplied: false };
      pending.add(entry);
      try {
        const { signal } = entry.canceling;
        return await insert({ signal, startedAt: Date.now(), apply: (change) => apply(entry, change) });
      } finally {
        pending.delete(entry);
      }
    },
    hasPending: () => pending.size > 0,
    /**
     * Cancels the latest insert, unless the user has made another edit since. Returns false if undo still has to revert a
     * change: there was nothing to cancel, or a part of the insert is already in the document.
     */
    cancelLatest(): boolean {
      const now = latestChange();
      const latest = [...pending].findLast(({ before, canceling }) => isSame(before, now) && !canceling.signal.aborted);
      latest?.canceling.abort();
      return latest?.isPartlyApplied === false;
    },
  };
}

export type CancelableInserts = ReturnType<typeof createCancelableInserts>;
