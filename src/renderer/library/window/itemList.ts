/** The items of one place in a library. Long lists are loaded in pieces while the user scrolls. */
import { createStore } from 'zustand/vanilla';
import type { ListLibraryItems } from '../../../shared/channels/library.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

export type ItemQuery = Omit<ListLibraryItems, 'limit' | 'offset'>;

export interface ItemPage<Item> {
  items: readonly Item[];
  total: number;
  offset: number;
}

export interface ShownItems<Item = LibraryItem, Page = ItemPage<Item>> {
  status: 'loading' | 'failed' | 'ready';
  total: number;
  /** Keyed by the position in the whole list. Items that are not loaded yet are missing. */
  items: ReadonlyMap<number, Item>;
  /** The newest answer, for the data that it contains beside the items. */
  page: Page | null;
}

const PIECE = 120;

export function createItemList({ invoke = invokeMain }: { invoke?: InvokeMain } = {}) {
  return createPagedList({
    piece: PIECE,
    query: {} as ItemQuery,
    readPage: (query, range) => invoke('library:list-items', { ...query, ...range }),
  });
}

export function createPagedList<Query, Page extends ItemPage<unknown>>({
  piece: size,
  query: firstQuery,
  readPage,
}: {
  /** The number of items in one request. */
  piece: number;
  query: Query;
  readPage: (query: Query, range: { limit: number; offset: number }) => Promise<Page>;
}) {
  type Item = Page['items'][number];
  const store = createStore<ShownItems<Item, Page>>(() => ({
    status: 'loading',
    total: 0,
    items: new Map(),
    page: null,
  }));
  const asked = new Set<number>();
  let query = firstQuery;
  let seen = { from: 0, to: 1 };
  /** Increases with every reload, so that answers to older requests can be ignored. */
  let edition = 0;

  const piecesInView = () => {
    const first = Math.floor(seen.from / size);
    const last = Math.floor(Math.max(seen.from, seen.to - 1) / size);
    return Array.from({ length: last - first + 1 }, (_, index) => first + index);
  };

  async function read(pieces: readonly number[], { isFresh }: { isFresh: boolean }): Promise<void> {
    const question = edition;
    for (const piece of pieces) asked.add(piece);
    try {
      const pages = await Promise.all(pieces.map((piece) => readPage(query, { limit: size, offset: piece * size })));
      if (question !== edition) return;
      const arrived = pages.flatMap(({ items, offset }) =>
        items.map((item, index): [number, Item] => [offset + index, item]),
      );
      store.setState(({ total, items }) => ({
        status: 'ready',
        page: pages[0] ?? null,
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

  function readMissing(): void {
    const missing = piecesInView().filter((piece) => !asked.has(piece));
    if (missing.length && store.getState().status === 'ready') void read(missing, { isFresh: false });
  }

  /** Keeps the current items visible until the new ones have arrived. */
  async function reload(): Promise<void> {
    edition += 1;
    asked.clear();
    await read(piecesInView(), { isFresh: true });
    readMissing(); // The user may have scrolled meanwhile.
  }

  return {
    store,
    reload,
    show(next: Query): Promise<void> {
      query = next;
      store.setState({ status: 'loading' });
      return reload();
    },
    /** Returns all items between two positions, also those that were never rendered, or none if they can't be read. */
    async loadRange(from: number, to: number): Promise<readonly Item[]> {
      const question = edition;
      const positions = Array.from({ length: to - from + 1 }, (_, index) => from + index);
      const missing = positions.filter((position) => !store.getState().items.has(position));
      await read([...new Set(missing.map((position) => Math.floor(position / size)))], { isFresh: false });
      const { items } = store.getState();
      return question === edition && positions.every((position) => items.has(position))
        ? positions.map((position) => items.get(position) as Item)
        : [];
    },
    /** Called with the range of items that are about to be rendered. */
    see(from: number, to: number): void {
      seen = { from, to };
      readMissing();
    },
  };
}
