// @vitest-environment jsdom
import { afterEach, expect, it, vi } from 'vitest';
import { setCurrentAccount } from '../../../bridge/account.ts';
import { failureOfSource, sourceFor } from './sourcePicture.ts';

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
});
