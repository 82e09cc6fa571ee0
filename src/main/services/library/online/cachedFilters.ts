/**
 * Filters and sorts cached items. The results match the server's as far as possible with only a part of the catalog.
 */
import type {
  OnlineLibraryFolder,
  OnlineLibraryItem,
  OnlineLibraryListItem,
  OnlineSort,
} from '../../../../shared/library/online/onlineRecords.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import type { ListRequest } from './listInput.ts';

/**
 * The description is optional, so the search has to cope with items that lack it.
 */
type Item = OnlineLibraryListItem & Partial<Pick<OnlineLibraryItem, 'description'>>;

export interface BrowseFilter {
  folderId?: string | null;
  brandName?: string | null;
  fileType?: string | null;
  search?: string | null;
}

/** `localeCompare` would take ten times as long for thousands of names. */
const names = new Intl.Collator(undefined, { sensitivity: 'base' });
/**
 * Compares by character code, without language rules. This suits ids and timestamps, as long as
 * the timestamps share one format. A missing text counts as empty and comes first.
 */
const compareTexts = (one: string | null, other: string | null) => {
  const [first, second] = [one ?? '', other ?? ''];
  return first < second ? -1 : first > second ? 1 : 0;
};

/**
 * Folders without a parent come first, and those with the same parent stay together. Among these,
 * the lower `sortOrder` wins, then the earlier creation. The `||` moves on only when a comparison
 * gives 0.
 */
export function compareFolders(one: OnlineLibraryFolder, other: OnlineLibraryFolder): number {
  return (
    compareTexts(one.parentId, other.parentId) ||
    (one.sortOrder ?? 0) - (other.sortOrder ?? 0) ||
    compareTexts(one.createdAt, other.createdAt)
  );
}

/**
 * Swapped arguments reverse the direction, so `popular` and `newest` put later dates first. With
 * `popular`, a missing `sortOrder` counts as 0 and thus comes before 1.
 */
const ORDERS: Record<OnlineSort, (one: Item, other: Item) => number> = {
  popular: (one, other) =>
    (one.sortOrder ?? 0) - (other.sortOrder ?? 0) || compareTexts(other.createdAt, one.createdAt),
  newest: (one, other) => compareTexts(other.createdAt, one.createdAt),
  oldest: (one, other) => compareTexts(one.createdAt, other.createdAt),
  name: (one, other) => names.compare(one.name ?? '', other.name ?? ''),
};

/** Items that compare as equal keep the server's order. */
export function itemOrder(sortBy: OnlineSort): (one: Item, other: Item) => number {
  // The fallback covers a sort value that is not in the table at run time. The id then settles
  // ties, such as two names that differ only in case, so the result does not depend on the order
  // of the input.
  const compare = ORDERS[sortBy] ?? ORDERS.popular;
  return (one, other) => compare(one, other) || compareTexts(one.id, other.id);
}

/**
 * An empty wish accepts every type. Otherwise `image` accepts `image` itself and `image/png`, and
 * `3d` also accepts any type that contains `model`, such as `model/gltf-binary`. An item without a
 * type matches only the empty wish.
 */
export function matchesFileType(type: string | null, wanted: string | null | undefined): boolean {
  const [given, asked] = [(type ?? '').toLowerCase(), (wanted ?? '').toLowerCase()];
  if (!asked || given === asked) return true;
  if (asked === 'video' || asked === 'image') return given.startsWith(`${asked}/`);
  return asked === '3d' && given.includes('model');
}

export function matchesBrowseFilter(item: Item, { folderId, brandName, fileType, search }: BrowseFilter): boolean {
  return (
    isInFolder(item, folderId) &&
    (!brandName || item.brandName === brandName) &&
    matchesFileType(item.fileType, fileType) &&
    matchesSearch(search, [item.name, item.description, item.brandName, item.productName, ...(item.tags ?? [])])
  );
}

/**
 * A list in `folderIds` takes precedence over `folderId`, and an empty list matches no item that
 * has a folder. With `favoritesOnly`, missing favorite ids mean that nothing matches. Unlike the
 * browse filter, the search also covers the folder name.
 */
export function matchesListItemsFilter(item: Item, request: ListRequest): boolean {
  const { folderId, folderIds, favoriteIds, favoritesOnly, fileType, search } = request;
  const { name, description, brandName, productName, folderName, tags } = item;
  return (
    (folderIds ? folderIds.includes(item.folderId ?? '') : isInFolder(item, folderId)) &&
    matchesFileType(item.fileType, fileType) &&
    (favoritesOnly !== true || (favoriteIds ?? []).includes(item.id)) &&
    matchesSearch(search, [name, description, brandName, productName, folderName, ...(tags ?? [])])
  );
}

function isInFolder(item: Item, folderId: string | null | undefined): boolean {
  // Undefined and null differ here: undefined accepts every folder, whereas null and `unassigned`
  // accept only items without one.
  if (folderId === undefined) return true;
  return folderId === null || folderId === 'unassigned' ? !item.folderId : item.folderId === folderId;
}

function matchesSearch(search: unknown, texts: readonly (string | null | undefined)[]): boolean {
  const wanted = textOf(search).toLowerCase();
  // The whole phrase must occur in the joined text. It may span two neighboring fields: `oak
  // chair` matches a name that ends in `oak` followed by a brand that starts with `chair`.
  return !wanted || texts.join(' ').toLowerCase().includes(wanted);
}
