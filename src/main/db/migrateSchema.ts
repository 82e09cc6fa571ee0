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
/** Defaults for columns that the older table doesn't have. All other missing columns are set to null. */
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
      const values = columns.map((name) => (names.has(name) ? name : (FALLBACKS[name] ?? 'NULL')));
      database.exec(`INSERT INTO ${REBUILT} (${columns}) SELECT ${values} FROM boards`);
      database.exec(`DROP TABLE boards; ALTER TABLE ${REBUILT} RENAME TO boards`);
      const { length: violations } = database.query('PRAGMA foreign_key_check');
      if (violations > 0) throw new Error(`team_plan_board_migration_foreign_key_violation:${violations}`);
    });
  } finally {
    database.exec('PRAGMA foreign_keys = ON');
  }
}

function columnsOf(database: Database, table: string): { name: string; notnull: number }[] {
  return database.query(`PRAGMA table_info(${table})`);
}
