/** What the library's window knows of the online catalog: its folders in groups, and the list that is shown. */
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

/** Places beside the materials, which a list of all materials leaves out. */
const OTHER_GROUPS: readonly FolderGroupId[] = ['furniture', 'references'];

export const onlineList = createPagedList({
  piece: MAX_LIBRARY_PAGE_SIZE,
  query: {} as OnlineQuery,
  readPage: (query, range): Promise<OnlineLibraryCalls['online-library:list-items']['answer']> =>
    invokeMain('online-library:list-items', { ...query, ...range }),
});

export const catalog = createStore<{
  groups: readonly FolderGroup[];
  /** Also after a failure: then the lists go without folders. */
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
    // The list beside it says that the catalog can't be reached.
    console.warn('[library] the folders of the catalog could not be read:', messageOf(error));
    catalog.setState({ isSettled: true });
  }
}

/** After a failure, and when the connection is back. */
export function reloadOnline(): void {
  if (!catalog.getState().groups.length) void readCatalog();
  void onlineList.reload();
}

/** What the server is asked for a place. */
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
