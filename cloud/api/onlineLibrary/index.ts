/** The online material library: a catalog for all signed-in users, and the favorites of each account. */
import { z } from 'zod';
import { messageOf } from '../../../src/shared/errors/codedError.ts';
import {
  isFacetValue,
  isMaterialFacet,
  type MaterialFilters,
} from '../../../src/shared/library/online/materialAttributes.ts';
import {
  MAX_FILTER_IDS,
  MAX_IMPORTED_FAVORITES,
  MAX_LIBRARY_PAGE_SIZE,
  ONLINE_SORTS,
} from '../../../src/shared/library/online/onlineRecords.ts';
import { MAX_FAVORITES } from '../../../src/shared/limits.ts';
import { uuid, wholeNumber } from '../../../src/shared/records/shapes.ts';
import { slicesOf } from '../../../src/shared/records/slices.ts';
import type { Cloud, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { catalogFolders, catalogItems } from './catalog.ts';
import { createFurnitureHost, FURNITURE_PREFIX } from './furnitureHost.ts';
import { detailOf, findItems, type ItemRow, summaryOf } from './items.ts';
import { createCatalogMedia, MEDIA_PREFIX } from './media.ts';

const INVALID = 'online_library_request_invalid';
const FAVORITES_INVALID = 'favorites_input_invalid';

/**
 * `null` turns the filter off, but an empty list is a filter that matches nothing.
 */
const ids = z.array(uuid).max(MAX_FILTER_IDS).nullable();
const text = (longest: number) => z.string().max(longest).nullable();
/**
 * Unknown keys are refused. A missing `folderId` means all folders, while `null` and "unassigned"
 * both mean items without a folder. Sending `materialFilters`, even as an empty object, also makes
 * the answer include the facets.
 */
const listBody = z.strictObject({
  folderId: z.union([uuid, z.literal('unassigned')]).nullish(),
  folderIds: ids,
  favoriteIds: ids,
  favoritesOnly: z.boolean(),
  fileType: text(64),
  brandName: text(160),
  search: text(160),
  sortBy: z.enum(ONLINE_SORTS),
  limit: wholeNumber(1, MAX_LIBRARY_PAGE_SIZE),
  offset: wholeNumber(0, 1_000_000),
  materialFilters: z
    .record(z.string(), z.string())
    .refine((filters) => Object.entries(filters).every(([id, value]) => isMaterialFacet(id) && isFacetValue(id, value)))
    .transform((filters) => filters as MaterialFilters)
    .optional(),
  includeMaterialMetadata: z.literal(true),
  includePhysicalSize: z.literal(true),
});
/**
 * The three flags must be present and true, but the route only reads `id`.
 */
const detailBody = z.strictObject({
  id: uuid,
  includeMaterialMetadata: z.literal(true),
  includePhysicalSize: z.literal(true),
  includeDesignReference: z.literal(true),
});
/**
 * The counter route writes `counterName` into its SQL text as a column name, so this list may only
 * contain numeric columns of the items table.
 */
const counterBody = z.strictObject({ itemId: uuid, counterName: z.enum(['copy_count', 'download_count']) });
const favoriteBody = z.strictObject({ itemId: uuid, value: z.boolean() });
/**
 * The maximum applies to the list as sent, before the route removes duplicates.
 */
const importBody = z.strictObject({ itemIds: z.array(uuid).min(1).max(MAX_IMPORTED_FAVORITES) });

const media = createCatalogMedia();
const furniture = createFurnitureHost(media);
/**
 * Shared by all requests: `null` until the first one starts the filling, and again after a
 * failure.
 */
let filling: Promise<void> | null = null;

/** Fills the catalog on the first request, so that it doesn't slow down the start. */
async function ensureCatalog(cloud: Cloud): Promise<Cloud['database']> {
  // Nothing is awaited between the check and the assignment, so requests that arrive together
  // share one filling instead of each starting their own.
  filling ??= fillCatalog(cloud);
  // If the filling fails, every request that waits for it fails too. Clearing the promise lets the
  // next request try again; otherwise the stored rejection would answer all later ones.
  await filling.catch((error) => {
    filling = null;
    throw error;
  });
  return cloud.database;
}

/**
 * Can run again on a filled database, for example after a restart. Existing folders stay as they
 * are, and existing items only get a new description and new source tags, if these differ. Their
 * counters and other columns are kept. Folders go first, because items refer to them.
 */
async function fillCatalog({ database }: Cloud): Promise<void> {
  await database.sql(
    `insert into api.online_library_folders (id, parent_id, name, sort_order)
      select id, parent_id, name, sort_order from jsonb_to_recordset($1::jsonb)
        as given (id uuid, parent_id uuid, name text, sort_order integer) on conflict do nothing`,
    [JSON.stringify(catalogFolders())],
  );
  // Both values depend only on the position in the catalog, so each run computes the same ones.
  // Items 0, 1, 2 and 3 get the sort orders 0, 37, 74 and 10 (111 - 101). Item 4 is created one
  // hour after item 0, because 4 * 53 = 212 leaves 1 when divided by 211. Sort orders repeat after
  // 101 items, and then the creation time decides.
  const items = catalogItems().map((item, index) => ({
    ...item,
    brand_name: '견본',
    source_provider: 'sample',
    source_license: 'Drawn by this program',
    // Mix the kinds of materials in both sort orders.
    sort_order: (index * 37) % 101,
    created_at: new Date(Date.UTC(2026, 0, 5) + ((index * 53) % 211) * 3_600_000).toISOString(),
  }));
  // Used for both the insert and the select, so that the two lists can't get out of step. Postgres
  // fills the columns by the names of the JSON keys: a missing key becomes null, and a key without
  // a column is ignored.
  const columns = `id, folder_id, name, description, thumbnail_url, file_url, file_type, brand_name, product_name, unit,
    price_krw, size_width_mm, size_height_mm, size_basis, finish, tags, source_tags, source_provider, source_license,
    design_reference, drawing, sort_order, created_at`;
  // Insert in batches, so that other requests don't have to wait.
  for (const piece of slicesOf(items, 60)) {
    await database.sql(
      `insert into api.online_library_items as item (${columns}, updated_at)
        select ${columns}, created_at from jsonb_populate_recordset(null::api.online_library_items, $1::jsonb)
        on conflict (id) do update set description = excluded.description, source_tags = excluded.source_tags
          where (item.description, item.source_tags) <> (excluded.description, excluded.source_tags)`,
      [JSON.stringify(piece)],
    );
  }
}

export const family: RouteFamily = {
  name: 'onlineLibrary',
  // `filling` belongs to the module and not to one cloud. Without the reset, a second cloud in the
  // same process would count as filled, and its database would get no catalog.
  start(cloud) {
    filling = null;
    cloud.objects.makeMissing(cloud.buckets.public, MEDIA_PREFIX, (key) => media.draw(cloud, key));
    // Not awaited, so the start goes on at once, and a failed removal only causes a warning.
    furniture.forgetManifest(cloud).catch((error) => console.warn('[cloud] An old manifest stays:', messageOf(error)));
    cloud.objects.makeMissing(cloud.buckets.public, FURNITURE_PREFIX, furniture.make);
    return () => media.close();
  },
  routes: {
    async 'POST /api/catalog/online-library/manifest'(_request, cloud) {
      const database = await ensureCatalog(cloud);
      // The table name becomes part of the SQL text, so only pass fixed names, as below. Without
      // published rows, the count is 0 and the latest change is null.
      const countOf = async (table: string) => {
        const [counted] = await database.sql<{ count: number; latest: Date | null }>(
          `select count(*)::integer as count, max(updated_at) as latest from api.${table}
            where status = 'published'`,
        );
        return { count: counted?.count ?? 0, latest: counted?.latest ?? null };
      };
      const folders = await countOf('online_library_folders');
      const items = await countOf('online_library_items');
      return {
        body: {
          success: true,
          checkedAt: new Date(cloud.now()).toISOString(),
          folderCount: folders.count,
          folderLatestUpdatedAt: folders.latest,
          itemCount: items.count,
          itemLatestUpdatedAt: items.latest,
        },
      };
    },

    async 'POST /api/catalog/online-library/folders'(_request, cloud) {
      const database = await ensureCatalog(cloud);
      // Top folders come first, but the others are grouped by the id of their parent. A deeply
      // nested folder can therefore come before its own parent, so readers have to build the tree
      // from `parent_id`.
      const folders = await database.sql(
        `select id, parent_id, name, sort_order, created_at, updated_at from api.online_library_folders
          where status = 'published' order by parent_id nulls first, sort_order, name`,
      );
      return { body: { success: true, folders, total: folders.length } };
    },

    async 'POST /api/catalog/online-library/items'({ body }, cloud) {
      const filter = requireBody(listBody, body, INVALID);
      const { items, total, facets } = await findItems(await ensureCatalog(cloud), filter);
      const { limit, offset } = filter;
      // `total` counts all matches, not only the items of this page.
      const answer = { success: true, items: items.map(summaryOf), total, limit, offset };
      return { body: { ...answer, ...(facets && { materialFacets: facets }) } };
    },

    async 'POST /api/catalog/online-library/detail'({ body }, cloud) {
      const { id } = requireBody(detailBody, body, INVALID);
      const database = await ensureCatalog(cloud);
      // Unpublished items get the same 404 as unknown ones. The query joins no folders, so the row
      // has no `folder_name`, and `detailOf` doesn't return one.
      const [item] = await database.sql<ItemRow>(
        "select * from api.online_library_items where id = $1 and status = 'published'",
        [id],
      );
      if (!item) throw new Refusal(404, 'item_not_found');
      return { body: { success: true, item: detailOf(item) } };
    },

    async 'POST /api/catalog/online-library/folder-counts'(_request, cloud) {
      const database = await ensureCatalog(cloud);
      // Items without a folder form one group with a null id. With 3 of them, 5 items in one
      // folder and 2 in another, the total is 10, the unassigned count 3, and two direct counts
      // remain. Items in subfolders aren't added to the parent, and empty folders are absent.
      const counts = await database.sql<{ folderId: string | null; count: number }>(
        `select folder_id as "folderId", count(*)::integer as count from api.online_library_items
          where status = 'published' group by folder_id`,
      );
      return {
        body: {
          success: true,
          totalCount: counts.reduce((sum, { count }) => sum + count, 0),
          unassignedCount: counts.find(({ folderId }) => folderId === null)?.count ?? 0,
          directCounts: counts.filter(({ folderId }) => folderId !== null),
        },
      };
    },

    async 'POST /api/catalog/online-library/counter'({ body }, cloud) {
      const { itemId, counterName } = requireBody(counterBody, body, INVALID);
      const database = await ensureCatalog(cloud);
      // The database adds 1 in a single statement, so parallel requests don't overwrite each
      // other's count. `returning` gives the value after the update.
      const [item] = await database.sql<{ value: number }>(
        `update api.online_library_items set ${counterName} = ${counterName} + 1
          where id = $1 and status = 'published' returning ${counterName} as value`,
        [itemId],
      );
      if (!item) throw new Refusal(404, 'item_not_found');
      return { body: { success: true, itemId, counterName, value: item.value } };
    },

    async 'GET /api/catalog/online-library/favorites'({ user }, cloud) {
      const database = await ensureCatalog(cloud);
      // Favorites whose item is no longer published stay in the list with `available` set to
      // false. The item id settles the order of favorites with equal times.
      const favorites = await database.sql(
        `select item_id as "itemId", favorite.created_at as "createdAt", status = 'published' as available
          from api.online_library_favorites favorite join api.online_library_items item on item.id = item_id
          where user_id = $1 order by favorite.created_at desc, item_id limit ${MAX_FAVORITES}`,
        [user.id],
      );
      return { body: { favorites, limit: MAX_FAVORITES } };
    },

    async 'POST /api/catalog/online-library/favorites'({ user, body }, cloud) {
      const { itemId, value } = requireBody(favoriteBody, body, FAVORITES_INVALID);
      await ensureCatalog(cloud);
      // Removing works for unpublished items too, and removing something that isn't a favorite is
      // no error: the answer is just the unchanged count.
      if (!value) {
        await cloud.database.sql('delete from api.online_library_favorites where user_id = $1 and item_id = $2', [
          user.id,
          itemId,
        ]);
        return { body: { itemId, value, count: await countFavorites(cloud, user.id) } };
      }
      // With a single id, each count is 0 or 1. An item that is already a favorite sets neither of
      // the two checked below, so adding it again succeeds with the same count, even at the limit.
      const { unavailable, overLimit, count } = await addFavorites(cloud, user.id, [itemId]);
      if (unavailable) throw new Refusal(409, 'favorites_item_unavailable');
      if (overLimit) throw new Refusal(409, 'favorites_limit_reached');
      return { body: { itemId, value, count } };
    },

    async 'POST /api/catalog/online-library/favorites/import'({ user, body }, cloud) {
      const { itemIds } = requireBody(importBody, body, FAVORITES_INVALID);
      await ensureCatalog(cloud);
      // `addFavorites` compares list lengths, so a repeated id would be counted as unavailable.
      // Unlike the route for one item, this one doesn't refuse items that can't be added, but
      // reports how many there were.
      return { body: await addFavorites(cloud, user.id, [...new Set(itemIds)]) };
    },
  },
};

/**
 * Also counts favorites whose item is no longer published, so these take up places within the
 * limit. Accepts anything with a `database`, so that it can run inside a transaction as well.
 */
async function countFavorites({ database }: Pick<Cloud, 'database'>, userId: string): Promise<number> {
  const [counted] = await database.sql<{ count: number }>(
    'select count(*)::integer as count from api.online_library_favorites where user_id = $1',
    [userId],
  );
  return counted?.count ?? 0;
}

/**
 * Expects ids without duplicates, and adds as many as the limit allows. Suppose 2 places are left
 * and 5 ids arrive, one of them unknown and one already a favorite. Then 4 are known and 3 are
 * new, so 2 are imported, 1 was already present, 1 is unavailable and 1 is over the limit. These
 * four numbers add up to the 5 ids.
 */
function addFavorites({ database }: Pick<Cloud, 'database'>, userId: string, itemIds: readonly string[]) {
  return database.transaction(async (transaction) => {
    // Lock the favorites, so that two windows can't exceed the limit together.
    await transaction.sql("select pg_advisory_xact_lock(hashtext('online_library_favorites'), hashtext($1))", [userId]);
    // Unknown and unpublished ids are missing from the result, which is how they get counted as
    // unavailable.
    const known = await transaction.sql<{ id: string; isFavorite: boolean }>(
      `select id, exists (select from api.online_library_favorites where user_id = $1 and item_id = id) as "isFavorite"
        from api.online_library_items where id = any($2::uuid[]) and status = 'published'`,
      [userId, itemIds],
    );
    // Has to run after the lock and in the same transaction. A count taken earlier could be
    // outdated by the time of the insert.
    const before = await countFavorites({ database: transaction as Cloud['database'] }, userId);
    const isNew = new Set(known.filter(({ isFavorite }) => !isFavorite).map(({ id }) => id));
    // Filters the given list instead of using the database rows, so that the caller's order
    // decides which ids get the last places.
    const added = itemIds.filter((id) => isNew.has(id)).slice(0, MAX_FAVORITES - before);
    await transaction.sql(
      'insert into api.online_library_favorites (user_id, item_id) select $1, unnest($2::uuid[]) on conflict do nothing',
      [userId, added],
    );
    return {
      imported: added.length,
      alreadyPresent: known.length - isNew.size,
      unavailable: itemIds.length - known.length,
      overLimit: isNew.size - added.length,
      count: before + added.length,
    };
  });
}
