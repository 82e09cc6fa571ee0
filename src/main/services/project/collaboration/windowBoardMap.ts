/** A map with one entry per window and board. */
import type { ProjectId } from '../../../../shared/ids.ts';

/**
 * Entries are kept per window id, then per board id. An unknown window gives undefined or an empty
 * list. The lists are copies, so entries can be deleted while a caller loops over them.
 */
export function createWindowBoardMap<Entry>() {
  const bySender = new Map<number, Map<string, Entry>>();
  return {
    get: (senderId: number, boardId: ProjectId) => bySender.get(senderId)?.get(boardId),
    of: (senderId: number) => [...(bySender.get(senderId)?.values() ?? [])],
    boardsOf: (senderId: number) => [...(bySender.get(senderId)?.keys() ?? [])],
    all: () => [...bySender.values()].flatMap((entries) => [...entries.values()]),
    set(senderId: number, boardId: ProjectId, entry: Entry): void {
      const entries = bySender.get(senderId) ?? new Map<string, Entry>();
      // Map.set returns the map itself, so this line stores a new inner map and keeps an existing
      // one.
      bySender.set(senderId, entries.set(boardId, entry));
    },
    /** Does nothing if a newer entry has replaced this one. */
    delete(senderId: number, boardId: ProjectId, entry: Entry): void {
      const entries = bySender.get(senderId);
      if (entries?.get(boardId) !== entry) return;
      entries.delete(boardId);
      // Otherwise an empty map would remain for each window that has no boards left.
      if (!entries.size) bySender.delete(senderId);
    },
  };
}
