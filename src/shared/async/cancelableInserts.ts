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

/**
 * `latestChange` must return another value after each change of the document, and the earlier one again after the change
 * was undone.
 */
export function createCancelableInserts(latestChange: () => unknown) {
  const pending = new Set<{ before: unknown; canceling: AbortController }>();
  return {
    async run<Result>(insert: (pending: PendingInsert) => Promise<Result>): Promise<Result> {
      const entry = { before: latestChange(), canceling: new AbortController() };
      const { signal } = entry.canceling;
      const apply = (change: () => void) => {
        if (signal.aborted) return;
        const before = latestChange();
        change();
        // This was no edit by the user, so undo can still cancel the other inserts.
        for (const other of pending) if (other === entry || other.before === before) other.before = latestChange();
      };
      pending.add(entry);
      try {
        return await insert({ signal, apply });
      } finally {
        pending.delete(entry);
      }
    },
    /** Cancels the latest insert. Returns false if there is none, or if the user has made another edit since. */
    cancelLatest(): boolean {
      const latest = [...pending].findLast(({ before }) => before === latestChange());
      if (!latest) return false;
      pending.delete(latest);
      latest.canceling.abort();
      return true;
    },
  };
}

export type CancelableInserts = ReturnType<typeof createCancelableInserts>;
