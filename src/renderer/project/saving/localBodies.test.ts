import { expect, onTestFinished, test, vi } from 'vitest';
import { type LocalBodyInfo, localBodies } from './localBodies.ts';
import { textBoard } from './testRow.ts';

function stubDatabase(): void {
  const records = new Map<string, unknown>();
  const openStore = (name: string) => {
    const placeOf = (key: unknown) => `${name} ${key}`;
    return {
      get(key: unknown) {
        const request = { result: undefined as unknown, onsuccess: (_event: object) => {} };
        queueMicrotask(() => {
          request.result = records.get(placeOf(key));
          request.onsuccess({ target: request });
        });
        return request;
      },
      put: (value: LocalBodyInfo, key = [value.userId, value.boardId, value.canvasId]) =>
        void records.set(placeOf(key), value),
      delete: (key: unknown) => void records.delete(placeOf(key)),
    };
  };
  const transaction = () => {
    const opened = { objectStore: openStore, oncomplete() {} };
    setTimeout(() => opened.oncomplete());
    return opened;
  };
  const open = () => {
    const request = { result: Object.assign(new EventTarget(), { transaction }), onsuccess() {} };
    queueMicrotask(() => request.onsuccess());
    return request;
  };
  vi.stubGlobal('indexedDB', { open });
  onTestFinished(() => void vi.unstubAllGlobals());
}

test('keeps the content of the server if the next edit is saved before the first one is on the disk', async () => {
  stubDatabase();
  const key = { userId: 'u', boardId: 'b', canvasId: 'c' } as LocalBodyInfo;
  const [stored, ...edited] = [textBoard('sofa'), textBoard('sofa', 'rug'), textBoard('sofa', 'rug', 'lamp')];
  await localBodies.save({ ...key, unsaved: false }, stored);
  await Promise.all(edited.map((content) => localBodies.save({ ...key, unsaved: true }, content, stored, true)));
  expect(await localBodies.read(key)).toMatchObject({ content: edited[1], base: stored });
});
