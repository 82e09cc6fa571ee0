/** Opens the local database and shares the one connection of this process. */
import { createSingleFlight } from '../../shared/async/singleFlight.ts';
import { PATHS } from '../utils/appPaths.ts';
import { type LocalDatabase, openDatabase } from './localDatabase.ts';

export type { LocalDatabase, SqlRow, SqlValue } from './localDatabase.ts';

let opened: LocalDatabase | null = null;
const openings = createSingleFlight<LocalDatabase>();

/** Opens the database file. Call `init` on the result to update the tables to the current schema. */
export async function initDb(env: Record<string, string | undefined> = process.env): Promise<LocalDatabase> {
  const path = resolveDbPath(env);
  opened ??= await openings.run(path, () => openDatabase(path));
  return opened;
}

export function getDb(): LocalDatabase {
  if (!opened) throw new Error('DB not initialized — await initDb() before getDb()');
  return opened;
}

export function resolveDbPath(env: Record<string, string | undefined>): string {
  const path = env.DB_FILE_PATH?.trim() || PATHS.DB_PATH();
  if (/^postgres(ql)?:\/\//.test(path)) throw new Error('PostgreSQL 미지원 (향후 구현 예정)');
  return path;
}
