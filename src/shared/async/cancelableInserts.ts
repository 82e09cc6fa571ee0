/**
 * Inserts that the user has started but that are not in the document yet, such as photos that are still being read. Undo
 * cancels them. Otherwise it would revert the edit before, and the photos would still appear.
 */
export interface PendingInsert {
  /** Aborted when the user cancels the insert. */
  signal: AbortSignal;
  /** Changes the document, unless the insert was canceled. */
  apply(change: () => void): void;
}

interface Entry {
  /** The latest change of the document, apart from those of inserts. */
  before: unknown;
  canceling: AbortController;
  isPartlyApplied: boolean;
}

/** `latestChange` must return another value after each change of the document. */
export function createCancelableInserts(latestChange: () => unknown) {
  const pending = new Set<Entry>();

  function apply(entry: Entry, change: () => void): void {
    if (entry.canceling.signal.aborted) return;
    const before = latestChange();
    change();
    entry.isPartlyApplied = true;
    // This was no edit by the user, so undo can still cancel the inserts that are pending.
    for (const other of pending) if (other.before === before) other.before = latestChange();
  }

  return {
    async run<Result>(insert: (pending: PendingInsert) => Promise<Result>): Promise<Result> {
      const entry: Entry = { before: latestChange(), canceling: new AbortController(), isPartlyApplied: false };
      pending.add(entry);
      try {
        return await insert({ signal: entry.canceling.signal, apply: (change) => apply(entry, change) });
      } finally {
        pending.delete(entry);
      }
    },
    /**
     * Cancels the latest insert, unless the user has made another edit since. Returns false if undo still has to revert a
     * change: there was nothing to cancel, or a part of the insert is already in the document.
     */
    cancelLatest(): boolean {
      const now = latestChange();
      const latest = [...pending].findLast(({ before, canceling }) => before === now && !canceling.signal.aborted);
      latest?.canceling.abort();
      return latest?.isPartlyApplied === false;
    },
  };
}

export type CancelableInserts = ReturnType<typeof createCancelableInserts>;
