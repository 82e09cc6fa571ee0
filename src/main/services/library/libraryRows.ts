/** The two tables of the library. Every query is for one user; rows without a user are never returned. */

import type { ListLibraryItems } from '../../../shared/channels/library.ts';
import {
  FAVORITES,
  type LibraryFolder,
  type LibraryItem,
  type LibraryItemCounts,
  type LibraryItemPage,
  NO_FOLDER,
} from '../../../shared/library/libraryRecords.ts';
import {
  DOCUMENT_NODE_TYPE,
  LIBRARY_KINDS,
  UNSUPPORTED_LIBRARY_NODE_TYPES,
} from '../../../shared/library/libraryTypePolicy.ts';
import { searchWords } from '../../../shared/library/searchWords.ts';
import { parsedJson, recordOf } from '../../../shared/records/looseValues.ts';
import type { LocalDatabase, SqlRow, SqlValue } from '../../db/index.ts';
import { countRows, insertRows } from '../../db/rows.ts';

type Kind = keyof typeof LIBRARY_KINDS;

const PAGE_SIZE = { usual: 80, most: 200 };

/**
 * Put into the SQL as text, because a sort order can't be a bound value, so `listItems` accepts
 * only these keys. Names that differ only in the case of Latin letters are listed newest first.
 */
const ORDERS = {
  newest: 'created_at DESC',
  oldest: 'created_at',
  name: "lower(ifnull(name, '')), created_at DESC",
  favorites: 'is_favorite DESC, created_at DESC',
} as const;

/**
 * `['.png', '.jpg']` becomes `'.png','.jpg'`. Quotes inside a value are not escaped, so this is
 * only for constants of the program, not for input.
 */
const textsOf = (values: readonly string[]) => values.map((value) => `'${value}'`).join();
/**
 * Null becomes empty text, because one null would make a whole `||` chain null and keep the item
 * from being found by its other columns.
 */
const lowered = (column: string) => `lower(ifnull(${column}, ''))`;

/** Many people write Korean without spaces, so "원목마루" must also find "원목 마루". Sizes are written like in `searchWords`. */
const SEARCHED_TEXT = `replace(replace(replace(
  ${['name', 'category', 'tags', 'brand'].map(lowered).join(' || char(10) || ')}, ' ', ''), '×', 'x'), '*', 'x')`;

/**
 * `json_valid` comes first because `json_extract` raises an error on malformed text. Null data or
 * a missing `sizeBasis` gives null, which `iif` treats as false.
 */
const IS_MATERIAL = `(json_valid(node_data) AND json_extract(node_data, '$.sizeBasis') <> '')`;
/** Cards show the real size of a material, and otherwise that of the image. */
const lengthOf = (column: string, inMaterial: string) =>
  `iif(${IS_MATERIAL}, json_extract(node_data, '$.${inMaterial}'), ${column})`;
/**
 * SQL expressions, not numbers. A material of 600 by 1200 mm whose image has 1024 by 1024 pixels
 * gives 600 and 1200, and `SIZES` then holds `600x1200` and `1200x600` on lines of their own. If
 * one length is null, `SIZES` is null and matches nothing.
 */
const [WIDTH, HEIGHT] = [lengthOf('width', 'sizeWidthMm'), lengthOf('height', 'sizeHeightMm')];
/** A size can be written either way around. */
const SIZES = `char(10) || ${WIDTH} || 'x' || ${HEIGHT} || char(10) || ${HEIGHT} || 'x' || ${WIDTH}`;

const KIND_CONDITIONS = Object.fromEntries(
  Object.entries(LIBRARY_KINDS).map(([kind, { assetTypes, mimePrefix, mimeTypes = [], extensions }]) => {
    // One match is enough, so a row with a missing asset type is still found by its extension or
    // MIME type. A row can meet the conditions of several kinds.
    const conditions = [
      `${lowered('asset_type')} IN (${textsOf(assetTypes)})`,
      `${lowered('file_ext')} IN (${textsOf(extensions)})`,
      ...(mimePrefix ? [`${lowered('mime_type')} LIKE '${mimePrefix}%'`] : []),
      ...(mimeTypes.length ? [`${lowered('mime_type')} IN (${textsOf(mimeTypes)})`] : []),
      ...(kind === 'document' ? [`${lowered('node_type')} = '${DOCUMENT_NODE_TYPE.toLowerCase()}'`] : []),
    ];
    // The parentheses keep the `OR` together when `listItems` joins this with `AND`.
    return [kind, `(${conditions.join(' OR ')})`];
  }),
) as Record<Kind, string>;

/**
 * The null test is needed because `NOT IN` gives null for a null `node_type`, which would drop the
 * item. Lists and counts both use this condition, so that their totals agree.
 */
const SUPPORTED_LOCAL_ITEM_SQL = `source = 'local'
  AND (node_type IS NULL OR node_type NOT IN (${textsOf(UNSUPPORTED_LIBRARY_NODE_TYPES)}))
  AND (${Object.values(KIND_CONDITIONS).join(' OR ')})`;

export interface ItemFileInfo {
  asset_id: string | null;
  file_ext: string | null;
  user_id: string | null;
}

/**
 * None of the methods that change rows calls `save`. The caller does so once after the changes
 * that belong together.
 */
export function createLibraryRows(db: LocalDatabase) {
  // Null means that there is no such row; a row without a user gives an object whose `user_id` is
  // null.
  const ownerIn = (table: string, id: string) =>
    db.query<{ user_id: string | null }>(`SELECT user_id FROM ${table} WHERE id = ?`, [id])[0] ?? null;

  function listFolders(userId: string): LibraryFolder[] {
    const rows = db.query('SELECT * FROM library_folders WHERE user_id = ? ORDER BY created_at', [userId]);
    return rows.map(({ id, name, parent_id, created_at }) => {
      return { id, name, parentId: parent_id, createdAt: created_at } as LibraryFolder;
    });
  }

  return {
    listFolders,

    getAll(userId: string): { folders: LibraryFolder[]; items: LibraryItem[] } {
      const rows = db.query('SELECT * FROM library_items WHERE user_id = ? ORDER BY created_at DESC', [userId]);
      return { folders: listFolders(userId), items: rows.map(mapItemRow) };
    },

    listItems(userId: string, request: ListLibraryItems = {}): LibraryItemPage {
      const { folderId, favoritesOnly, search, filterType, sortBy = 'newest' } = request;
      // Rounding comes before `||`, so 0.5 becomes 0 and then 80. A limit of 500 gives 200, and
      // `'50'` gives 50.
      const limit = Math.min(PAGE_SIZE.most, Math.floor(positive(request.limit)) || PAGE_SIZE.usual);
      const offset = Math.floor(positive(request.offset));
      // Each `?` added to `conditions` needs its value pushed in the same order, because they are
      // bound by position.
      const conditions = ['user_id = ?', SUPPORTED_LOCAL_ITEM_SQL];
      const values: SqlValue[] = [userId];
      if (folderId === FAVORITES || favoritesOnly === true) conditions.push('is_favorite = 1');
      else if (folderId) {
        conditions.push('folder_id = ?');
        values.push(folderId);
      }
      const kind = String(filterType ?? '').toLowerCase();
      // An unknown type filters nothing. `Object.hasOwn` keeps a word like `constructor` from
      // matching an inherited property.
      if (Object.hasOwn(KIND_CONDITIONS, kind)) conditions.push(KIND_CONDITIONS[kind as Kind]);
      for (const word of searchWords(String(search ?? ''))) {
        // Most photos have some size that begins with "10" or "20".
        const hasSizes = word.includes('x') ? 'true' : IS_MATERIAL;
        // Older versions stored the names of files from a Mac with decomposed Hangul syllables.
        conditions.push(`(instr(${SEARCHED_TEXT}, ?) OR instr(${SEARCHED_TEXT}, ?)
          OR (${hasSizes} AND instr(${SIZES}, char(10) || ?)))`);
        // One value for each of the three `?` above. The last is compared from the beginning of a
        // line in `SIZES`: `600x` finds `600x1200`, and `00x12` doesn't.
        values.push(word.normalize('NFC'), word.normalize('NFD'), word);
      }
      const where = conditions.join(' AND ');
      const total = countRows(db, 'library_items', where, values);
      const order = Object.hasOwn(ORDERS, sortBy) ? ORDERS[sortBy] : ORDERS.newest;
      const rows = db.query(`SELECT * FROM library_items WHERE ${where} ORDER BY ${order} LIMIT ? OFFSET ?`, [
        ...values,
        limit,
        offset,
      ]);
      // With 170 items and a limit of 80, offset 80 reaches 160, so there is more; offset 160
      // returns 10 rows and reaches 170, the end.
      return { items: rows.map(mapItemRow), total, limit, offset, hasMore: offset + rows.length < total };
    },

    getItemCounts(userId: string): LibraryItemCounts {
      const counted = db.query<{ folder: string; items: number; favorites: number }>(
        `SELECT ifnull(folder_id, '${NO_FOLDER}') AS folder, count(*) AS items, sum(is_favorite = 1) AS favorites
         FROM library_items WHERE user_id = ? AND ${SUPPORTED_LOCAL_ITEM_SQL} GROUP BY folder_id`,
        [userId],
      );
      // Folders without items are absent, and items outside a folder are under `NO_FOLDER`. With 5
      // items and 1 favorite there, and 3 items and 2 favorites in a folder, the sums are 8 and 3.
      return {
        folderCounts: Object.fromEntries(counted.map(({ folder, items }) => [folder, items])),
        favoriteCount: counted.reduce((sum, { favorites }) => sum + favorites, 0),
        itemCount: counted.reduce((sum, { items }) => sum + items, 0),
      };
    },

    getItemOwner: (itemId: string) => ownerIn('library_items', itemId),
    getFolderOwner: (folderId: string) => ownerIn('library_folders', folderId),
    // Finds the item whoever owns it, so callers must compare `user_id` before they give anything
    // out. `add` uses it to see whether an id is taken at all.
    getItemFileInfo(itemId: string): ItemFileInfo | null {
      const sql = 'SELECT asset_id, file_ext, user_id FROM library_items WHERE id = ?';
      return db.query<ItemFileInfo>(sql, [itemId])[0] ?? null;
    },
    getOwnedItem(userId: string, itemId: string): LibraryItem | null {
      const [row] = db.query('SELECT * FROM library_items WHERE id = ? AND user_id = ?', [itemId, userId]);
      return row ? mapItemRow(row) : null;
    },
    hasOwned: (userId: string, column: 'asset_id' | 'online_id', id: string): boolean =>
      countRows(db, 'library_items', `user_id = ? AND ${column} = ?`, [userId, id]) > 0,
    // Online rows don't count, so an asset that the user downloaded doesn't make a local save a
    // duplicate.
    findLocalFile(userId: string, assetId: string): { file_ext: string | null; asset_type: string } | null {
      const sql = `SELECT file_ext, asset_type FROM library_items WHERE user_id = ? AND asset_id = ? AND source = 'local'`;
      return db.query<{ file_ext: string | null; asset_type: string }>(sql, [userId, assetId])[0] ?? null;
    },
    /** Counts the items of all accounts, including those that are not signed in. */
    isFileNamed: (assetId: string, ext: string): boolean =>
      countRows(db, 'library_items', 'asset_id = ? AND file_ext = ?', [assetId, ext]) > 0,

    /** Rows of older versions may have no source. */
    listOwnLocalRows: (userId: string): SqlRow[] =>
      db.query("SELECT * FROM library_items WHERE user_id = ? AND (source IS NULL OR source = 'local')", [userId]),

    insertItem: (row: SqlRow) => insertRows(db, 'library_items', [row]),
    addFolder(userId: string, { id, name, parentId, createdAt }: LibraryFolder): void {
      const row = { id, name, parent_id: parentId || null, user_id: userId, created_at: createdAt };
      insertRows(db, 'library_folders', [row]);
    },
    // The user is part of the condition here and in the updates below, so the id of another user's
    // row changes nothing.
    rename(table: 'library_items' | 'library_folders', userId: string, id: string, name: string): void {
      db.run(`UPDATE ${table} SET name = ? WHERE id = ? AND user_id = ?`, [name, id, userId]);
    },
    moveItem(userId: string, itemId: string, folderId: string | null): void {
      const sql = 'UPDATE library_items SET folder_id = ? WHERE id = ? AND user_id = ?';
      db.run(sql, [folderId || null, itemId, userId]);
    },
    setFavorite(userId: string, itemId: string, isFavorite: boolean): void {
      const sql = 'UPDATE library_items SET is_favorite = ? WHERE id = ? AND user_id = ?';
      db.run(sql, [isFavorite ? 1 : 0, itemId, userId]);
    },
    /** The items in the folder are kept. */
    deleteFolder(userId: string, folderId: string): void {
      // In one transaction, so that a failure between the two steps can't leave the folder emptied
      // but still there.
      db.transaction(() => {
        db.run('UPDATE library_items SET folder_id = NULL WHERE folder_id = ? AND user_id = ?', [folderId, userId]);
        db.run('DELETE FROM library_folders WHERE id = ? AND user_id = ?', [folderId, userId]);
      });
    },
    deleteFolders: (userId: string) => db.run('DELETE FROM library_folders WHERE user_id = ?', [userId]),
    deleteItems(userId: string, itemIds: readonly string[]): void {
      db.transaction(() => {
        for (const id of itemIds) db.run('DELETE FROM library_items WHERE id = ? AND user_id = ?', [id, userId]);
      });
    },
    save: () => db.save(),
  };
}

/**
 * Gives 0 for negative, infinite and unreadable values, and converts text: `'25'` is 25, `'abc'`
 * is 0.
 */
function positive(value: unknown): number {
  const number = Number(value);
  return Number.isFinite(number) && number > 0 ? number : 0;
}

function mapItemRow(row: SqlRow): LibraryItem {
  // `String` turns a null column into the text `null`, which is valid JSON for no value. Anything
  // but an array then becomes an empty list.
  const tags = parsedJson(String(row.tags));
  const nodeData = parsedJson(String(row.node_data));
  return {
    id: row.id,
    name: row.name,
    assetType: row.asset_type,
    nodeType: row.node_type,
    folderId: row.folder_id,
    assetId: row.asset_id,
    fileName: row.file_name,
    fileExt: row.file_ext,
    mimeType: row.mime_type,
    fileSize: row.file_size,
    width: row.width,
    height: row.height,
    source: row.source,
    onlineId: row.online_id,
    nodeData: nodeData ? recordOf(nodeData) : null,
    downloadUrl: row.download_url,
    cdnThumbUrl: row.cdn_thumb_url,
    category: row.category,
    brand: row.brand,
    tags: Array.isArray(tags) ? tags : [],
    isDownloaded: row.is_downloaded,
    createdAt: row.created_at,
    isFavorite: row.is_favorite === 1,
  } as LibraryItem;
}
