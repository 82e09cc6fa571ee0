/** Early versions stored the history in one JSON file per month. This imports them once, into an empty table. */

import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import { entryToHistoryRow } from '../../../../shared/history/historyFields.ts';
import { isRecord, listOf, parsedJson, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { getDb, type LocalDatabase } from '../../../db/index.ts';
import { countRows, insertMissingRows } from '../../../db/rows.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { debugHistory } from '../historyDebug.ts';
import { toSqlRow } from './historyTable.ts';

export async function migrate({
  openDb = getDb as () => LocalDatabase,
  folder = PATHS.HISTORY_DIR(),
} = {}): Promise<{ migrated: number; skipped: boolean }> {
  const db = openDb();
  const rows = countRows(db, 'history');
  if (rows > 0) {
    debugHistory('[historyService.migrate] skipped (already migrated, rows=%d)', rows);
    return { migrated: 0, skipped: true };
  }
  const names = (await files.exists(folder))
    ? (await files.readDir(folder)).filter((name) => name.endsWith('.json'))
    : [];
  if (names.length === 0) return { migrated: 0, skipped: false };

  const entries: HistoryEntryDraft[] = [];
  for (const name of names.sort()) entries.push(...(await entriesIn(files.join(folder, name))));
  const now = new Date().toISOString();
  db.transaction(() => {
    for (const entry of entries) insertMissingRows(db, 'history', [toSqlRow(entryToHistoryRow(entry, now))]);
  });
  await db.save();
  await moveToBackup(folder, names);
  debugHistory('[historyService.migrate] migrated %d entries from %d files', entries.length, names.length);
  return { migrated: entries.length, skipped: false };
}

/**
 * Returns an empty list if the file can't be read. Such a file is moved to the backup folder like the others and never
 * deleted.
 */
async function entriesIn(path: string): Promise<HistoryEntryDraft[]> {
  const text = await files.readFile(path, 'utf8').catch(() => '');
  const entries = listOf(recordOf(parsedJson(text)).entries).filter(isRecord);
  return entries.sort((one, other) => (textOf(one.createdAt) < textOf(other.createdAt) ? -1 : 1));
}

async function moveToBackup(folder: string, names: readonly string[]): Promise<void> {
  const backup = files.join(folder, 'json-backup');
  await files.ensureDir(backup).catch(() => {});
  for (const name of names) {
    // Ignore errors: a file that stays is not imported again, because the table is no longer empty.
    await files.rename(files.join(folder, name), files.join(backup, name)).catch(() => {});
  }
}
