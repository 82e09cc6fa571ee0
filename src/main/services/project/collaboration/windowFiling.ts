/** One entry for each board of each window. */
export function createFiling<Entry>() {
  // The outer key is the window, the inner key the board. Lookups of an unknown window yield
  // undefined or an empty list, and lists are snapshots that later changes do not touch.
  const bySender = new Map<number, Map<string, Entry>>();
  return {
    get: (senderId: number, boardId: string) => bySender.get(senderId)?.get(boardId),
    of: (senderId: number) => [...(bySender.get(senderId)?.values() ?? [])],
    boardsOf: (senderId: number) => [...(bySender.get(senderId)?.keys() ?? [])],
    all: () => [...bySender.values()].flatMap((entries) => [...entries.values()]),
    file(senderId: number, boardId: string, entry: Entry): void {
      const entries = bySender.get(senderId) ?? new Map<string, Entry>();
      // Replaces an earlier entry of the same board without notice.
      bySender.set(senderId, entries.set(boardId, entry));
    },
    /** Unless another one has taken the place. */
    unfile(senderId: number, boardId: string, entry: Entry): void {
      const entries = bySender.get(senderId);
      // Compared by identity, so a late cleanup of a replaced entry leaves its successor in place.
      if (entries?.get(boardId) !== entry) return;
      entries.delete(boardId);
      if (!entries.size) bySender.delete(senderId);
    },
  };
}
