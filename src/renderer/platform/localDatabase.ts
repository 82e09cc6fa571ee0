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

  return {
    /** Reads in one transaction, so that all results are from the same moment. */
    async read<Answer>(stores: string[], ask: (...stores: IDBObjectStore[]) => Promise<Answer>): Promise<Answer> {
      const transaction = (await open()).transaction(stores);
      return ask(...stores.map((store) => transaction.objectStore(store)));
    },
    /** Resolves when the data is on the disk, so that it survives a crash of the program. */
    async write(stores: string[], work: (...stores: IDBObjectStore[]) => void): Promise<void> {
      const transaction = (await open()).transaction(stores, 'readwrite', { durability: 'strict' });
      work(...stores.map((store) => transaction.objectStore(store)));
      await new Promise<void>((resolve, reject) => {
        transaction.oncomplete = () => resolve();
        transaction.onabort = () => reject(transaction.error);
      });
    },
  };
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
