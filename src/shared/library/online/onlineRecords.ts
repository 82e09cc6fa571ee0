/** The records of the online material library as the windows receive them. */
import type { MaterialFacetSummary, MaterialFilters } from './materialAttributes.ts';

export interface OnlineLibraryFolder {
  id: string;
  parentId: string | null;
  name: string;
  sortOrder: number;
  createdAt: string;
  createdBy?: string;
  updatedAt: string;
}

/** The data that a card shows. */
export interface OnlineLibraryListItem {
  sourceTags?: string[];
  tags: string[];
  folderName?: string | null;
  id: string;
  folderId: string | null;
  name: string;
  /** The key of an object below the public media origin, or a complete URL. */
  thumbnailUrl: string;
  fileType: string | null;
  fileSizeBytes: number | null;
  brandName: string | null;
  productName: string | null;
  unit: string | null;
  priceKrw: number | null;
  sizeWidthMm?: number | null;
  sizeHeightMm?: number | null;
  sizeBasis?: string | null;
  finish?: string | null;
  sortOrder: number;
  status: string;
  copyCount: number;
  downloadCount: number;
  createdAt: string;
  updatedAt: string;
}

export interface OnlineLibraryItem extends Omit<OnlineLibraryListItem, 'folderName'> {
  /** Only set for interior photos that have a description of the room. */
  sourceMetadata?: DesignReference | null;
  description: string | null;
  sourceProvider: string | null;
  sourceLicense: string | null;
  fileUrl: string | null;
  contactName: string | null;
  contactInfo: string | null;
  createdBy?: string;
}

export const RECIPE_FACES = ['front', 'left', 'right', 'ceiling', 'floor'] as const;
export const CROP_FACES = ['frontWall', 'leftWall', 'rightWall', 'ceiling', 'floor'] as const;
type RecipeTexts = Partial<Record<(typeof RECIPE_FACES)[number], string>>;
type CropTexts = Partial<Record<(typeof CROP_FACES)[number], string>>;

export interface DesignReference {
  recipe?: { faces: RecipeTexts; faces_en?: RecipeTexts };
  surface_crops?: {
    version: 1;
    coord: 'normalized';
    faces: Partial<Record<(typeof CROP_FACES)[number], [number, number][]>>;
    text: CropTexts;
    text_en?: CropTexts;
  };
}

export const ONLINE_SORTS = ['popular', 'newest', 'oldest', 'name'] as const;
export type OnlineSort = (typeof ONLINE_SORTS)[number];
/** The maximum number of items in one response of the server. */
export const MAX_LIBRARY_PAGE_SIZE = 80;
export const MAX_FILTER_IDS = 200;
/** The server refuses longer searches. */
export const MAX_SEARCH_LENGTH = 160;
export const MAX_IMPORTED_FAVORITES = 500;

export interface ListOnlineItems {
  /** Null and "unassigned" return items without a folder. */
  folderId?: string | null;
  folderIds?: readonly string[] | null;
  search?: string | null;
  brandName?: string | null;
  fileType?: string | null;
  favoriteIds?: readonly string[] | null;
  /** Returns only items in `favoriteIds`. */
  favoritesOnly?: boolean;
  materialFilters?: MaterialFilters;
  sortBy?: OnlineSort;
  limit?: number;
  offset?: number;
}

export interface OnlineItemPage {
  items: OnlineLibraryListItem[];
  total: number;
  limit: number;
  offset: number;
  hasMore: boolean;
  /** Only set if the request contains `materialFilters`. */
  materialFacets?: MaterialFacetSummary[];
}

export interface OnlineItemCounts {
  totalCount: number;
  unassignedCount: number;
  directCountsByFolderId: Record<string, number>;
}

/** The version of the catalog. */
export interface OnlineLibraryManifest {
  checkedAt: string;
  folders: { count: number; latestUpdatedAt: string | null };
  items: { count: number; latestUpdatedAt: string | null };
}
