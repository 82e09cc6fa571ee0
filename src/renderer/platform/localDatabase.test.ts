import { afterEach, expect, test, vi } from 'vitest';
import { cleanUpWhenFull, createLocalDatabase } from './localDatabase.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A database on a disk without free space. */
function stubFullDisk() {
  const disk = { isFull: true };
  const database = {
    transaction() {
      const transaction = {
        error: new DOMException('full', 'QuotaExceededError'),
        objectStore: () => ({}),
        oncomplete() {},
        onabort() {},
      };
      setTimeout(() => (disk.isFull ? transaction.onabort() : transaction.oncomplete()));
      return transaction;
    },
  };
  vi.stubGlobal('indexedDB', {
    open() {
      const request = { result: database, onsuccess() {} };
      setTimeout(() => request.onsuccess());
      return request;
    },
  });
  return disk;
}

test('makes room on a full disk, and writes again', async () => {
  const disk = stubFullDisk();
  const drafts = createLocalDatabase('drafts', () => {});
  await expect(drafts.write(['drafts'], () => {})).rejects.toThrow('full');
  cleanUpWhenFull(async () => {
    disk.isFull = false;
  });
  await drafts.write(['drafts'], () => {});
});
