/** Searches the catalog and converts its rows for clients. */
import {
  isMaterialFacet,
  type MaterialFacetSummary,
  type MaterialFilters,
  onlineLibraryAttributes,
} from '../../../src/shared/library/online/materialAttributes.ts';
import type { OnlineSort } from '../../../src/shared/library/online/onlineRecords.ts';
import { searchWords } from '../../../src/shared/library/searchWords.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Database } from '../../contract.ts';

/**
 * `folderIds` takes precedence over `folderId`, and `favoriteIds` only matters if `favoritesOnly`
 * is set.
 */
export interface ItemFilter {
  folderId?: string | null | undefined;
  folderIds: readonly string[] | null;
  favoriteIds: readonly string[] | null;
  favoritesOnly: boolean;
  fileType: string | null;
  brandName: string | null;
  search: string | null;
  materialFilters?: MaterialFilters | undefined;
  sortBy: OnlineSort;
  limit: number;
  offset: number;
}

export type ItemRow = Record<string, unknown> & { folder_name: string | null };

/** Koreans search with their own words and with English ones. Most items only contain one of them. */
const SYNONYMS: readonly (readonly string[])[] = [
  ['흰색', '하얀색', '화이트', 'white'],
  ['회색', '그레이', 'gray'],
  ['검은색', '검정색', '블랙', 'black'],
  ['베이지색', '베이지', 'beige'],
  ['갈색', '브라운', 'brown'],
  ['노란색', '옐로우', 'yellow'],
  ['빨간색', '레드', 'red'],
  ['초록색', '녹색', '그린', 'green'],
  ['파란색', '블루', 'blue'],
  ['분홍색', '핑크', 'pink'],
  ['나무', '목재', '원목', '우드', 'wood'],
];

/** Sorting by `id` last keeps the order stable between pages. */
const ORDERS: Record<OnlineSort, string> = {
  popular: 'item.sort_order, item.created_at desc, item.id',
  newest: 'item.created_at desc, item.id',
  oldest: 'item.created_at, item.id',
  name: 'item.name, item.id',
};

/**
 * Ends inside the `where` clause, so that more conditions can follow with "and". The left join
 * keeps items without a folder.
 */
const FROM = `from api.online_library_items item left join api.online_library_folders folder on folder.id = item.folder_id
  where item.status = 'published'`;

/**
 * Collects conditions and their parameters, and then uses them for the total, the facets and the
 * page. The order matters: the limit and offset join `values` last, because Postgres refuses
 * parameters that a statement doesn't use, and the first two queries have no place for them.
 */
export async function findItems(database: Pick<Database, 'sql'>, filter: ItemFilter) {
  const values: unknown[] = [];
  // `push` returns the new length, which is also the number of the placeholder: the first value
  // becomes $1, the second $2.
  const value = (given: unknown) => `$${values.push(given)}`;
  const conditions: string[] = [];
  const { folderId, folderIds, favoriteIds, favoritesOnly, fileType, brandName, search, materialFilters } = filter;
  if (folderIds) conditions.push(`item.folder_id = any(${value(folderIds)}::uuid[])`);
  else if (folderId === null || folderId === 'unassigned') conditions.push('item.folder_id is null');
  else if (folderId !== undefined) conditions.push(`item.folder_id = ${value(folderId)}`);
  // Without any ids, this finds nothing instead of everything.
  if (favoritesOnly) conditions.push(`item.id = any(${value(favoriteIds ?? [])}::uuid[])`);
  if (fileType) conditions.push(`item.file_type = ${value(fileType)}`);
  if (brandName) conditions.push(`item.brand_name = ${value(brandName)}`);
  // Each word adds a condition, so an item has to match all of them, but any synonym will do for a
  // word. "red" becomes "|red", which is found in the joined tags "|metal|red" but not in
  // "hammered". `translate` turns "×" into "x" and removes spaces, since its third argument has no
  // counterpart for them.
  for (const word of searchWords(search ?? '')) {
    // The color "red" must not find "hammered" metals, so English synonyms must be at the start of a tag.
    const words = SYNONYMS.find((synonyms) => synonyms.includes(word))?.map((other) => other.replace(/^[a-z]/, '|$&'));
    // The size of a tile can be written either way around.
    conditions.push(`exists (select from unnest(${value(words ?? [word])}::text[]) as word where
      starts_with(${sizeText('width', 'height')}, word) or starts_with(${sizeText('height', 'width')}, word)
      or position(word in
        translate(lower(concat_ws(' ', item.name, item.description, item.brand_name, item.product_name, folder.name,
          '|' || array_to_string(item.tags || item.source_tags, '|'))), '× ', 'x')) > 0)`);
  }
  // One shared tag is enough for a facet, but all given facets must match. A value without known
  // tags finds nothing.
  for (const [facet, wanted] of Object.entries(materialFilters ?? {})) {
    if (isMaterialFacet(facet)) conditions.push(`item.source_tags && ${value(tagsOf(facet, wanted))}::text[]`);
  }
  const found = [FROM, ...conditions].join(' and ');
  const [counted] = await database.sql<{ count: number }>(`select count(*)::integer as count ${found}`, values);
  const facets = materialFilters && (await summarize(database, found, values));
  const items = await database.sql<ItemRow>(
    `select item.*, folder.name as folder_name ${found} order by ${ORDERS[filter.sortBy]}
      limit ${value(filter.limit)} offset ${value(filter.offset)}`,
    values,
  );
  return { items, total: counted?.count ?? 0, facets };
}

/** The type removes the decimals: "600x1200" instead of "600.00x1200.00". */
function sizeText(first: 'width' | 'height', second: 'width' | 'height'): string {
  // A tile of 600 by 300 gives "600x300" and, with the sides swapped, "300x600". The search
  // accepts any beginning of these, so "600x3" already matches. `concat_ws` skips a missing side
  // instead of returning null.
  return `concat_ws('x', item.size_${first}_mm::float8, item.size_${second}_mm::float8)`;
}

async function summarize(
  database: Pick<Database, 'sql'>,
  found: string,
  values: readonly unknown[],
): Promise<MaterialFacetSummary[]> {
  // Reads the tags of all matching items, not only those of the page. A value is offered if at
  // least one of its tags occurs, and facets without such values are left out.
  const rows = await database.sql<{ tag: string }>(`select distinct unnest(item.source_tags) as tag ${found}`, values);
  const tags = new Set(rows.map(({ tag }) => tag));
  return onlineLibraryAttributes.filters
    .map((id) => ({
      id,
      values: Object.keys(onlineLibraryAttributes.facets[id]).filter((value) =>
        tagsOf(id, value).some((tag) => tags.has(tag)),
      ),
    }))
    .filter(({ values: present }) => present.length > 0);
}

function tagsOf(facet: MaterialFacetSummary['id'], value: string): readonly string[] {
  const known: Readonly<Record<string, readonly string[]>> = onlineLibraryAttributes.facets[facet];
  return memberOf(known, value) ?? [];
}

const SUMMARY = [
  ...['id', 'folder_id', 'name', 'thumbnail_url', 'file_type', 'file_size_bytes', 'brand_name', 'product_name', 'unit'],
  ...['price_krw', 'sort_order', 'status', 'copy_count', 'download_count', 'created_at', 'updated_at', 'tags'],
  ...['folder_name', 'source_tags', 'finish', 'size_basis'],
];
/**
 * The detail query doesn't load `folder_name`. The two sizes are in neither list, because `sizeOf`
 * adds them as numbers.
 */
const DETAIL = [
  ...SUMMARY.filter((field) => field !== 'folder_name'),
  ...[
    'description',
    'file_url',
    'contact_name',
    'contact_info',
    'source_provider',
    'source_license',
    'design_reference',
  ],
];

/** Returns the fields that lists show. */
export function summaryOf(item: ItemRow) {
  return { ...pick(item, SUMMARY), ...sizeOf(item) };
}

export function detailOf(item: ItemRow) {
  return { ...pick(item, DETAIL), ...sizeOf(item) };
}

function pick(item: ItemRow, fields: readonly string[]) {
  // Columns outside the list, such as `drawing`, don't reach clients. Missing fields become null,
  // because JSON would drop undefined ones.
  return Object.fromEntries(fields.map((field) => [field, item[field] ?? null]));
}

/** Postgres returns decimal numbers as text. */
function sizeOf({ size_width_mm: width, size_height_mm: height }: ItemRow) {
  // `Number(null)` is 0, so without the check an unknown size would look like a real one. "600.00"
  // becomes 600.
  const millimeters = (value: unknown) => (value === null ? null : Number(value));
  return { size_width_mm: millimeters(width), size_height_mm: millimeters(height) };
}
