/** Persists drafts in IndexedDB, where they survive a crash of the program. */
import { answerOf, createLocalDatabase } from '../localDatabase.ts';

export type DraftKey = [userId: string, kind: string, documentId: string];

export interface DraftDatabase {
  read(key: DraftKey): Promise<unknown>;
  /** Resolves once the draft is on the disk. */
  write(key: DraftKey, content: string): Promise<void>;
  remove(key: DraftKey): Promise<void>;
  removeAllOf(userId: string): Promise<void>;
}

const database = createLocalDatabase('tarvexbrd-drafts', (created) => created.createObjectStore('drafts'));

export const draftDatabase: DraftDatabase = {
  read: (key) => database.read(['drafts'], (drafts) => answerOf(drafts.get(key))),
  write: (key, content) => database.write(['drafts'], (drafts) => drafts.put(content, key)),
  remove: (key) => database.write(['drafts'], (drafts) => drafts.delete(key)),
  removeAllOf: (userId) =>
    database.write(['drafts'], (drafts) => drafts.delete(IDBKeyRange.bound([userId], [userId, []]))),
};

/** Lists the drafts of an account. */
export async function listDrafts(userId: string): Promise<DraftKey[]> {
  const account = IDBKeyRange.bound([userId], [userId, []]);
  return (await database.read(['drafts'], (drafts) => answerOf(drafts.getAllKeys(account)))) as DraftKey[];
}
