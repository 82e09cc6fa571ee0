/** Items that the user has saved in the library on this computer, to use them on any board. */

export type LibraryAssetType = 'image' | 'video' | 'model_3d' | 'document';

export interface LibraryItem {
  id: string;
  name: string;
  /** A `LibraryAssetType`. Older rows can contain other values. */
  assetType: string;
  /** The kind of board node from which the item was saved. */
  nodeType: string | null;
  folderId: string | null;
  assetId: string | null;
  fileName: string | null;
  /** The extension with its dot. */
  fileExt: string | null;
  mimeType: string | null;
  fileSize: number | null;
  width: number | null;
  height: number | null;
  nodeData: Record<string, unknown> | null;
  source: string | null;
  onlineId: string | null;
  downloadUrl: string | null;
  cdnThumbUrl: string | null;
  tags: string[];
  category: string | null;
  brand: string | null;
  isDownloaded: number;
  createdAt: string;
  isFavorite: boolean;
}

export interface LibraryFolder {
  id: string;
  name: string;
  parentId: string | null;
  createdAt: string;
}

export interface LibraryItemPage {
  items: LibraryItem[];
  /** The number of all matching items, not only those on this page. */
  total: number;
  limit: number;
  offset: number;
  hasMore: boolean;
}

export interface LibraryItemCounts {
  /** The number of items in each folder. `NO_FOLDER` contains those without one. */
  folderCounts: Record<string, number>;
  favoriteCount: number;
  itemCount: number;
}

export const NO_FOLDER = '__root__';
/** Used instead of a folder id for the favorites of all folders. */
export const FAVORITES = '__favorites__';
