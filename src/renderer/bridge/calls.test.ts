import { afterEach, expect, test, vi } from 'vitest';
import { captureAccountScope, isAccountScopeCurrent, setCurrentAccount } from './account.ts';
import { BRIDGE_MISSING, expectedUserIdFor, hasDesktopBridge, invokeMain, onMainEvent } from './index.ts';

afterEach(() => {
  globalThis.tarvexbrdBridge = undefined;
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

test('without the desktop bridge, calls are rejected and events never arrive, but nothing throws', async () => {
  expect(hasDesktopBridge()).toBe(false);
  await expect(invokeMain('app:get-version')).rejects.toThrow(BRIDGE_MISSING);
  expect(() => onMainEvent('app:update-state-changed', () => {})()).not.toThrow();
});

test('passes the argument to the bridge unchanged, and throws at once for a forbidden channel', async () => {
  const invoke = vi.fn((channel: string) => {
    if (channel.startsWith('admin:')) throw new Error(`[renderer-bridge] channel not allowed: ${channel}`);
    return Promise.resolve({ ok: true });
  });
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  await invokeMain('app:startup-mark', { name: 'homeListReady' });
  await invokeMain('app:get-version');
  expect(invoke.mock.calls).toEqual([['app:startup-mark', { name: 'homeListReady' }], ['app:get-version']]);
  expect(() => invokeMain('admin:list-users' as 'app:get-version')).toThrow('channel not allowed');
});

test('a scope is outdated after a change of user, but not after the same user signs in again', () => {
  setCurrentAccount({ userId: 'user-a', sessionIncarnation: 1 });
  const scope = captureAccountScope();
  setCurrentAccount({ userId: 'user-a', sessionIncarnation: 2 });
  expect(isAccountScopeCurrent(scope)).toBe(true);

  setCurrentAccount({ userId: 'user-b', sessionIncarnation: 3 });
  setCurrentAccount({ userId: 'user-a', sessionIncarnation: 4 });
  expect(isAccountScopeCurrent(scope)).toBe(false);
  expect(expectedUserIdFor(undefined, scope)).toBe('user-a');
});
