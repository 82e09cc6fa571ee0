/**
 * Unsynced work on documents, persisted on this computer until the server has it. Only the account that wrote a draft can
 * read it, and finds it again after it has signed out and in.
 */
import { pause } from '../../../shared/async/pause.ts';
import type { AccountCleanup } from '../../../shared/channels/auth.ts';
import { parsedJson, textOf } from '../../../shared/records/looseValues.ts';
import {
  type AccountScope,
  captureAccountScope,
  currentExpectedUserId,
  isAccountScopeCurrent,
} from '../../bridge/index.ts';
import { type DraftDatabase, type DraftKey, draftDatabase } from './draftDatabase.ts';

/** The draft of one document, for the account that was signed in when it was opened. The content is JSON. */
export interface Draft {
  /** Returns null if there is none. The caller has to validate the content: an older release may have written it. */
  read(): Promise<unknown>;
  /**
   * Returns true once the content is on the disk, so wait for it before telling the user that the work is safe. Returns
   * false if the storage is full or broken; the content is then kept in memory until the window closes.
   */
  write(content: unknown): Promise<boolean>;
  /** Call it once the server has the content. */
  remove(): Promise<void>;
}

const SENDING_CHECK_MS = 100;

export type Drafts = ReturnType<typeof createDrafts>;

/** `kind` separates the documents of one feature from those of the others, for example "page". */
export function createDrafts(kind: string, database: DraftDatabase = draftDatabase) {
  const inMemory = new Map<string, unknown>();
  /** All windows share these locks, and the browser releases those of a closed window. */
  const lockOf = (documentId: string) => `draft ${kind} ${documentId}`;

  /** Returns whether a window has the document open. */
  async function isHeld(documentId: string): Promise<boolean> {
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name, mode }) => name === lockOf(documentId) && mode === 'shared');
  }

  return {
    /** Call it while the document is open, so that no other window sends its draft. Returns the function that ends it. */
    hold(documentId: string): () => void {
      const { promise, resolve } = Promise.withResolvers<void>();
      navigator.locks
        .request(lockOf(documentId), { mode: 'shared' }, () => promise)
        .catch(() => {
          // The window is closing.
        });
      return resolve;
    },
    isHeld,
    /** Runs the task unless the document is open in a window. Waits for a window that is only sending the draft. */
    async unlessHeld(documentId: string, task: () => Promise<unknown>): Promise<void> {
      const name = lockOf(documentId);
      for (;;) {
        const hasRun = await navigator.locks.request(name, { ifAvailable: true }, async (lock) => {
          if (lock) await task();
          return lock !== null;
        });
        if (hasRun) return;
        if (await isHeld(documentId)) return;
        await pause(SENDING_CHECK_MS);
      }
    },
    of(documentId: string, account: AccountScope = captureAccountScope()): Draft {
      const key: DraftKey = [account.userId ?? '', kind, documentId];
      const memoryKey = key.join(' ');
      // A late write would otherwise restore a draft of an account that was deleted meanwhile.
      const canWrite = () => account.userId !== null && isAccountScopeCurrent(account);

      return {
        async read() {
          if (!canWrite()) return null;
          const stored = textOf(await database.read(key).catch(() => null));
          const content = inMemory.get(memoryKey) ?? parsedJson(stored) ?? null;
          return isAccountScopeCurrent(account) ? content : null;
        },
        async write(content) {
          if (!canWrite()) return false;
          try {
            // As text: copying a long document object by object would block the window for much longer.
            await database.write(key, JSON.stringify(content));
            inMemory.delete(memoryKey);
            return true;
          } catch (error) {
            if (!inMemory.has(memoryKey)) console.warn('[drafts] a draft could not be written:', error);
            inMemory.set(memoryKey, content);
            return false;
          }
        },
        async remove() {
          try {
            await database.remove(key);
          } catch (error) {
            // The draft stays for now. When the document is opened again, the draft is compared with the server's
            // content and removed.
            console.warn('[drafts] a draft could not be removed:', error);
          }
          inMemory.delete(memoryKey);
        },
      };
    },
  };
}

/**
 * Removes drafts only if their account was deleted. After a sign-out they stay, because the user continues with them
 * later.
 */
export async function removeDraftsOfDeletedAccount({ reason }: AccountCleanup): Promise<void> {
  const userId = currentExpectedUserId();
  if (reason === 'account-deleted' && userId) await draftDatabase.removeAllOf(userId);
}
