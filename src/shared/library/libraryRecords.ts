/** What a user keeps on this computer for any board. */

export type LibraryAssetType = 'image' | 'video' | 'model_3d' | 'document';

export interface LibraryItem {
  id: string;
  name: string;
  /** A `LibraryAssetType`; old rows may hold other words. */
  assetType: string;
  /** The kind of node that the item was on a board. */
  nodeType: string | null;
  folderId: string | null;
  assetId: string | null;
  fileName: string | null;
  /** With its dot. */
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
  /** Of all that match, not of this page. */
  total: number;
  limit: number;
  offset: number;
  hasMore: boolean;
}

export interface LibraryItemCounts {
  /** By folder; what lies in none is under `NO_FOLDER`. */
  folderCounts: Record<string, number>;
  favoriteCount: number;
  itemCount: number;
}

export const NO_FOLDER = '__root__';
/** In place of a folder's id: the favorites of all folders. */
export const FAVORITES = '__favorites__';
