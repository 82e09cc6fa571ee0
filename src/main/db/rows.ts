/**
 * Shared statements for inserting rows. Table and column names come from the program and never from a page, so they
 * need no escaping.
 */
import type { LocalDatabase, SqlRow, SqlValue } from './localDatabase.ts';

/**
 * Inserts rows that all have the same columns. The statement is built only once, because that is most of the work for
 * thousands of rows.
 */
export function insertRows(db: LocalDatabase, table: string, rows: readonly SqlRow[], onConflict = ''): void {
  const columns = Object.keys(rows[0] ?? {});
  const statement = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')}) ${onConflict}`;
  for (const row of rows) db.run(statement, Object.values(row));
}

/** Inserts the rows whose id doesn't exist yet and leaves existing rows unchanged. */
export function insertMissingRows(db: LocalDatabase, table: string, rows: readonly SqlRow[]): void {
  insertRows(db, table, rows, 'ON CONFLICT (id) DO NOTHING');
}

/**
 * Inserts new rows and updates existing ones in place. Don't use REPLACE here: it deletes the old row first, and
 * deleting a folder also deletes its boards.
 */
export function upsertRows(db: LocalDatabase, table: string, rows: readonly SqlRow[]): void {
  const columns = Object.keys(rows[0] ?? {}).filter((column) => column !== 'id');
  const changes = columns.map((column) => `${column} = excluded.${column}`);
  insertRows(db, table, rows, `ON CONFLICT (id) DO UPDATE SET ${changes}`);
}

export function countRows(db: LocalDatabase, table: string, where = 'true', values: readonly SqlValue[] = []): number {
  const [counted] = db.query<{ count: number }>(`SELECT count(*) AS count FROM ${table} WHERE ${where}`, values);
  return counted?.count ?? 0;
}
