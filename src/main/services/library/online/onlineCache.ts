/**
 * Stores the parts of the catalog that this computer has received. They are used while the server is unreachable;
 * otherwise the server's data takes precedence.
 */

import { messageOf } from '../../../../shared/errors/codedError.ts';
import type {
  OnlineItemCounts,
  OnlineItemPage,
  OnlineLibraryFolder,
  OnlineLibraryItem,
  OnlineLibraryListItem,
  OnlineLibraryManifest,
} from '../../../../shared/library/online/onlineRecords.ts';
import { isRecord, parsedJson } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { LocalDatabase, SqlRow } from '../../../db/index.ts';
import { countRows } from '../../../db/rows.ts';
import {
  type BrowseFilter,
  compareFolders,
  itemOrder,
  matchesBrowseFilter,
  matchesListItemsFilter,
} from './cachedFilters.ts';
import type { ListRequest } from './listInput.ts';

/**
 * Keeps items, folders and the manifest in three database tables and answers browse, list, count
 * and detail requests from them. Each row holds the full record as JSON, which is what reads use;
 * the other columns repeat some of its fields. Items are parsed once into a map that writes and
 * removals update along with the table, while folders and the manifest are read anew each time.
 * Writes share one transaction wrapper that reports failure as a value, and cached answers share
 * one wrapper that adds the state of the cache.
 */
type CachedItem = OnlineLibraryListItem & Partial<OnlineLibraryItem>;

export interface ManifestRecord {
  key: string;
  cachedAt: string | null;
  remote: OnlineLibraryManifest | null;
  local: { folderCount: number; itemCount: number };
}

/** `hasCache` is false if the cache is empty. */
export type Cached<Answer> = Answer & {
  hasCache: boolean;
  cache: { source: 'cache'; stale: true; fallback: true; cachedAt: string | null; [detail: string]: unknown };
};

export type CacheWrite = { ok: true; cachedAt: string } | { ok: false; error: string };

export type OnlineLibraryCache = ReturnType<typeof createOnlineLibraryCache>;

const MANIFEST_KEY = 'published';
const ITEMS = 'online_library_cache_items';
const FOLDERS = 'online_library_cache_folders';

export function createOnlineLibraryCache(db: LocalDatabase) {
  /** Keeps parsed items, because parsing thousands of rows for every page of a list would be slow. */
  let items: Map<string, CachedItem> | null = null;

  function readItems(): Map<string, CachedItem> {
    if (items) return items;
    // IS NOT also keeps rows whose status is NULL, which a plain comparison with != would leave
    // out.
    const rows = db.query<{ id: string; entry_json: string }>(
      `SELECT id, entry_json FROM ${ITEMS} WHERE status IS NOT 'hidden'`,
    );
    items = new Map(
      rows.flatMap(({ id, entry_json }) => {
        // A row whose JSON does not give a record is skipped, so that one damaged entry does not
        // make the whole list fail.
        const item = parsedJson(entry_json);
        return isRecord(item) ? [[id, item as unknown as CachedItem] as const] : [];
      }),
    );
    return items;
  }

  // Builds a new array for each call, so that callers can sort it without changing the order of
  // the map.
  const published = () => [...readItems().values()].filter(({ status }) => status === 'published');

  function readFolders(): OnlineLibraryFolder[] {
    return db
      .query<{ entry_json: string }>(`SELECT entry_json FROM ${FOLDERS}`)
      .map(({ entry_json }) => parsedJson(entry_json))
      .filter((folder): folder is OnlineLibraryFolder & Record<string, unknown> => isRecord(folder))
      .sort(compareFolders);
  }

  function readManifest(): ManifestRecord {
    const [row] = db.query<{ value_json: string; updated_at: string }>(
      'SELECT value_json, updated_at FROM online_library_cache_manifest WHERE cache_key = ?',
      [MANIFEST_KEY],
    );
    // Unreadable JSON gives a null remote, while cachedAt still tells when the row was written.
    const remote = row ? parsedJson(row.value_json) : null;
    return {
      key: MANIFEST_KEY,
      cachedAt: row?.updated_at ?? null,
      remote: isRecord(remote) ? (remote as unknown as OnlineLibraryManifest) : null,
      local: { folderCount: countRows(db, FOLDERS), itemCount: countRows(db, ITEMS) },
    };
  }

  // A stored manifest counts as a cache even if the answer is empty, so an empty catalog differs
  // from one never received. The cache is incomplete if the manifest announces more items than
  // there are rows: 500 announced and 120 stored gives true.
  function cached<Answer extends object>(answer: Answer, isFilled: boolean): Cached<Answer> {
    const { cachedAt, remote, local } = readManifest();
    return {
      ...answer,
      hasCache: cachedAt !== null || isFilled,
      cache: {
        source: 'cache',
        stale: true,
        fallback: true,
        cachedAt,
        localFolderCount: local.folderCount,
        localItemCount: local.itemCount,
        incomplete: (remote?.items.count ?? 0) > local.itemCount,
      },
    };
  }

  /**
   * Writes everything or nothing. Errors are returned instead of thrown, because the caller already has the server's
   * answer.
   */
  function write(context: string, work: (cachedAt: string) => void): CacheWrite {
    const cachedAt = new Date().toISOString();
    try {
      db.transaction(() => work(cachedAt));
    } catch (error) {
      // The work may have changed the map before it failed, and the rollback covers only the
      // database. Dropping the map makes the next read rebuild it from the rows.
      items = null;
      console.warn(`[${context}] cache write failed:`, messageOf(error));
      return { ok: false, error: messageOf(error) };
    }
    // Save in the background: if a crash loses this data, it is simply requested again.
    db.save().catch((error) => console.warn(`[${context}] cache save failed:`, messageOf(error)));
    return { ok: true, cachedAt };
  }

  // The row is replaced as a whole, so the caller must supply every column that is to keep a
  // value. For id and name, the statement ends in (id,name) VALUES (?,?). Table and column names
  // become part of the SQL text and must come from the code; values are bound.
  function replaceRow(table: string, row: SqlRow): void {
    const columns = Object.keys(row);
    db.run(`INSERT OR REPLACE INTO ${table} (${columns}) VALUES (${columns.map(() => '?')})`, Object.values(row));
  }

  function writeItem(item: CachedItem, cachedAt: string): void {
    // A list item contains fewer fields than a detail. Keep those that a detail has already stored.
    const given = Object.fromEntries(Object.entries(item).filter(([, value]) => value !== undefined));
    // A given null does replace the stored value; only undefined leaves it as it was.
    const merged = { ...readItems().get(item.id), ...given } as CachedItem;
    // The map is updated before the transaction ends, so that a second entry with the same id in
    // one batch builds on the first.
    readItems().set(item.id, merged);
    replaceRow(ITEMS, {
      id: merged.id,
      folder_id: merged.folderId ?? null,
      name: merged.name ?? null,
      description: merged.description ?? null,
      brand_name: merged.brandName ?? null,
      file_type: merged.fileType ?? null,
      status: merged.status ?? null,
      sort_order: Number.isFinite(merged.sortOrder) ? merged.sortOrder : 0,
      created_at: merged.createdAt ?? null,
      updated_at: merged.updatedAt ?? null,
      entry_json: JSON.stringify(merged),
      cached_at: cachedAt,
    });
  }

  function writeFolder(folder: OnlineLibraryFolder, cachedAt: string): void {
    replaceRow(FOLDERS, {
      id: folder.id,
      parent_id: folder.parentId,
      name: folder.name,
      sort_order: Number.isFinite(folder.sortOrder) ? folder.sortOrder : 0,
      created_at: folder.createdAt ?? null,
      updated_at: folder.updatedAt ?? null,
      entry_json: JSON.stringify(folder),
      cached_at: cachedAt,
    });
  }

  return {
    readManifest,

    writeCache(
      given: { folders?: readonly OnlineLibraryFolder[]; items?: readonly CachedItem[] },
      context = 'online-library-cache',
    ): CacheWrite {
      // Folders and items share one transaction, so a failing item also undoes the folders.
      // Entries without an id are skipped.
      return write(context, (cachedAt) => {
        for (const folder of given.folders ?? []) if (folder.id) writeFolder(folder, cachedAt);
        for (const item of given.items ?? []) if (item.id) writeItem(item, cachedAt);
      });
    },

    writeManifest: (manifest: OnlineLibraryManifest, context: string): CacheWrite =>
      write(context, (cachedAt) =>
        replaceRow('online_library_cache_manifest', {
          cache_key: MANIFEST_KEY,
          value_json: JSON.stringify(manifest),
          updated_at: cachedAt,
          folder_count: manifest.folders.count,
          item_count: manifest.items.count,
          folder_latest_updated_at: manifest.folders.latestUpdatedAt,
          item_latest_updated_at: manifest.items.latestUpdatedAt,
        }),
      ),

    removeItems(ids: readonly string[], context: string): CacheWrite {
      return write(context, () => {
        for (const id of ids) {
          db.run(`DELETE FROM ${ITEMS} WHERE id = ?`, [id]);
          // If the map has not been built yet, nothing needs deleting: it will be read from the
          // remaining rows.
          items?.delete(id);
        }
      });
    },

    getCachedBrowse({ limit, offset, ...filter }: BrowseFilter & { limit?: unknown; offset?: unknown }) {
      const found = published()
        .filter((item) => matchesBrowseFilter(item, filter))
        .sort(itemOrder('popular'));
      const folders = readFolders();
      // The total is taken before this cut, so it counts all matches and not just the page. A page
      // has at most 1,000 items, which is also the default.
      const page = found.slice(offsetOf(offset)).slice(0, limitOf(limit, { most: 1_000, usual: 1_000 }));
      return cached({ folders, items: page, total: found.length }, folders.length > 0 || found.length > 0);
    },

    getCachedFolders() {
      const folders = readFolders();
      return cached({ folders, total: folders.length }, folders.length > 0);
    },

    getCachedListItems(request: ListRequest): Cached<OnlineItemPage> {
      const found = published()
        .filter((item) => matchesListItemsFilter(item, request))
        .sort(itemOrder(request.sortBy));
      const [limit, offset] = [limitOf(request.limit, { most: 200, usual: 100 }), offsetOf(request.offset)];
      // Records stored without tags get an empty list. The spread makes a copy, so the item in the
      // map stays unchanged.
      const page = found.slice(offset, offset + limit).map((item) => ({ ...item, tags: item.tags ?? [] }));
      // With 250 matches and a limit of 100, offset 100 gives 200 < 250, so there is more. Offset
      // 200 returns 50 items, and 250 < 250 ends the list.
      const hasMore = offset + page.length < found.length;
      return cached({ items: page, total: found.length, limit, offset, hasMore }, found.length > 0);
    },

    getCachedItemCounts(): Cached<OnlineItemCounts> {
      const all = published();
      const directCountsByFolderId: Record<string, number> = {};
      for (const { folderId } of all) {
        // An item counts only for the folder that it names, not for the parents of that folder.
        // Items without a folder are counted separately below, so both parts together give
        // totalCount.
        if (folderId) directCountsByFolderId[folderId] = (memberOf(directCountsByFolderId, folderId) ?? 0) + 1;
      }
      const unassignedCount = all.filter(({ folderId }) => !folderId).length;
      return cached({ totalCount: all.length, unassignedCount, directCountsByFolderId }, all.length > 0);
    },

    getCachedDetail(id: string): Cached<{ item: CachedItem | null }> {
      const item = readItems().get(id);
      // An item that is stored but not published is returned as null, yet it still shows that the
      // cache has content.
      return cached({ item: item?.status === 'published' ? item : null }, item !== undefined);
    },
  };
}

/** Returns whether the catalog has changed since the last check. */
export function remoteManifestChanged({ remote }: ManifestRecord, fresh: OnlineLibraryManifest | null): boolean {
  // If either manifest is missing, there is nothing to compare, and the catalog counts as changed.
  return !remote || !fresh || getRemoteManifestFingerprint(remote) !== getRemoteManifestFingerprint(fresh);
}

/**
 * Only these four values matter: a count going from 10 to 11 or a later update time gives a
 * different text. Missing values become null, because JSON.stringify would drop undefined and the
 * text would then differ from one with null.
 */
export function getRemoteManifestFingerprint({ folders, items }: OnlineLibraryManifest): string {
  return JSON.stringify({
    folderCount: folders.count ?? null,
    folderLatestUpdatedAt: folders.latestUpdatedAt ?? null,
    itemCount: items.count ?? null,
    itemLatestUpdatedAt: items.latestUpdatedAt ?? null,
  });
}

/**
 * Anything but a positive finite number gives the usual limit. With most 200 and usual 100, 500
 * becomes 200, 12.7 becomes 12, and both -3 and the string "50" become 100.
 */
function limitOf(value: unknown, { most, usual }: { most: number; usual: number }): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.min(Math.floor(value), most) : usual;
}

/**
 * Negative, non-finite and non-numeric values start at the beginning; 10.9 becomes 10.
 */
function offsetOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.floor(value) : 0;
}
