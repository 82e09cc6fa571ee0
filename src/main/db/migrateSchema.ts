/** Migrates a database of any older version to the current schema. Running it again changes nothing. */
import type { LocalDatabase } from './localDatabase.ts';
import { ADDED_COLUMNS, INDEXES, TABLES } from './schema.ts';

type Database = Pick<LocalDatabase, 'exec' | 'query' | 'transaction'>;

export function migrateSchema(database: Database): void {
  for (const [table, columns] of Object.entries(TABLES)) {
    database.exec(`CREATE TABLE IF NOT EXISTS ${table} (${columns})`);
  }
  migrateBoardsForTeamPlan(database);
  for (const [table, ...columns] of ADDED_COLUMNS) addMissingColumns(database, table, columns);
  for (const [name, target] of Object.entries(INDEXES)) {
    database.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${target}`);
  }
}

function addMissingColumns(database: Database, table: string, definitions: readonly string[]): void {
  const present = new Set(columnsOf(database, table).map(({ name }) => name));
  for (const definition of definitions) {
    const name = definition.slice(0, definition.indexOf(' '));
    if (!present.has(name)) database.exec(`ALTER TABLE ${table} ADD COLUMN ${definition}`);
  }
}

const REBUILT = 'boards_team_plan_rebuild';
/** Defaults for columns that need a value. All other missing values are null. */
const FALLBACKS: Readonly<Record<string, string>> = {
  name: "'Untitled Board'",
  starred: '0',
  unsaved: '0',
  node_count: '0',
  created_at: "datetime('now')",
  updated_at: "datetime('now')",
  revision: '0',
};

/**
 * Makes `boards.project_id` nullable, because team boards have no project. SQLite can't drop a NOT NULL constraint, so
 * the rows are copied into a new table.
 */
function migrateBoardsForTeamPlan(database: Database): void {
  const older = columnsOf(database, 'boards');
  const names = new Set(older.map(({ name }) => name));
  const needsProject = older.some(({ name, notnull }) => name === 'project_id' && notnull === 1);
  if (!needsProject && names.has('user_id') && names.has('created_by')) return;

  database.exec('PRAGMA foreign_keys = OFF');
  try {
    database.transaction(() => {
      database.exec(`CREATE TABLE ${REBUILT} (${TABLES.boards})`);
      const columns = columnsOf(database, REBUILT).map(({ name }) => name);
      // The older table may contain NULL in columns that now need a value.
      const values = columns.map((name) => {
        const fallback = FALLBACKS[name] ?? 'NULL';
        return names.has(name) ? `ifnull(${name}, ${fallback})` : fallback;
      });
      database.exec(`INSERT INTO ${REBUILT} (${columns}) SELECT ${values} FROM boards`);
      database.exec(`DROP TABLE boards; ALTER TABLE ${REBUILT} RENAME TO boards`);
      releaseOrphans(database);
    });
  } finally {
    database.exec('PRAGMA foreign_keys = ON');
  }
}

/**
 * Older versions could delete a folder and leave its content behind. Such rows lose their reference instead of blocking
 * the start. Rows that can't exist without it are deleted; only logs and unused tables contain them.
 */
function releaseOrphans(database: Database): void {
  const orphans = database.query<{ table: string; rowid: number; fkid: number }>('PRAGMA foreign_key_check');
  for (const { table, rowid, fkid } of orphans) {
    const references = database.query<{ id: number; from: string }>(`PRAGMA foreign_key_list(${table})`);
    const column = references.find(({ id }) => id === fkid)?.from;
    const isRequired = columnsOf(database, table).some(({ name, notnull }) => name === column && notnull === 1);
    const change = isRequired ? `DELETE FROM ${table}` : `UPDATE ${table} SET ${column} = NULL`;
    database.exec(`${change} WHERE rowid = ${rowid}`);
  }
}

function columnsOf(database: Database, table: string): { name: string; notnull: number }[] {
  return database.query(`PRAGMA table_info(${table})`);
}
