/** The state of the online catalog in the library window: its grouped folders and the current list. */
import { createStore } from 'zustand/vanilla';
import type { OnlineLibraryCalls } from '../../../shared/channels/onlineLibrary.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import {
  type FolderGroup,
  type FolderGroupId,
  type FolderKind,
  groupFolders,
} from '../../../shared/library/online/folderGroups.ts';
import {
  type ListOnlineItems,
  MAX_FILTER_IDS,
  MAX_LIBRARY_PAGE_SIZE,
  type OnlineLibraryListItem,
} from '../../../shared/library/online/onlineRecords.ts';
import { currentAccount, invokeMain } from '../../bridge/index.ts';
import { createPagedList } from '../window/itemList.ts';
import { onlineFavorites } from './onlineFavorites.ts';
import { readRecentItems } from './usedItems.ts';

export type OnlinePlace =
  { kind: 'all' | 'recent' | 'favorites' } | { kind: 'group'; id: FolderGroupId } | { kind: 'folder'; id: string };

export type OnlineQuery = Omit<ListOnlineItems, 'limit' | 'offset'>;

/** These groups are not materials, so the list of all materials leaves them out. */
const OTHER_GROUPS: readonly FolderGroupId[] = ['furniture', 'references'];

export const onlineList = createPagedList({
  piece: MAX_LIBRARY_PAGE_SIZE,
  query: {} as OnlineQuery,
  readPage: (query, range): Promise<OnlineLibraryCalls['online-library:list-items']['answer']> =>
    invokeMain('online-library:list-items', { ...query, ...range }),
});

export const catalog = createStore<{
  groups: readonly FolderGroup[];
  /** Also true after a failure. The lists then work without folders. */
  isSettled: boolean;
}>(() => ({ groups: [], isSettled: false }));

export async function readCatalog(): Promise<void> {
  try {
    const [{ folders }, { directCountsByFolderId }] = await Promise.all([
      invokeMain('online-library:list-folders'),
      invokeMain('online-library:item-counts'),
    ]);
    catalog.setState({ groups: groupFolders(folders, directCountsByFolderId), isSettled: true });
  } catch (error) {
    // No notification, because the list beside it already shows that the catalog is not available.
    console.warn('[library] the folders of the catalog could not be read:', messageOf(error));
    catalog.setState({ isSettled: true });
  }
}

/** Called after a failure, and when the connection is back. */
export function reloadOnline(): void {
  if (!catalog.getState().groups.length) void readCatalog();
  void onlineList.reload();
}

/** Returns the request for the items of a place. */
export function queryOf(place: OnlinePlace, groups: readonly FolderGroup[]): OnlineQuery {
  if (place.kind === 'folder') return { folderId: place.id };
  if (place.kind === 'favorites') return { favoritesOnly: true, favoriteIds: onlineFavorites.getState().ids };
  if (place.kind === 'recent') {
    const recent = readRecentItems(currentAccount().userId ?? '');
    return { favoritesOnly: true, favoriteIds: recent.map(({ itemId }) => itemId) };
  }
  const wanted = groups.filter(({ id }) => (place.kind === 'group' ? id === place.id : !OTHER_GROUPS.includes(id)));
  const folderIds = wanted.flatMap((group) => group.folderIds);
  return folderIds.length > 0 && folderIds.length <= MAX_FILTER_IDS ? { folderIds } : {};
}

export function kindOfItem(
  { folderId }: Pick<OnlineLibraryListItem, 'folderId'>,
  groups: readonly FolderGroup[],
): FolderKind | null {
  return groups.flatMap(({ folders }) => folders).find(({ id }) => id === folderId)?.kind ?? null;
}
