/** The online material library: a catalog on the server, and its items that are cached on this computer. */
import type { MaterialSize } from '../library/materialSize.ts';
import type {
  ListOnlineItems,
  OnlineItemCounts,
  OnlineItemPage,
  OnlineLibraryFolder,
  OnlineLibraryItem,
  OnlineLibraryListItem,
  OnlineLibraryManifest,
} from '../library/online/onlineRecords.ts';
import type { Call } from './form.ts';

/** The scope of the main process, which has its own generation numbers. */
interface MainAccountScope {
  userId: string | null;
  generation: number;
}

export interface OnlineCacheOptions {
  cacheMode?: 'cache-only' | 'stale-while-revalidate' | 'cache-first';
  staleWhileRevalidate?: boolean;
}

/** The source of the data. "cache" with `stale` means that the server wasn't asked or didn't respond. */
export interface OnlineReadSource {
  source: 'remote' | 'cache';
  stale: boolean;
  cache: {
    source: string;
    stale: boolean;
    cachedAt?: string | null;
    reason?: string;
    revalidating?: boolean;
    error?: string | null;
    writeOk?: boolean;
    /** True if the server has more items than the cache. */
    incomplete?: boolean;
    [detail: string]: unknown;
  };
}

type Read<Argument, Answer> = Call<(Argument & OnlineCacheOptions) | undefined, Answer & OnlineReadSource>;

type FavoritesCall<Argument, Answer> = Call<
  Argument & { accountScope?: MainAccountScope },
  | ({ success: true; accountScope: MainAccountScope } & Answer)
  | { success: false; error: string; accountScope: MainAccountScope }
>;

export interface OnlineFavorite {
  itemId: string;
  createdAt: string;
  /** False if the item is no longer in the catalog. */
  available: boolean;
}

export interface FavoritesImport {
  imported: number;
  alreadyPresent: number;
  unavailable: number;
  overLimit: number;
  count: number;
}

export interface CachedOnlineMedia {
  success: true;
  source: 'cache' | 'remote';
  url: string;
  filePath: string;
  contentType: string | null;
  size: number;
  buffer?: Uint8Array;
}

export interface CacheOnlineMedia {
  /** The address in the item's record. */
  url: string;
  updatedAt?: string | null;
  kind?: string;
  returnBuffer?: boolean;
}

export interface CopyOnlineItem {
  itemId: string;
  expectedBoardId: string;
  expectedUserId: string | null;
  boardTransferRequestId?: string;
  dropPos?: { x: number; y: number };
  suppressSystemToast?: boolean;
}

export interface MaterializedReference {
  success: true;
  assetId: string;
  mimeType: string;
  fileExt: string;
  itemId: string;
  sourceUrlKind: 'file' | 'thumbnail';
  updatedAt?: string;
  reused: boolean;
}

/** An item whose image has been saved in the asset folder for the requested board. */
export interface OnlineItemForBoard {
  itemId: string;
  assetId: string;
  mimeType: string;
  fileExt: string;
  name: string;
  assetType: 'image' | 'model_3d';
  materialSize: MaterialSize;
  dropPos?: { x: number; y: number };
  expectedBoardId: string;
  expectedUserId: string;
  _suppressSystemToast?: true;
  boardTransferRequestId?: string;
}

/** Another window requests that the main window adds this item to its board. */
export interface OnlineCopyIntent {
  itemId: string;
  boardTransferRequestId: string;
  _onlineLibraryCopyIntent: true;
  _openMaterialTool?: true;
  _suppressSystemToast?: true;
}

export interface OnlineLibraryCalls {
  'online-library:favorites-list': FavoritesCall<object, { favorites: OnlineFavorite[]; limit: number }>;
  'online-library:favorites-set': FavoritesCall<
    { itemId: string; value: boolean },
    { itemId: string; value: boolean; count: number }
  >;
  'online-library:favorites-import': FavoritesCall<{ itemIds: string[] }, FavoritesImport>;
  'online-library:browse': Read<
    Pick<ListOnlineItems, 'folderId' | 'search' | 'brandName' | 'fileType' | 'limit' | 'offset'>,
    { folders: OnlineLibraryFolder[]; items: OnlineLibraryListItem[]; total: number }
  >;
  'online-library:list-folders': Read<object, { folders: OnlineLibraryFolder[]; total: number }>;
  'online-library:list-items': Read<ListOnlineItems, OnlineItemPage>;
  'online-library:item-counts': Read<object, OnlineItemCounts>;
  'online-library:detail': Read<{ id: string }, { item: OnlineLibraryItem }>;
  'online-library:manifest': Call<
    { checkRemote?: boolean } | undefined,
    { source: 'remote' | 'cache'; local: object; remote: OnlineLibraryManifest | null; changed: boolean | null }
  >;
  'online-library:cache-media': Call<CacheOnlineMedia, CachedOnlineMedia>;
  /** Returns after the main window has added the item to its board or rejected it. */
  'online-library:request-copy-to-board': Call<
    { itemId: string; boardTransferRequestId: string; openMaterialTool?: boolean; suppressSystemToast?: boolean },
    { success: boolean; requestId?: string; assetId?: string; error?: string }
  >;
  'online-library:copy-to-board': Call<
    CopyOnlineItem,
    | { success: true; assetId: string; mimeType: string; fileExt: string; requestId?: string }
    | { success: false; error: string }
  >;
  'online-library:materialize-reference': Call<
    { itemId: string; updatedAt?: string | null; incrementCopyCount?: boolean },
    MaterializedReference
  >;
  'online-library:download-file': Call<
    { itemId: string },
    { saved: true; filePath: string } | { saved: false; reason?: 'no_file' | 'invalid_key' }
  >;
}

export interface OnlineLibraryEvents {
  'online-library:favorites-changed': { accountScope: MainAccountScope; reason: 'changed' | 'recheck' | 'account' };
  'online-library:add-to-canvas': OnlineItemForBoard | OnlineCopyIntent;
  'online-library:cache-refreshed': { scope: OnlineReadScope; reason: string; [detail: string]: unknown };
  'online-library:cache-refresh-failed': { scope: OnlineReadScope; reason: string; error: string; itemId?: string };
}

export type OnlineReadScope = 'browse' | 'list-folders' | 'list-items' | 'item-counts' | 'detail';
