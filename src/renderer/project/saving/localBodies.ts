/**
 * Copies of board contents on this computer. Every edit is saved here before it is sent, and boards can be opened offline.
 * Copies with unsynced edits are never deleted automatically, not even when signing out.
 */

import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardId, FolderId, ProjectId } from '../../../shared/ids.ts';
import { answerOf, cleanUpWhenFull, createLocalDatabase, isStorageFullError } from '../../platform/localDatabase.ts';
import type { BodyFingerprint } from './bodyFingerprints.ts';

export interface BodyKey {
  userId: string;
  boardId: ProjectId;
  canvasId: BoardId;
}

/** Describes a copy. It is stored apart from the content, so that listing copies is fast. */
export interface LocalBodyInfo extends BodyKey {
  /** The name and folder of the row, in case it is deleted on the server. */
  name: string;
  projectId: FolderId;
  /** The name of the board within its project. */
  canvasName?: string;
  /** The server revision on which the copy is based; null if the server never had the board. */
  revision: number | null;
  lifecycleVersion: number | null;
  /** The server's content at that revision, and everything sent since without a response. */
  ancestors: readonly BodyFingerprint[];
  /** It has edits that the server doesn't have yet. */
  unsaved: boolean;
  /** The user has deleted the board or its project here. The edits are kept in case it is restored. */
  isTrashed?: boolean | 'with-project';
  keptAt: number;
}

export interface LocalBody {
  copy: LocalBodyInfo;
  content: BoardContent;
  /** The server's content before the edits. Null if all edits are synced, or if an earlier release stored them. */
  base: BoardContent | null;
}

export interface LocalBodies {
  /**
   * `base` is the server's content that the edits are based on. Without it, the one that is already stored is kept.
   * `isBaseStored` tells that it is the content of the stored copy, so that a large board isn't written twice.
   */
  save(copy: LocalBodyInfo, content: BoardContent, base?: BoardContent | null, isBaseStored?: boolean): Promise<void>;
  /** Updates the description without the content. */
  update(copy: LocalBodyInfo): Promise<void>;
  read(key: BodyKey): Promise<LocalBody | null>;
  /** The descriptions of all copies of the account. */
  list(userId: string): Promise<LocalBodyInfo[]>;
  remove(key: BodyKey): Promise<void>;
  /** Deletes copies without unsynced edits. They only make opening faster. */
  removeSynced(isMeant?: (copy: LocalBodyInfo) => boolean): Promise<void>;
}

interface StoredCopy extends LocalBodyInfo {
  /** The content and its base have changed places. */
  isSwapped?: boolean;
}

/** Beyond this number, the oldest copies without unsynced edits are deleted. */
const MOST_SAVED_BODIES = 40;

const database = createLocalDatabase('tarvexbrd-boards', (created) => {
  created.createObjectStore('marks', { keyPath: ['userId', 'boardId', 'canvasId'] });
  created.createObjectStore('contents');
});

function createLocalBodies(): LocalBodies {
  const write = (work: (copies: IDBObjectStore, contents: IDBObjectStore) => void) =>
    database.write(['marks', 'contents'], work);

  const removeSynced: LocalBodies['removeSynced'] = (isMeant = () => true) =>
    database.writeOnce(['marks', 'contents'], (copies, contents) => {
      copies.getAll().onsuccess = ({ target }) => {
        for (const copy of (target as IDBRequest<StoredCopy[]>).result) {
          if (copy.unsaved || !isMeant(copy)) continue;
          copies.delete(keyOf(copy));
          contents.delete(placesOf(copy).content);
        }
      };
    });

  cleanUpWhenFull(() => removeSynced());

  return {
    async save(copy, content, base = null, isBaseStored = false) {
      const keep = (keptBase: BoardContent | null) =>
        write((copies, contents) => {
          copies.get(keyOf(copy)).onsuccess = ({ target }) => {
            const stored = (target as IDBRequest<StoredCopy | undefined>).result;
            // With two quick edits, the second save finds the content of the first one, which the server doesn't have.
            const swaps = Boolean(stored && !stored.unsaved && keptBase && isBaseStored);
            const next = { ...copy, isSwapped: Boolean(stored?.isSwapped) !== swaps };
            const places = placesOf(next);
            copies.put(next);
            contents.put(content, places.content);
            if (keptBase && !swaps) contents.put(keptBase, places.base);
            else if (!copy.unsaved) contents.delete(places.base);
          };
        });
      try {
        await keep(base);
      } catch (error) {
        if (!isStorageFullError(error)) throw error;
        // Edits can be merged without their base.
        await keep(null);
      }
    },
    update: (copy) =>
      write((copies, contents) => {
        // In the same transaction, so that a copy that is being edited again is never deleted.
        copies.getAll(copiesOfUser(copy.userId)).onsuccess = ({ target }) => {
          const all = (target as IDBRequest<StoredCopy[]>).result;
          const stored = all.find((one) => String(keyOf(one)) === String(keyOf(copy)));
          const next = { ...copy, isSwapped: stored?.isSwapped ?? false };
          copies.put(next);
          if (!copy.unsaved) contents.delete(placesOf(next).base);
          for (const one of surplusOf([...all.filter((other) => other !== stored), next])) {
            copies.delete(keyOf(one));
            contents.delete(placesOf(one).content);
          }
        };
      }),
    async read(key) {
      const [copy, first, second] = await database.read(['marks', 'contents'], (copies, contents) =>
        Promise.all([
          answerOf<StoredCopy | undefined>(copies.get(keyOf(key))),
          answerOf<BoardContent | undefined>(contents.get(keyOf(key))),
          answerOf<BoardContent | undefined>(contents.get(secondKeyOf(key))),
        ]),
      );
      const [content, base = null] = copy?.isSwapped ? [second, first] : [first, second];
      return copy && content ? { copy, content, base } : null;
    },
    list: (userId) => database.read(['marks'], (copies) => answerOf(copies.getAll(copiesOfUser(userId)))),
    remove: (key) =>
      write((copies, contents) => {
        copies.delete(keyOf(key));
        contents.delete(keyOf(key));
        contents.delete(secondKeyOf(key));
      }),
    removeSynced,
  };
}

function keyOf({ userId, boardId, canvasId }: BodyKey): [string, string, string] {
  return [userId, boardId, canvasId];
}

function secondKeyOf(key: BodyKey): string[] {
  return [...keyOf(key), 'base'];
}

function placesOf(copy: StoredCopy): { content: string[]; base: string[] } {
  const [first, second] = [keyOf(copy), secondKeyOf(copy)];
  return copy.isSwapped ? { content: second, base: first } : { content: first, base: second };
}

function copiesOfUser(userId: string): IDBKeyRange {
  return IDBKeyRange.bound([userId], [userId, []]);
}

function surplusOf(copies: readonly StoredCopy[]): StoredCopy[] {
  const saved = copies.filter(({ unsaved }) => !unsaved);
  return saved.sort((a, b) => b.keptAt - a.keptAt).slice(MOST_SAVED_BODIES);
}

export const localBodies = createLocalBodies();
