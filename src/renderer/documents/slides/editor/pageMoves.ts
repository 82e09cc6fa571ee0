/**
 * Moves pages in the list, and undoes that. The undo steps of the open page stay, so each move remembers which of them
 * was the latest.
 */
import { createStore } from 'zustand/vanilla';
import type { SlideSession } from '../session/slideSession.ts';

interface PageMove {
  pageId: string;
  from: number;
  /** The latest undo step of the open page. */
  after: object;
}

export function createPageMoves(session: Pick<SlideSession, 'store' | 'changePages'>, latestStep: () => object) {
  const moves = createStore<readonly PageMove[]>(() => []);

  /** Returns the earlier index of the page, or null if it was deleted meanwhile. */
  async function place(pageId: string, index: number): Promise<number | null> {
    const ids = session.store.getState().document?.pages.map(({ id }) => id) ?? [];
    const from = ids.indexOf(pageId);
    if (from < 0) return null;
    const pageIds = ids.toSpliced(from, 1).toSpliced(index, 0, pageId);
    await session.changePages({ operation: 'reorder-pages', pageIds });
    return from;
  }

  return {
    moves,
    async move(pageId: string, index: number): Promise<void> {
      const from = await place(pageId, index);
      if (from !== null) moves.setState((earlier) => [...earlier, { pageId, from, after: latestStep() }], true);
    },
    /** Returns null if there was no move, or if the open page was changed after it. */
    undo(): Promise<unknown> | null {
      const last = moves.getState().at(-1);
      if (last?.after !== latestStep()) return null;
      moves.setState((earlier) => earlier.slice(0, -1), true);
      return place(last.pageId, last.from);
    },
    /** Call it when the undo history of the page ends. */
    forget(): void {
      if (moves.getState().length > 0) moves.setState([], true);
    },
  };
}
