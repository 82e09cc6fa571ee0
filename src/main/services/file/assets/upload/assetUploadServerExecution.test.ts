import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { createAssetUploadRecoveryJournal } from './assetUploadRecoveryJournal.ts';
import { createAssetUploadServerExecution } from './assetUploadServerExecution.ts';
import { finishInterruptedUploads, uploadNeededImage } from './interruptedUploads.ts';

const ID = '22222222-2222-4222-8222-222222222222';
const scope = { userId: '11111111-1111-4111-8111-111111111111', generation: 1 };
const buffer = Buffer.from('a tile pattern');
const assetId = createHash('sha256').update(buffer).digest('hex');
const asset = { expectedUserId: scope.userId, expectedAccountScope: scope, assetId, mimeType: 'image/png' };

function createExecutions(begin: () => Promise<never>) {
  const userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'asset-upload-'));
  onTestFinished(() => fs.rmSync(userDataDir, { recursive: true }));
  const journal = createAssetUploadRecoveryJournal({ userDataDir });
  const start = ({ isSessionUsable }: { isSessionUsable: boolean }) =>
    createAssetUploadServerExecution({
      env: { ASSET_UPLOAD_SERVER_CUTOVER_ENABLED: '1' },
      authSessionProvider: { isCurrentSessionUsable: () => isSessionUsable, isAccountScopeCurrent: () => true },
      journal,
      loadBuffer: async () => buffer,
      leaseClient: {
        acquireWriteLease: async ({ operation }) => ({
          operation,
          replayed: false,
          releaseCapability: 'c'.repeat(88),
          expiresAt: new Date(Date.now() + 60_000).toISOString(),
        }),
        releaseWriteLease: async ({ operation }) => ({ operation, released: true, replayed: false }),
      },
      uploadClient: { begin, put: vi.fn(), finalize: vi.fn() },
    });
  return { journal, start };
}

it('sends an image after the next start if the session had expired offline when it was made', async () => {
  const begin = vi.fn(async () => ({ existingAsset: true, uploadId: ID, assetId, assetObjectId: ID }) as never);
  const { journal, start } = createExecutions(begin);
  const offline = start({ isSessionUsable: false });
  for (const _attempt of ['first', 'repeated']) {
    const refused = { code: 'asset_upload_server_account_changed' };
    await expect(offline.upload({ ...asset, fileExt: 'png', buffer })).rejects.toMatchObject(refused);
  }
  expect(begin).not.toHaveBeenCalled();

  const online = start({ isSessionUsable: true });
  expect(await finishInterruptedUploads(scope, { journal, ...online })).toEqual({
    finished: 1,
    pending: 0,
    refused: 0,
  });
  expect(begin).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ checksumSha256: assetId }));
});

it.each([
  ['asset_upload_server_already_running', 0],
  ['asset_write_account_changed', 0],
  ['quota_exceeded', 1],
])('counts only refusals of the server, which delay the next attempt: %s', async (code, refused) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const record = { userId: scope.userId, assetId, writeId: ID, state: 'prepared', sizeBytes: 1 };
  const journal = { list: async () => [record] as never, createPrepared: vi.fn() };
  const settle = () => Promise.reject(codedError(code));
  expect(await finishInterruptedUploads(scope, { journal, settle })).toEqual({ finished: 0, pending: 1, refused });
});

it.each([
  ['the server refuses it', 'personal_storage_quota_exceeded'],
  ['the account changes during the attempt', 'asset_upload_server_account_changed'],
])('keeps an interrupted image, which only exists on this computer, if %s', async (_case, code) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const image = { assetId, sizeBytes: buffer.length, mimeType: 'image/png', fileExt: 'png' };
  let records: object[] = [{ ...image, userId: scope.userId, writeId: ID, state: 'prepared' }];
  const journal = {
    list: async () => records as never,
    createPrepared: async (record: object) => records.push(record) as never,
  };
  const settle = () => {
    // The attempt ends the record.
    records = [];
    return Promise.reject(codedError(code));
  };
  await finishInterruptedUploads(scope, { journal, settle });
  expect(records).toEqual([expect.objectContaining({ ...image, state: 'prepared' })]);
});

it.each([
  ['damaged', Buffer.from('a tile pattexx')],
  ['empty', Buffer.alloc(0)],
])('gives up an interrupted image whose local file is %s, instead of trying again forever', async (_state, bytes) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const record = { assetId, sizeBytes: buffer.length, mimeType: 'image/png', fileExt: 'png', writeId: ID };
  let records: object[] = [{ ...record, userId: scope.userId, state: 'acquired' }];
  const journal = { list: async () => records as never, createPrepared: vi.fn() };
  const settle = async () => {
    // The lease has expired, which ends the record.
    records = [];
    return { settled: true, alreadyReleased: false, result: null } as const;
  };
  const { upload } = createAssetUploadServerExecution({ env: { ASSET_UPLOAD_SERVER_CUTOVER_ENABLED: '1' } });
  await finishInterruptedUploads(scope, { journal, settle, upload, loadBuffer: async () => bytes });
  expect(journal.createPrepared).not.toHaveBeenCalled();
});

it('keeps an interrupted image that the server refuses when an AI job needs it', async () => {
  const refusal = codedError('personal_storage_quota_exceeded');
  const { journal, start } = createExecutions(() => Promise.reject(refusal));
  const input = { ...asset, fileExt: 'png', buffer };
  await expect(start({ isSessionUsable: false }).upload(input)).rejects.toThrow();
  const { upload } = start({ isSessionUsable: true });
  const image = { userId: scope.userId, hash: assetId, ext: 'png', mimeType: 'image/png', buffer };
  await expect(uploadNeededImage(image, journal, () => upload(input))).rejects.toBe(refusal);
  expect(await journal.list(scope.userId)).toEqual([expect.objectContaining({ assetId, state: 'prepared' })]);
});
