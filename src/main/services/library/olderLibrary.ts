/** Early versions stored the library in a separate database. This imports it once, into an empty table. */
import type { LocalDatabase, SqlRow } from '../../db/index.ts';
import { connect } from '../../db/localDatabase.ts';
import { countRows, insertMissingRows } from '../../db/rows.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

const FOLDER_COLUMNS = ['id', 'name', 'parent_id', 'created_at'];
const ITEM_COLUMNS = [
  ...['id', 'name', 'asset_type', 'node_type', 'folder_id', 'asset_id', 'file_name', 'file_ext', 'mime_type'],
  ...['file_size', 'width', 'height', 'node_data', 'source', 'online_id', 'download_url', 'cdn_thumb_url', 'tags'],
  ...['category', 'brand', 'is_downloaded', 'created_at', 'updated_at'],
];
const REQUIRED = ['id', 'name', 'created_at'];

export type LibraryImport = { skipped: true; items: number } | { skipped: false; folders: number; items: number };

export async function importOlderLibrary(db: LocalDatabase): Promise<LibraryImport> {
  const known = countRows(db, 'library_items');
  if (known > 0) return { skipped: true, items: known };
  const path = PATHS.LIBRARY_DB_OLD();
  if (!(await files.exists(path))) return { skipped: false, folders: 0, items: 0 };

  // This database is only read and never saved.
  const older = connect(path);
  const folders = older.query<SqlRow>(`SELECT ${FOLDER_COLUMNS} FROM folders`);
  const items = readItems(older);
  db.transaction(() => {
    insertMissingRows(db, 'library_folders', folders.filter(isWhole));
    insertMissingRows(
      db,
      'library_items',
      items.filter((row) => isWhole(row) && row.asset_type !== null),
    );
  });
  await db.save();
  // Ignore errors: a file that stays is not imported again, because the table is no longer empty.
  await files.rename(path, `${path}.bak`).catch(() => {});
  return { skipped: false, folders: folders.length, items: items.length };
}

function readItems(older: LocalDatabase): SqlRow[] {
  const read = (favorite: string) =>
    older.query<SqlRow>(`SELECT ${ITEM_COLUMNS}, ${favorite} AS is_favorite FROM items`);
  try {
    return read('ifnull(is_favorite, 0)');
  } catch {
    return read('0'); // The oldest versions had no column for favorites.
  }
}

function isWhole(row: SqlRow): boolean {
  return REQUIRED.every((column) => row[column] !== null);
}
