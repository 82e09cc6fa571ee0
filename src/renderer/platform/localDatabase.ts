/** A database that this computer keeps for the window, opened when it is first needed. */
export function createLocalDatabase(name: string, create: (database: IDBDatabase) => void) {
  let opening: Promise<IDBDatabase> | null = null;

  function open(): Promise<IDBDatabase> {
    const request = () => {
      const asked = indexedDB.open(name, 1);
      asked.onupgradeneeded = () => create(asked.result);
      return answerOf(asked).then((database) => {
        // The browser closes it after a fault of the disk; nothing could be kept from then on.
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
    /** What is asked for together stands as it was at one moment. */
    async read<Answer>(stores: string[], ask: (...stores: IDBObjectStore[]) => Promise<Answer>): Promise<Answer> {
      const transaction = (await open()).transaction(stores);
      return ask(...stores.map((store) => transaction.objectStore(store)));
    },
    /** Resolves when the work has reached the disk: a killed program must not lose it. */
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

export function answerOf<Answer>(request: IDBRequest<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
