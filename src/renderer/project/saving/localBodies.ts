/**
 * Copies of board contents on this computer. Every edit is saved here before it is sent, and boards can be opened offline.
 * Copies with unsynced edits are never deleted automatically, not even when signing out.
 */
import type { BoardContent } from '../../../shared/board/model.ts';
import { answerOf, createLocalDatabase } from '../../platform/localDatabase.ts';
import type { BodyFingerprint } from './bodyFingerprints.ts';

export interface BodyKey {
  userId: string;
  boardId: string;
  canvasId: string;
}

/** Describes a copy. It is stored apart from the content, so that listing copies is fast. */
export interface LocalBodyInfo extends BodyKey {
  /** The name and folder of the row, in case it is deleted on the server. */
  name: string;
  projectId: string;
  /** The name of the board within its project. */
  canvasName?: string;
  /** The server revision on which the copy is based; null if the server never had the board. */
  revision: number | null;
  lifecycleVersion: number | null;
  /** The server's content at that revision, and everything sent since without a response. */
  ancestors: readonly BodyFingerprint[];
  /** It has edits that the server doesn't have yet. */
  unsaved: boolean;
  keptAt: number;
}

export interface LocalBodies {
  keep(mark: LocalBodyInfo, content: BoardContent): Promise<void>;
  /** Updates the description without the content. */
  mark(mark: LocalBodyInfo): Promise<void>;
  read(key: BodyKey): Promise<{ mark: LocalBodyInfo; content: BoardContent } | null>;
  /** The descriptions of all copies of the account. */
  marks(userId: string): Promise<LocalBodyInfo[]>;
  drop(key: BodyKey): Promise<void>;
  /** Deletes copies without unsynced edits. They only make opening faster. */
  forgetSaved(isMeant?: (mark: LocalBodyInfo) => boolean): Promise<void>;
}

/** Beyond this number, the oldest copies without unsynced edits are deleted. */
const MOST_SAVED_BODIES = 40;

const database = createLocalDatabase('tarvexbrd-boards', (created) => {
  created.createObjectStore('marks', { keyPath: ['userId', 'boardId', 'canvasId'] });
  created.createObjectStore('contents');
});

function createLocalBodies(): LocalBodies {
  const write = (work: (marks: IDBObjectStore, contents: IDBObjectStore) => void) =>
    database.write(['marks', 'contents'], work);

  const forgetSaved: LocalBodies['forgetSaved'] = (isMeant = () => true) =>
    write((marks, contents) => {
      marks.getAll().onsuccess = ({ target }) => {
        for (const mark of (target as IDBRequest<LocalBodyInfo[]>).result) {
          if (mark.unsaved || !isMeant(mark)) continue;
          marks.delete(keyOf(mark));
          contents.delete(keyOf(mark));
        }
      };
    });

  return {
    async keep(mark, content) {
      const keep = () =>
        write((marks, contents) => {
          marks.put(mark);
          contents.put(content, keyOf(mark));
        });
      try {
        await keep();
      } catch (error) {
        if ((error as DOMException | null)?.name !== 'QuotaExceededError') throw error;
        // Make room: copies without unsynced edits can be read from the server again.
        await forgetSaved();
        await keep();
      }
    },
    mark: (mark) =>
      write((marks, contents) => {
        marks.put(mark);
        // In the same transaction, so that a copy that is being edited again is never deleted.
        marks.getAll(marksOfUser(mark.userId)).onsuccess = ({ target }) => {
          for (const key of surplusOf((target as IDBRequest<LocalBodyInfo[]>).result).map(keyOf)) {
            marks.delete(key);
            contents.delete(key);
          }
        };
      }),
    async read(key) {
      const [mark, content] = await database.read(['marks', 'contents'], (marks, contents) =>
        Promise.all([
          answerOf<LocalBodyInfo | undefined>(marks.get(keyOf(key))),
          answerOf<BoardContent | undefined>(contents.get(keyOf(key))),
        ]),
      );
      return mark && content ? { mark, content } : null;
    },
    marks: (userId) => database.read(['marks'], (marks) => answerOf(marks.getAll(marksOfUser(userId)))),
    drop: (key) =>
      write((marks, contents) => {
        marks.delete(keyOf(key));
        contents.delete(keyOf(key));
      }),
    forgetSaved,
  };
}

function keyOf({ userId, boardId, canvasId }: BodyKey): [string, string, string] {
  return [userId, boardId, canvasId];
}

function marksOfUser(userId: string): IDBKeyRange {
  return IDBKeyRange.bound([userId], [userId, []]);
}

function surplusOf(marks: readonly LocalBodyInfo[]): LocalBodyInfo[] {
  const saved = marks.filter(({ unsaved }) => !unsaved);
  return saved.sort((a, b) => b.keptAt - a.keptAt).slice(MOST_SAVED_BODIES);
}

export const localBodies = createLocalBodies();
