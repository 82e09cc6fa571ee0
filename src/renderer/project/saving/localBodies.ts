/**
 * Board bodies on this computer: each edit stands here before it travels, and a board that was open once can be opened
 * again without a connection. What the server has not taken yet is never thrown away, also not by signing out.
 */
import type { BoardContent } from '../../../shared/board/model.ts';
import { answerOf, createLocalDatabase } from '../../platform/localDatabase.ts';
import type { BodyFingerprint } from './bodyFingerprints.ts';

export interface BodyKey {
  userId: string;
  boardId: string;
  canvasId: string;
}

/** All about a kept body but its content. */
export interface LocalBodyInfo extends BodyKey {
  /** What the row was called and which folder it lay in, for a row that no list names any more. */
  name: string;
  projectId: string;
  /** What the board is called within its project. */
  canvasName?: string;
  /** The server's revision that the body grew out of; null when the server never had it. */
  revision: number | null;
  lifecycleVersion: number | null;
  /** What the server held then, and whatever was sent since without an answer. */
  ancestors: readonly BodyFingerprint[];
  /** The server has not taken it yet. */
  unsaved: boolean;
  keptAt: number;
}

export interface LocalBodies {
  keep(mark: LocalBodyInfo, content: BoardContent): Promise<void>;
  /** The content stays as it is. */
  mark(mark: LocalBodyInfo): Promise<void>;
  read(key: BodyKey): Promise<{ mark: LocalBodyInfo; content: BoardContent } | null>;
  /** Everything that this computer keeps for the account. */
  marks(userId: string): Promise<LocalBodyInfo[]>;
  drop(key: BodyKey): Promise<void>;
  /** They only spare a wait for the server. */
  forgetSaved(isMeant?: (mark: LocalBodyInfo) => boolean): Promise<void>;
}

/** Saved bodies beyond these go, the oldest first. */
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
        // They take the room of what nobody else has.
        await forgetSaved();
        await keep();
      }
    },
    mark: (mark) =>
      write((marks, contents) => {
        marks.put(mark);
        // In the same step, so that a body that is being edited again is never taken for a saved one.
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
