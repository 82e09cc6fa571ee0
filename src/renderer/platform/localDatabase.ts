/** Each deletes data that can be read from the server again. */
const cleanups = new Set<() => Promise<unknown>>();
let running: Promise<unknown> | null = null;

/** The cleanup runs when a write of any local database fails because the disk is full. The write is then repeated. */
export function cleanUpWhenFull(cleanup: () => Promise<unknown>): void {
  cleanups.add(cleanup);
}

function makeRoom(): Promise<unknown> {
  running ??= Promise.allSettled([...cleanups].map((cleanup) => cleanup())).finally(() => {
    running = null;
  });
  return running;
}

/** An IndexedDB database that is opened on first use. */
export function createLocalDatabase(name: string, create: (database: IDBDatabase) => void) {
  let opening: Promise<IDBDatabase> | null = null;

  function open(): Promise<IDBDatabase> {
    const request = () => {
      const openRequest = indexedDB.open(name, 1);
      openRequest.onupgradeneeded = () => create(openRequest.result);
      return answerOf(openRequest).then((database) => {
        // The browser closes the database after a disk error. The next call opens it again.
        database.onclose = () => {
          opening = null;
        };
        return database;
      });
    };
    opening ??= request().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  }

  async function writeOnce(stores: string[], work: (...stores: IDBObjectStore[]) => void): Promise<void> {
    const database = await open();
    const transaction = database.transaction(stores, 'readwrite', { durability: 'strict' });
    const written = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error);
    });
    work(...stores.map((store) => transaction.objectStore(store)));
    await whileOpen(database, written);
  }

  return {
    /** Reads in one transaction, so that all results are from the same moment. */
    async read<Answer>(stores: string[], ask: (...stores: IDBObjectStore[]) => Promise<Answer>): Promise<Answer> {
      const database = await open();
      const transaction = database.transaction(stores);
      return whileOpen(database, ask(...stores.map((store) => transaction.objectStore(store))));
    },
    /**
     * Resolves when the data is on the disk, so that it survives a crash of the program. `work` runs again if the disk was
     * full.
     */
    async write(stores: string[], work: (...stores: IDBObjectStore[]) => void): Promise<void> {
      try {
        await writeOnce(stores, work);
      } catch (error) {
        if (!isStorageFullError(error)) throw error;
        await makeRoom();
        await writeOnce(stores, work);
      }
    },
    /** For cleanups, which must not wait for themselves if the disk is full. */
    writeOnce,
  };
}

/**
 * Rejects if the browser closes the database before `work` has finished. After a failed write on a full disk, Chromium
 * closes all databases, and their open transactions may then neither complete nor abort.
 */
function whileOpen<Result>(database: IDBDatabase, work: Promise<Result>): Promise<Result> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(new DOMException('The browser has closed the database.', 'UnknownError'));
    database.addEventListener('close', fail);
    work.then(resolve, reject).finally(() => database.removeEventListener('close', fail));
  });
}

/**
 * Returns whether a write may have failed because the disk is full. Chromium then reports `DataError` for large values and
 * `UnknownError` for small ones.
 */
export function isStorageFullError(error: unknown): boolean {
  return ['QuotaExceededError', 'DataError', 'UnknownError'].includes((error as DOMException | null)?.name ?? '');
}

export function answerOf<Answer>(request: IDBRequest<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
