// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { setCurrentAccount } from '../../../bridge/account.ts';
import { startTexts } from '../../../locales/index.ts';
import { storePicture } from '../../run/storePicture.ts';
import { failureOfSource, sourceFailureText, sourceFor } from './sourcePicture.ts';

afterEach(() => {
  globalThis.tarvexbrdBridge = undefined;
});

it('uses a chosen file only after it was uploaded', async () => {
  const invoke = vi.fn(async (_channel: string, _request: unknown) => ({ ok: true }));
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  const source = { assetId: 'asset', name: 'Oak', boardId: null, nodeId: null };
  expect(await sourceFor(source, 'board', 'tiles')).toBe('asset');
  expect(invoke.mock.lastCall?.[1]).toMatchObject({ expectedUserId: 'user', assetId: 'asset' });

  invoke.mockRejectedValue(new Error('asset_background_upload_failed'));
  const failure = await sourceFor(source, 'board', 'tiles').catch(failureOfSource);
  expect(failure).toBe('notUploaded');
  invoke.mockRejectedValue(new Error('ENOSPC'));
  expect(await sourceFor(source, 'board', 'tiles').catch(failureOfSource)).toBe('diskFull');
});

it.each([
  ['asset_upload_begin_failed', /internet connection/],
  ['team_storage_quota_exceeded', /storage is full/],
  ['auth_session_expired', /Sign in again/],
  ['remote_unavailable', /Can’t reach the server/],
])('does not blame the picture if a mask can’t be stored because of %s', async (code, expected) => {
  await startTexts({ value: () => 'en', subscribe: () => {} }, ['activity', 'aiTools', 'canvas']);
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  globalThis.tarvexbrdBridge = { invoke: vi.fn().mockRejectedValue(new Error(code)), flags: {} } as never;
  // Node doesn't have this method yet.
  Object.assign(Uint8Array.prototype, { toBase64: () => '' });
  const mask = new Blob([new Uint8Array([0x89, 0x50, 0x4e, 0x47])], { type: 'image/png' });
  const text = await storePicture(mask, { boardId: null, feature: 'erase' }).catch(sourceFailureText);
  expect(text).toMatch(expected);
});
