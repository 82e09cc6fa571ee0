/**
 * The local copy of the account's folders and board rows. The server's data takes precedence. The copy is used while
 * the server is unreachable, and stores the last body that was read of every board.
 *
 * Each operation does all its work before its first `await`, so that no other one can interfere, and resolves when the
 * change is on disk. Callers distinguish its errors by their messages.
 */
import { getDb, type LocalDatabase } from '../../../db/index.ts';
import { createCacheChanges } from './cacheChanges.ts';
import { createCacheReads } from './cacheReads.ts';
import { createCacheRefresh } from './cacheRefresh.ts';

export type ProjectLocalCache = ReturnType<typeof createProjectLocalCache>;

export function createProjectLocalCache(database: () => LocalDatabase = getDb) {
  return Object.freeze({
    ...createCacheReads(database),
    ...createCacheRefresh(database),
    ...createCacheChanges(database),
  });
}

/** The instance that the whole process shares. */
export const projectLocalCacheRepository = createProjectLocalCache();
