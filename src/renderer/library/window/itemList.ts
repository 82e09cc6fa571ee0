/** The items of one place of the library. A list of thousands is read piece by piece, as it scrolls into view. */
import { createStore } from 'zustand/vanilla';
import type { ListLibraryItems } from '../../../shared/channels/library.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

export type ItemQuery = Omit<ListLibraryItems, 'limit' | 'offset'>;

export interface ShownItems {
  status: 'loading' | 'failed' | 'ready';
  total: number;
  /** By their place in the whole list; what was not read yet is missing. */
  items: ReadonlyMap<number, LibraryItem>;
}

const PIECE = 120;

export function createItemList({ invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  const store = createStore<ShownItems>(() => ({ status: 'loading', total: 0, items: new Map() }));
  const asked = new Set<number>();
  let query: ItemQuery = {};
  let seen = { from: 0, to: 1 };
  /** Rises with every reason to read anew; answers to older questions are dropped. */
  let edition = 0;

  const piecesInView = () => {
    const first = Math.floor(seen.from / PIECE);
    const last = Math.floor(Math.max(seen.from, seen.to - 1) / PIECE);
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  };

  async function read(pieces: readonly number[], { isFresh }: { isFresh: boolean }): Promise<void> {
    const question = edition;
    for (const piece of pieces) asked.add(piece);
    try {
      const pages = await Promise.all(
        pieces.map((piece) => invoke('library:list-items', { ...query, limit: PIECE, offset: piece * PIECE })),
      );
      if (question !== edition) return;
      const arrived = pages.flatMap(({ items, offset }) =>
        items.map((item, index): [number, LibraryItem] => [offset + index, item]),
      );
      store.setState(({ total, items }) => ({
        status: 'ready',
        total: pages[0]?.total ?? total,
        items: new Map([...(isFresh ? [] : items), ...arrived]),
      }));
    } catch (error) {
      if (question !== edition) return;
      console.warn('[library] the list could not be read:', messageOf(error));
      for (const piece of pieces) asked.delete(piece);
      store.setState({ status: 'failed' });
    }
  }

  /** What is shown stays until its successor is there. */
  async function reload(): Promise<void> {
    edition += 1;
    asked.clear();
    await read(piecesInView(), { isFresh: true });
  }

  return {
    store,
    reload,
    show(next: ItemQuery): Promise<void> {
      query = next;
      store.setState({ status: 'loading' });
      return reload();
    },
    /** These will be drawn. */
    see(from: number, to: number): void {
      seen = { from, to };
      const missing = piecesInView().filter((piece) => !asked.has(piece));
      if (missing.length && store.getState().status === 'ready') void read(missing, { isFresh: false });
    },
  };
}
