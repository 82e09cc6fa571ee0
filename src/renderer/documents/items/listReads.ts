import type { ProjectId } from '../../../shared/ids.ts';

/**
 * Reads the documents of a project again if this window has changed them in the meantime. Otherwise, a new document
 * would disappear from the list, and a renamed one would get its old title back.
 */
export function createListReads() {
  /** The number of changes by project. */
  const changes = new Map<string, number>();
  return {
    /** Call it when the server has confirmed a change. */
    noteChange(boardId: ProjectId): void {
      changes.set(boardId, (changes.get(boardId) ?? 0) + 1);
    },
    async read<List>(boardId: ProjectId, readList: () => Promise<List>): Promise<List> {
      for (;;) {
        const before = changes.get(boardId);
        const list = await readList();
        if (changes.get(boardId) === before) return list;
      }
    },
  };
}
