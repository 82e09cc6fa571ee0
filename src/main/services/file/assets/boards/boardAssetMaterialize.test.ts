/*
 * Checks the copying of assets to a board at three levels: the split into batches, the lease
 * session around the server client, and the entry function with its second attempt after an
 * upload. The session tests combine the real client and execution with a fake request function and
 * a fake lease runner. The last test replaces the whole session, but signs in a test account,
 * because the entry function checks the account around each batch.
 */
import { createHash } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../../../supabase/auth/testBackEnd.ts';
import type { AccountWriteLeaseExecution } from '../../../account/accountWriteLeaseExecution.ts';
import { materializationBatches, materializeSharedAssetsToBoard } from './boardAssetMaterializeMainService.ts';
import { createBoardAssetMaterializeServerClient } from './boardAssetMaterializeServerClient.ts';
import {
  createBoardAssetMaterializeServerExecution,
  type SessionBatch,
} from './boardAssetMaterializeServerExecution.ts';

const ID = '11111111-1111-4111-8111-111111111111';
/**
 * The input schema accepts only SHA-256 hex ids, so the ids are real hashes. The same index gives
 * the same id in all tests.
 */
const idOf = (index: number) => createHash('sha256').update(String(index)).digest('hex');
const ids = (count: number) => Array.from({ length: count }, (_, index) => idOf(index));
/**
 * The part of the id in the key keeps the documents of two assets apart, since both start counting
 * at 0.
 */
const documents = (assetId: string, count: number) =>
  Array.from({ length: count }, (_, index) => ({ assetId, operationKey: `${assetId.slice(0, 16)}-${index}` }));

// Each expected pair is the number of assets and the number of documents in a batch. With two
// documents of 30 copies, the first batch takes 30 copies of the first and 20 of the second. The
// other 10 need a new batch, which names the second asset again.
it.each([
  [
    '120 pictures',
    ids(120),
    [],
    [
      [50, 0],
      [50, 0],
      [20, 0],
    ],
  ],
  [
    '120 copies of one document',
    [idOf(0)],
    documents(idOf(0), 120),
    [
      [1, 50],
      [1, 50],
      [1, 20],
    ],
  ],
  [
    'two documents of 30 copies',
    ids(2),
    [...documents(idOf(0), 30), ...documents(idOf(1), 30)],
    [
      [2, 50],
      [1, 10],
    ],
  ],
  [
    '51 documents',
    ids(51),
    ids(51).flatMap((id) => documents(id, 1)),
    [
      [50, 50],
      [1, 1],
    ],
  ],
])('sends %s in batches of the size that the server accepts', (_case, assetIds, descriptors, sizes) => {
  const batches = materializationBatches(assetIds, descriptors);
  expect(batches.map((batch) => [batch.assetIds.length, batch.documentDescriptors.length])).toEqual(sizes);
  // Joined together, the batches must contain each descriptor once and in the given order.
  expect(batches.flatMap((batch) => batch.documentDescriptors)).toEqual(descriptors);
});

const batch: SessionBatch = {
  operationId: ID,
  sourceBoardId: 'a',
  targetBoardId: 'b',
  assetIds: ids(2),
  expectedUserId: ID,
  expectedAccountScope: { userId: ID, generation: 0 },
};
/**
 * The account always counts as current here, so the session tests can't fail because of an account
 * change.
 */
const accounts = { isCurrentSessionUsable: () => true, isAccountScopeCurrent: () => true };
const asset = (assetId: string) => ({
  assetId,
  assetObjectId: ID,
  createdRemoteAsset: true,
  mimeType: 'image/png',
  fileExt: 'png',
  sizeBytes: 1,
});
/**
 * Repeats the operation, the boards and the order of assets of the batch above, so the client
 * accepts it.
 */
const answer = { success: true, operationId: ID, sourceBoardId: 'a', targetBoardId: 'b', assets: ids(2).map(asset) };

function sessionOf(requestJson: () => Promise<unknown>, lease: { releaseCapability: string } | undefined) {
  const ends: unknown[] = [];
  // Stands in for the lease runner. It passes the given lease to write and records the value with
  // which the write ends.
  const runAssetWrite = vi.fn(async ({ write }) => {
    const end = await write(lease);
    ends.push(end);
    return end;
  });
  const { withLeaseSession } = createBoardAssetMaterializeServerExecution({
    runAssetWrite: runAssetWrite as AccountWriteLeaseExecution['runAssetWrite'],
    accounts,
    client: createBoardAssetMaterializeServerClient({ requestJson }),
  });
  return { withLeaseSession, runAssetWrite, ends };
}

it('uses one lease for all batches, and releases it with the result of the paste', async () => {
  const lease = { releaseCapability: 'c'.repeat(88) };
  const { withLeaseSession, runAssetWrite, ends } = sessionOf(async () => answer, lease);
  await withLeaseSession(async ({ materialize }) => {
    await materialize(batch);
    expect(await materialize(batch)).toMatchObject({ assets: answer.assets, fallback: false });
  });
  // This session fails before it sends a batch. The single call counted below belongs to the first
  // session, so a session without batches takes no lease.
  await expect(withLeaseSession(async () => Promise.reject(new Error('page gone')))).rejects.toThrow('page gone');
  // The lease can end later than the session's own promise, so the test waits for the recorded
  // end.
  await vi.waitFor(() => expect(ends).toEqual([{ success: true }]));
  expect(runAssetWrite).toHaveBeenCalledTimes(1);
});

// The first case returns the right assets, only reversed, which shows that the order of the answer
// is part of the contract. In both cases the lease must still end, with success false.
it.each([
  [
    'another order',
    async () => ({ ...answer, assets: answer.assets.toReversed() }),
    'board_asset_materialize_response_uncertain',
  ],
  [
    'a server without the route',
    () => Promise.reject(codedError('x', { status: 404 })),
    'board_asset_materialize_server_unavailable',
  ],
])('fails for %s', async (_case, requestJson, code) => {
  const { withLeaseSession, ends } = sessionOf(requestJson, { releaseCapability: 'c'.repeat(88) });
  await expect(withLeaseSession(({ materialize }) => materialize(batch))).rejects.toMatchObject({ code });
  await vi.waitFor(() => expect(ends).toEqual([{ success: false }]));
});

it('is unavailable while write leases are switched off', async () => {
  // The server answer is valid here, so the failure can only come from the missing lease.
  const { withLeaseSession } = sessionOf(async () => answer, undefined);
  await expect(withLeaseSession(({ materialize }) => materialize(batch))).rejects.toMatchObject({
    code: 'board_asset_materialize_server_unavailable',
  });
});

it('uploads an image before pasting it on a team board, if it was added to its board a moment ago', async () => {
  const stored = new Set<string>();
  // Acts like a server that knows only uploaded images: it refuses a batch until each of its
  // assets is in the stored set.
  const materialize = async ({ assetIds }: SessionBatch) => {
    if (!assetIds.every((id) => stored.has(id))) throw codedError('board_asset_source_missing', { status: 409 });
    return { assets: assetIds.map(asset), fallback: false, documentAdmissions: [] };
  };
  const uploads = {
    isAwaitingUpload: async (assetId: string) => assetId === idOf(0),
    ensureAssetRemote: async ({ assetId }: { assetId?: string | null }) => {
      stored.add(String(assetId));
      return { ok: true as const, assetId: String(assetId), mimeType: 'image/png' };
    },
  };
  authSessionProvider.beginSessionIncarnation(testSession(ID));
  const account = { expectedUserId: ID, expectedAccountScope: authSessionProvider.captureAccountScope() };
  // The target is a team board. Between private boards, a paste without documents would not try
  // any upload.
  const place = { operationId: ID, sourceBoardId: 'board_1', targetBoardId: 'teamboard_1' };
  const paste = (assetId: string) =>
    materializeSharedAssetsToBoard(
      { ...place, ...account, sourceAssetIds: [assetId] },
      (use) => use({ materialize }),
      uploads,
    );
  // The first attempt fails, the waiting image is uploaded, and the second attempt succeeds.
  expect(await paste(idOf(0))).toMatchObject({ assets: [asset(idOf(0))] });
  // This image is not waiting for an upload, so there is no second attempt and the first error
  // reaches the caller.
  await expect(paste(idOf(1))).rejects.toMatchObject({ code: 'board_asset_source_missing' });
});
