import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../../bridge/account.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { createSheets } from './index.ts';

beforeEach(() => {
  vi.useFakeTimers();
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
});
afterEach(() => {
  vi.useRealTimers();
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

test('sends a sheet that is too large only once, and lets others edit it after a pause', async () => {
  const snapshot = { sheetOrder: [], sheets: {} };
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, updatedAt: null, snapshot };
  const server = { saves: 0, isLocked: false };
  const invoke = async (channel: string) => {
    if (channel === 'sheets:acquire-edit') server.isLocked = true;
    if (channel === 'sheets:release-edit') server.isLocked = false;
    if (channel !== 'sheets:save') return { success: true, granted: true, locked: false, error: null, sheet };
    server.saves += 1;
    return { success: false, error: 'sheet_too_large' };
  };
  const drafts = createDrafts('sheet', {
    read: async () => undefined,
    write: async () => {},
    remove: async () => {},
    removeAllOf: async () => {},
  });
  const { session, store } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts });
  const stop = session.watch();
  await session.openDocument('s');
  session.change({ sheetOrder: ['large'], sheets: {} });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server).toEqual({ saves: 1, isLocked: true });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(server).toEqual({ saves: 1, isLocked: false });
  expect(store.getState().contentSaveError).toBe('sheet_too_large');
  stop();
});
