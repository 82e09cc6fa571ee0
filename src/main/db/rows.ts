/** Statements that every table needs. Names of tables and columns are the program's own, never a page's. */
import type { LocalDatabase, SqlRow, SqlValue } from './localDatabase.ts';

/** Rows of one form. The statement is made once: for thousands of rows that is most of the work. */
export function insertRows(db: LocalDatabase, table: string, rows: readonly SqlRow[], onConflict = ''): void {
  const columns = Object.keys(rows[0] ?? {});
  const statement = `INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => '?')}) ${onConflict}`;
  for (const row of rows) db.run(statement, Object.values(row));
}

/** Rows that are here already stay as they are. */
export function insertMissingRows(db: LocalDatabase, table: string, rows: readonly SqlRow[]): void {
  insertRows(db, table, rows, 'ON CONFLICT (id) DO NOTHING');
}

/** Never a replacement of the row: deleting a folder's old one would take its boards with it. */
export function upsertRows(db: LocalDatabase, table: string, rows: readonly SqlRow[]): void {
  const columns = Object.keys(rows[0] ?? {}).filter((column) => column !== 'id');
  const changes = columns.map((column) => `${column} = excluded.${column}`);
  insertRows(db, table, rows, `ON CONFLICT (id) DO UPDATE SET ${changes}`);
}

export function countRows(db: LocalDatabase, table: string, where = 'true', values: readonly SqlValue[] = []): number {
  const [counted] = db.query<{ count: number }>(`SELECT count(*) AS count FROM ${table} WHERE ${where}`, values);
  return counted?.count ?? 0;
}
