/** Shows changes of a project in the lists before the server has confirmed them. */
import type { BoardRecord } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { findBoard } from '../state/projectsState.ts';

interface Unconfirmed {
  /** The number of changes that are still being saved. */
  count: number;
  /** The changed fields with their last values that the server has. */
  confirmed: Partial<BoardRecord>;
}

export function createOptimisticChanges({ store, patchBoard }: Pick<ProjectStore, 'store' | 'patchBoard'>) {
  const unconfirmed = new Map<ProjectId, Unconfirmed>();
  const boardOf = (boardId: ProjectId) => findBoard(store.getState().projects, boardId)?.board;

  /**
   * Rejects if the change can't be saved. The project then gets its confirmed values back, but not before later changes have
   * ended: if two of them fail, the first one must not stay visible.
   */
  return async function showWhileSaving<Answer>(
    boardId: ProjectId,
    patch: Partial<BoardRecord>,
    save: () => Promise<Answer>,
  ): Promise<Answer> {
    const board = boardOf(boardId);
    const changes = unconfirmed.get(boardId) ?? { count: 0, confirmed: {} };
    unconfirmed.set(boardId, changes);
    changes.count += 1;
    const before = Object.fromEntries(Object.keys(patch).map((field) => [field, board?.[field] ?? null]));
    changes.confirmed = { ...(before as Partial<BoardRecord>), ...changes.confirmed };
    patchBoard({ id: boardId, ...patch });
    try {
      const answer = await save();
      changes.confirmed = { ...changes.confirmed, ...patch };
      return answer;
    } finally {
      changes.count -= 1;
      if (changes.count === 0) showConfirmed(boardId, changes.confirmed);
    }
  };

  /** A list that was read during the change may have brought back the earlier values. */
  function showConfirmed(boardId: ProjectId, confirmed: Partial<BoardRecord>): void {
    unconfirmed.delete(boardId);
    const board = boardOf(boardId);
    const isShown = Object.entries(confirmed).every(([field, value]) => (board?.[field] ?? null) === value);
    if (!isShown) patchBoard({ id: boardId, ...confirmed });
  }
}
