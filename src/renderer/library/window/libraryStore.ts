/** The state of the library window apart from the items: folders, item counts, and pending deletions. */
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryFolder, LibraryItemCounts } from '../../../shared/library/libraryRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { createItemList } from './itemList.ts';

export interface LibraryPlaces {
  folders: readonly LibraryFolder[];
  counts: LibraryItemCounts;
}

export const itemList = createItemList();

export const places = createStore<LibraryPlaces>(() => ({
  folders: [],
  counts: { folderCounts: {}, favoriteCount: 0, itemCount: 0 },
}));

/** Items and folders that will be deleted in a few seconds, unless the user undoes it. */
export const removals = createStore<{ ids: ReadonlySet<string> }>(() => ({ ids: new Set() }));

/** Returns the folders without those that are being deleted. */
export function useFolders(): readonly LibraryFolder[] {
  const folders = useStore(places, (state) => state.folders);
  const removed = useStore(removals, ({ ids }) => ids);
  return useMemo(() => folders.filter(({ id }) => !removed.has(id)), [folders, removed]);
}

export async function readPlaces(): Promise<void> {
  try {
    const [{ folders }, counts] = await Promise.all([
      invokeMain('library:list-folders'),
      invokeMain('library:item-counts'),
    ]);
    places.setState({ folders, counts });
  } catch (error) {
    // No notification, because the list beside it already shows that the library is not available.
    console.warn('[library] the folders could not be read:', messageOf(error));
  }
}

/** A folder whose parent was deleted is shown at the top level. */
export function folderTree(folders: readonly LibraryFolder[]): { folder: LibraryFolder; depth: number }[] {
  const known = new Set(folders.map(({ id }) => id));
  const below = Map.groupBy(folders, ({ parentId }) => (parentId && known.has(parentId) ? parentId : null));
  const placed = new Set<string>();
  const branch = (parentId: string | null, depth: number): { folder: LibraryFolder; depth: number }[] =>
    (below.get(parentId) ?? []).flatMap((folder) => {
      if (placed.has(folder.id)) return [];
      placed.add(folder.id);
      return [{ folder, depth }, ...branch(folder.id, depth + 1)];
    });
  return branch(null, 0);
}
