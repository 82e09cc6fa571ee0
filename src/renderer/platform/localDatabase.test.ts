import { afterEach, expect, test, vi } from 'vitest';
import { cleanUpWhenFull, createLocalDatabase } from './localDatabase.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * A database on a disk without free space. If the browser closes it, its transactions neither complete nor abort, as in
 * Chromium.
 */
function stubFullDisk({ closes = false } = {}) {
  const disk = { isFull: true };
  const database = Object.assign(new EventTarget(), {
    transaction() {
      const transaction = {
        error: new DOMException('full', 'QuotaExceededError'),
        objectStore: () => ({}),
        oncomplete() {},
        onabort() {},
      };
      setTimeout(() => {
        if (!disk.isFull) transaction.oncomplete();
        else if (closes) database.dispatchEvent(new Event('close'));
        else transaction.onabort();
      });
      return transaction;
    },
  });
  vi.stubGlobal('indexedDB', {
    open() {
      const request = { result: database, onsuccess() {} };
      setTimeout(() => request.onsuccess());
      return request;
    },
  });
  return disk;
}

test.each([{ closes: false }, { closes: true }])('makes room on a full disk, and writes again (%o)', async (disk) => {
  const state = stubFullDisk(disk);
  const drafts = createLocalDatabase('drafts', () => {});
  let canMakeRoom = false;
  cleanUpWhenFull(async () => {
    await drafts.writeOnce(['drafts'], () => {}).catch(() => {});
    state.isFull = !canMakeRoom;
  });
  await expect(drafts.write(['drafts'], () => {})).rejects.toThrow(DOMException);
  canMakeRoom = true;
  await drafts.write(['drafts'], () => {});
});
