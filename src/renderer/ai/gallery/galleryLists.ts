/** The lists of the gallery: all published results, and the account's own submissions. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { GalleryAnswer } from '../../../shared/channels/gallery.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type {
  GalleryCategory,
  GalleryOwnerSubmission,
  GalleryPage,
  GalleryPublicItem,
} from '../../../shared/gallery/gallery.ts';
import { invokeMain } from '../../bridge/index.ts';

type ReadPage<Item> = (cursor: string | null) => Promise<GalleryAnswer<GalleryPage<Item>>>;

export interface GalleryList<Item> {
  status: 'loading' | 'failed' | 'ready';
  items: readonly Item[];
  cursor: string | null;
}

const NOTHING = { status: 'loading', items: [], cursor: null } as const;

export function usePublicItems(category: GalleryCategory | null) {
  const read = useCallback<ReadPage<GalleryPublicItem>>(
    (cursor) => invokeMain('gallery:public-list', { limit: null, cursor, category }),
    [category],
  );
  return useGalleryList(read);
}

const readOwn: ReadPage<GalleryOwnerSubmission> = (cursor) => invokeMain('gallery:list-own', { limit: null, cursor });

export function useOwnSubmissions() {
  return useGalleryList(readOwn);
}

function useGalleryList<Item extends { id: string }>(readPage: ReadPage<Item>) {
  const [list, setList] = useState<GalleryList<Item>>(NOTHING);
  const newest = useRef(0);

  const read = useCallback(
    async (cursor: string | null): Promise<boolean> => {
      newest.current += 1;
      const asked = newest.current;
      try {
        const page = await readPage(cursor);
        if (asked !== newest.current) return true;
        if (!page.ok) throw codedError(page.code);
        setList((before) => ({
          status: 'ready',
          items: cursor ? [...before.items, ...page.items] : page.items,
          cursor: page.nextCursor,
        }));
        return true;
      } catch (error) {
        console.warn('[gallery] a page could not be read:', codeOf(error));
        if (asked === newest.current) setList((before) => (cursor ? before : { ...NOTHING, status: 'failed' }));
        return false;
      }
    },
    [readPage],
  );
  const reload = useCallback(() => {
    setList(NOTHING);
    void read(null);
  }, [read]);
  useEffect(reload, [reload]);

  return {
    ...list,
    reload,
    /** Returns false if the next page could not be loaded. */
    more: async () => list.cursor === null || read(list.cursor),
    change: (id: string, changes: Partial<Item>) =>
      setList((before) => ({
        ...before,
        items: before.items.map((item) => (item.id === id ? { ...item, ...changes } : item)),
      })),
  };
}
