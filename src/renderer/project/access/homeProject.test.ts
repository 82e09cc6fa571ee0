/*
 * Runs the home project lookup against an in-memory localStorage and a fake bridge. The first call
 * stores the hidden id that the bridge reports, and later calls stop at that stored id.
 */
import { expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../bridge/account.ts';
import { findHomeProjectAmong, isHomeProject } from './homeProject.ts';

test('finds the home project that was created on another computer, and asks for it only once', async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  const invoke = vi.fn(async () => ({ success: true, boardIds: ['board_trashed'], hiddenBoardIds: ['board_home'] }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  // Must come before the lookup, which returns early without a user id and builds the storage key
  // from it.
  setCurrentAccount({ userId: 'designer', sessionIncarnation: 1 });

  await findHomeProjectAmong(['board_trashed', 'board_home']);
  expect(isHomeProject('board_home')).toBe(true);
  await findHomeProjectAmong(['board_lost']);
  expect(invoke).toHaveBeenCalledOnce();
});
