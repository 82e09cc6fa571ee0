/** Shows changes of a project or folder in the lists before the server has confirmed them. */
import type { BoardRecord } from '../../../shared/board/records.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { findBoard } from '../state/projectsState.ts';

interface Unconfirmed<Row> {
  /** The number of changes that are still being saved. */
  count: number;
  /** The changed fields with their last values that the server has. */
  confirmed: Partial<Row>;
}

interface Rows<Row> {
  find: (id: string) => Row | undefined;
  patch: (id: string, patch: Partial<Row>) => void;
}

export function createOptimisticChanges({ store, patchBoard }: Pick<ProjectStore, 'store' | 'patchBoard'>) {
  return createOptimisticRowChanges<BoardRecord>({
    find: (boardId) => findBoard(store.getState().projects, boardId)?.board,
    patch: (boardId, patch) => patchBoard({ ...patch, id: boardId }),
  });
}

export function createOptimisticRowChanges<Row extends Record<string, unknown>>({ find, patch: patchRow }: Rows<Row>) {
  const unconfirmed = new Map<string, Unconfirmed<Row>>();

  /**
   * Rejects if the change can't be saved. The row then gets its confirmed values back, but not before later changes have
   * ended: if two of them fail, the first one must not stay visible.
   */
  return async function showWhileSaving<Answer>(
    id: string,
    patch: Partial<Row>,
    save: () => Promise<Answer>,
  ): Promise<Answer> {
    const row = find(id);
    const changes = unconfirmed.get(id) ?? { count: 0, confirmed: {} as Partial<Row> };
    unconfirmed.set(id, changes);
    changes.count += 1;
    const before = Object.fromEntries(Object.keys(patch).map((field) => [field, row?.[field] ?? null]));
    changes.confirmed = { ...(before as Partial<Row>), ...changes.confirmed };
    patchRow(id, patch);
    try {
      const answer = await save();
      changes.confirmed = { ...changes.confirmed, ...patch };
      return answer;
    } finally {
      changes.count -= 1;
      if (changes.count === 0) showConfirmed(id, changes.confirmed);
    }
  };

  /** A list that was read during the change may have brought back the earlier values. */
  function showConfirmed(id: string, confirmed: Partial<Row>): void {
    unconfirmed.delete(id);
    const row = find(id);
    const isShown = Object.entries(confirmed).every(([field, value]) => (row?.[field] ?? null) === value);
    if (!isShown) patchRow(id, confirmed);
  }
}
