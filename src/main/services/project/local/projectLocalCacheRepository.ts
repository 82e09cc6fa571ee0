/**
 * This computer's copy of the account's folders and board rows. The server decides; the copy answers while the server
 * cannot be asked, and keeps the last body seen of every board.
 *
 * An operation does all its work before its first wait, so that nothing comes in between, and settles when the change
 * outlives a crash. Its failures are told apart by their messages.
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

/** That of this process. */
export const projectLocalCacheRepository = createProjectLocalCache();
