/** Normalizes the catalog requests of windows to one form, which is sent to the server and used for cache keys. */
import type { OnlineCacheOptions } from '../../../../shared/channels/onlineLibrary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  isFacetValue,
  type MaterialFilters,
  onlineLibraryAttributes,
} from '../../../../shared/library/online/materialAttributes.ts';
import {
  type ListOnlineItems,
  MAX_FILTER_IDS,
  MAX_LIBRARY_PAGE_SIZE,
  MAX_SEARCH_LENGTH,
  ONLINE_SORTS,
  type OnlineSort,
} from '../../../../shared/library/online/onlineRecords.ts';
import { finiteNumberOf, isRecord, type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import { isUuid } from '../../../../shared/records/shapes.ts';

export interface ItemsFilter {
  brandName: string | null;
  favoriteIds: readonly string[] | null;
  favoritesOnly: boolean;
  fileType: string | null;
  folderIds: readonly string[] | null;
  limit: number;
  offset: number;
  search: string | null;
  sortBy: OnlineSort;
  /** Undefined selects all folders. */
  folderId?: string | null;
  materialFilters?: MaterialFilters;
}

const LARGEST_OFFSET = 1_000_000;
const INVALID = 'online_library_list_input_invalid';

/** Returns the filter for a request to the server, and throws if the server would refuse it. */
export function normalizeItemsInput(given: LooseRecord): Readonly<ItemsFilter> {
  // These two fields are left out of the result when the request doesn't have them, because a
  // missing `folderId` means something else than null. Ids, texts and facets that don't fit throw,
  // while an unknown sort or a number out of range is replaced.
  const { folderId, materialFilters } = given;
  return Object.freeze({
    brandName: filterText(given.brandName, 160),
    favoriteIds: filterIds(given.favoriteIds),
    favoritesOnly: given.favoritesOnly === true,
    fileType: filterText(given.fileType, 64)?.toLowerCase() ?? null,
    folderIds: filterIds(given.folderIds),
    limit: bounded(given.limit, { least: 1, most: MAX_LIBRARY_PAGE_SIZE, usual: MAX_LIBRARY_PAGE_SIZE }),
    offset: bounded(given.offset, { least: 0, most: LARGEST_OFFSET, usual: 0 }),
    search: filterText(given.search, MAX_SEARCH_LENGTH),
    sortBy: ONLINE_SORTS.find((sort) => sort === given.sortBy) ?? 'popular',
    ...(folderId !== undefined && { folderId: folderIdOf(folderId) }),
    ...(Object.hasOwn(given, 'materialFilters') && { materialFilters: facetsOf(materialFilters) }),
  });
}

function folderIdOf(value: unknown): string | null {
  // Empty input becomes null. Apart from that, only `unassigned` and UUIDs pass.
  const id = textOf(value);
  if (!id) return null;
  if (id !== 'unassigned' && !isUuid(id)) throw codedError(INVALID);
  return id;
}

function filterText(value: unknown, longest: number): string | null {
  if (value === undefined || value === null) return null;
  // The length is checked before trimming, so surrounding spaces count: a brand of 159 letters
  // with two spaces is refused at a limit of 160. Text that consists only of spaces becomes null.
  if (typeof value !== 'string' || value.length > longest) throw codedError(INVALID);
  return value.trim() || null;
}

function filterIds(value: unknown): readonly string[] | null {
  if (value === undefined || value === null) return null;
  const ids = Array.isArray(value) ? value.map(textOf) : [];
  // Duplicates are refused, not removed: two equal ids give a set of size 1 for a length of 2. An
  // empty list passes and stays a list, which is different from null.
  const isSound = Array.isArray(value) && ids.length <= MAX_FILTER_IDS && new Set(ids).size === ids.length;
  if (!isSound || !ids.every(isUuid)) throw codedError(INVALID);
  return Object.freeze(ids);
}

function facetsOf(value: unknown): MaterialFilters {
  const filters = isRecord(value) ? value : null;
  const known = onlineLibraryAttributes.filters.filter((facet) => filters && Object.hasOwn(filters, facet));
  // Finds unknown facets by counting: one known and one unknown key give 1 against 2, and the
  // input is refused. An empty record passes.
  const isSound = filters && known.length === Object.keys(filters).length;
  if (!isSound || !known.every((facet) => isFacetValue(facet, filters[facet]))) throw codedError(INVALID);
  // The keys follow the order of the attribute list, not that of the request, so equal filters
  // lead to the same cache key.
  return Object.freeze(Object.fromEntries(known.map((facet) => [facet, filters[facet]])));
}

/** Converts the value like the server: null counts as 0. */
function bounded(value: unknown, { least, most, usual }: { least: number; most: number; usual: number }): number {
  // `Number(null)` is 0, so a limit of null ends up as the least value, 1. Only undefined and
  // values that are not finite numbers give the usual value. An offset of `"20.7"` becomes 20.
  const number = value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? clampNumber(Math.floor(number), least, most) : usual;
}

/** A partly validated request. The server client checks the remaining fields. */
export type ListRequest = Omit<ListOnlineItems, 'folderIds' | 'favoriteIds'> & {
  folderIds: string[] | null;
  favoriteIds: string[] | null;
  limit: number;
  offset: number;
  sortBy: OnlineSort;
};

/**
 * More lenient than `normalizeItemsInput`: ids, sort and page values that don't fit are repaired
 * or dropped here instead of refused. Other fields, such as the search, are passed on unchanged.
 */
export function normalizeListItemsPayload(payload: object): ListRequest {
  const given: LooseRecord = stripCacheOptions(payload);
  // A limit of 0 or less, or one that can't be read, selects the largest page, while 0.5 is
  // rounded down to 0 and then raised to 1. A negative offset becomes 0.
  const limit = finiteNumberOf(given.limit) ?? 0;
  const offset = finiteNumberOf(given.offset) ?? 0;
  const sortBy = String(given.sortBy ?? '').toLowerCase();
  return {
    ...given,
    folderIds: stringList(given.folderIds),
    favoriteIds: stringList(given.favoriteIds),
    fileType: fileTypeFilter(given.fileType),
    sortBy: ONLINE_SORTS.find((sort) => sort === sortBy) ?? 'popular',
    limit: limit > 0 ? Math.min(Math.max(1, Math.floor(limit)), MAX_LIBRARY_PAGE_SIZE) : MAX_LIBRARY_PAGE_SIZE,
    offset: offset >= 0 ? Math.floor(offset) : 0,
  };
}

function stringList(value: unknown): string[] | null {
  // Removes empty entries and duplicates. A list that ends up empty stays a list, so it still
  // differs from null, which stands for no list at all.
  return Array.isArray(value) ? [...new Set(value.map(textOf).filter(Boolean))] : null;
}

function fileTypeFilter(value: unknown): string | null {
  const type = textOf(value).toLowerCase();
  // Both spellings become `3d`, the value that the filter for cached items understands.
  return ['model_3d', 'model3d'].includes(type) ? '3d' : type || null;
}

export function stripCacheOptions<Payload extends object>(payload: Payload): Omit<Payload, keyof OnlineCacheOptions> {
  // These options say how to read, not what to read. Without them, requests for the same items
  // look the same whatever cache mode they ask for.
  const { cacheMode: _mode, staleWhileRevalidate: _stale, checkRemote: _check, ...rest } = payload as LooseRecord;
  return rest as Omit<Payload, keyof OnlineCacheOptions>;
}

export function wantedCacheMode(payload: object): 'cache-only' | 'stale-while-revalidate' | null {
  const { cacheMode, staleWhileRevalidate } = payload as LooseRecord;
  const mode = String(cacheMode ?? '').toLowerCase();
  // Checked first, so `cache-only` wins even if `staleWhileRevalidate` is also set. `cache-first`
  // is treated as another name for `stale-while-revalidate`, and any other mode gives null unless
  // that flag is true.
  if (mode === 'cache-only') return mode;
  const isStaleWanted = staleWhileRevalidate === true || mode === 'stale-while-revalidate' || mode === 'cache-first';
  return isStaleWanted ? 'stale-while-revalidate' : null;
}
