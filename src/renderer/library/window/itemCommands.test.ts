// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import {
  finishRemovals,
  keepRemovedItem,
  moveLooseItems,
  removeFolder,
  removeItems,
  saveItem,
  undoLastRemoval,
} from './itemCommands.ts';
import { removals } from './libraryStore.ts';

const stored = new Map<string, string>();
const asked: string[] = [];
const send = vi.fn();

beforeEach(() => {
  stored.clear();
  asked.length = 0;
  for (const name of ['chair', 'lamp']) stored.set(`old ${name}`, name);
  send.mockClear();
  vi.stubGlobal('tarvexbrdBridge', {
    send,
    invoke: async (channel: string, request: string & { item: { id: string; assetId: string } }) => {
      asked.push(channel);
      if (channel === 'library:delete-item' || channel === 'library:delete-folder') return stored.delete(request);
      const { id, assetId } = request.item;
      if ([...stored.values()].includes(assetId)) return { success: false, duplicate: true };
      stored.set(id, assetId);
      return { success: true };
    },
  });
});

const add = (assetId: string) => saveItem({ item: { id: `new ${assetId}`, name: assetId, assetId } } as never);

test('keeps an item that is added again before its removal is carried out', async () => {
  removeItems([{ id: 'old chair', assetId: 'chair' }]);
  removeItems([{ id: 'old lamp', assetId: 'lamp' }]);
  expect(await add('chair')).toEqual({ success: true });
  finishRemovals();
  await vi.waitFor(() => expect([...stored.keys()]).toEqual(['new chair']));
  expect(asked.filter((channel) => channel === 'library:delete-item')).toHaveLength(2);
});

test('deletes all removed items except one that was added again from a board', async () => {
  removeItems([...stored].map(([id, assetId]) => ({ id, assetId })));
  keepRemovedItem('chair');
  expect([...removals.getState().ids]).toEqual(['old lamp']);
  finishRemovals();
  await vi.waitFor(() => expect([...stored.keys()]).toEqual(['old chair']));
});

test('leaves other removals undoable when a duplicate is added', async () => {
  removeItems([{ id: 'old lamp', assetId: 'lamp' }]);
  expect(await add('chair')).toEqual({ success: false, duplicate: true });
  expect([...stored.keys()]).toEqual(['old chair', 'old lamp']);
});

test('deletes a folder only after the time to undo it', async () => {
  stored.set('floors', 'folder');
  removeFolder({ id: 'floors', name: 'Floors' });
  expect([...removals.getState().ids]).toContain('floors');
  expect(stored.has('floors')).toBe(true);
  expect(send).toHaveBeenLastCalledWith('library:pending-changes', { isPending: true });
  finishRemovals();
  await vi.waitFor(() => expect(send).toHaveBeenLastCalledWith('library:pending-changes', { isPending: false }));
  expect(stored.has('floors')).toBe(false);
});

test('restores removed items one removal at a time', async () => {
  removeItems([{ id: 'old chair', assetId: 'chair' }]);
  removeItems([{ id: 'old lamp', assetId: 'lamp' }]);
  expect(undoLastRemoval()).toBe(true);
  expect([...stored.keys()].map((id) => removals.getState().ids.has(id))).toEqual([true, false]);
  expect([undoLastRemoval(), undoLastRemoval()]).toEqual([true, false]);
  finishRemovals();
  expect(asked).toEqual([]);
});

test('moves files that are added again to the open folder, unless they are in another one', async () => {
  const items = [
    { id: 'old chair', assetId: 'chair', folderId: null },
    { id: 'old lamp', assetId: 'lamp', folderId: 'lights' },
    { id: 'old sofa', assetId: 'sofa', folderId: null },
  ];
  const invoke = vi.fn(async () => ({ items }));
  vi.stubGlobal('tarvexbrdBridge', { send, invoke });
  expect(await moveLooseItems(new Set(['chair', 'lamp']), 'floors')).toBe(true);
  const moves = invoke.mock.calls.slice(1);
  expect(moves).toEqual([['library:move-item', { itemId: 'old chair', folderId: 'floors' }]]);
});
