/*
 * Runs the sweep for uploads without a page against a real operation store in a temporary folder
 * and a fake server client. startUploads puts one upload on each of three boards, and the fake
 * answers by board name: expired, access revoked or finalized. The tests move the clock, fill the
 * queue or change the open board, and then compare which boards still have an unfinished upload.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { DAYS_IN_TRASH } from '../../../shared/limits.ts';
import type { TeamAssetUploadV2Terminal } from '../../../shared/teamAssets/uploadV2Messages.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import type { TeamAssetUploadV2Input } from './clientContract.ts';
import { createLostBoardUploads } from './lostBoardUploads.ts';
import { createTeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const USER = uuid(1);
const DAY = 24 * 60 * 60 * 1000;
const bytes = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);

const account: AccountGuard = {
  scope: { userId: USER, generation: 1 },
  isCurrent: () => true,
  assertCurrent: () => {},
  run: async (operation) => operation(),
};

let userDataDir: string;
beforeEach(() => {
  userDataDir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-lost-')));
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

it('ends old uploads if their board shows the image or is inaccessible to the account, and no others', async () => {
  const { parts, boards } = await startUploads();
  await createLostBoardUploads(parts).clean(account, 'another');
  expect(await boards()).toEqual(['open', 'lost', 'shown']);
  // Each call needs a new object, because one object sweeps an account only once. The clock moves
  // instead of the records, so uploads that were just started look at least `days` days old.
  const cleanAfter = (days: number) =>
    createLostBoardUploads({ ...parts, now: () => Date.now() + days * DAY }).clean(account, 'another');
  await cleanAfter(1);
  // The board may be in the trash.
  expect(await boards()).toEqual(['open', 'lost']);
  // The age now passes the trash period, so the upload with revoked access ends. The expired one
  // stays at any age, since a page may have to send it again.
  await cleanAfter(DAYS_IN_TRASH);
  expect(await boards()).toEqual(['open']);
});

it('ends new uploads, too, when the queue is full, but those of inaccessible boards only if necessary', async () => {
  const { parts, boards } = await startUploads();
  // Acts as a store that is full above `most` uploads. It counts at each call, so a retry sees the
  // room that was made.
  const startWith = (most: number) => async () => {
    if ((await boards()).length > most) throw codedError('team_asset_upload_v2_store_backpressure');
  };
  const uploads = createLostBoardUploads(parts);
  await uploads.makeRoom(account, 'another', startWith(2));
  expect(await boards()).toEqual(['open', 'lost']);
  // This call follows within 30 seconds, so it reuses the first sweep and its kept list, which
  // holds 'lost'. That board is now the open one and is passed over, so the refusal reaches the
  // caller.
  await expect(uploads.makeRoom(account, 'lost', startWith(1))).rejects.toThrow();
  expect(await boards(), 'the open board').toEqual(['open', 'lost']);
  // The start is refused at 2 > 1, the kept upload ends, and the second try passes at 1 > 1.
  await uploads.makeRoom(account, 'another', startWith(1));
  expect(await boards()).toEqual(['open']);
  await expect(uploads.makeRoom(account, 'another', startWith(0))).rejects.toThrow();
});

it('ends uploads of the open project whose board is saved when the queue is full', async () => {
  const { parts, boards } = await startUploads();
  const { store, client } = parts;
  for (const record of await store.unfinished(USER)) {
    const sent = { uploadId: uuid(50), organizationId: 'org_1', actualAuthorityKind: 'team_member' } as const;
    // Without an upload id, the sweep would skip the open board, because its page might be
    // starting the upload.
    await store.transition(record, { state: 'remote_prepared', actionKind: 'skip_put', ...sent });
  }
  const uploads = createLostBoardUploads({ store, client: { ...client, statusV2: client.beginV2 } });
  await uploads.makeRoom(account, 'shown', async () => {});
  expect(await boards()).toEqual(['open', 'lost']);
});

async function startUploads() {
  const store = createTeamAssetUploadV2OperationStore({ userDataDir });
  for (const [index, boardId] of ['open', 'lost', 'shown'].entries()) {
    await store.start({
      accountId: USER,
      boardId,
      nodeId: 'node',
      operationId: uuid(10 + index),
      expectedAuthorityKind: 'team_member',
      bytes,
      mimeType: 'image/png',
      fileExt: 'png',
      geometry: { x: 0, y: 0, width: 50, height: 50 },
    });
  }
  // The sweep would log such a rejection and leave the upload unfinished, so the expected board
  // lists would no longer match.
  const unused = () => Promise.reject(new Error('No step may follow.'));
  const beginV2 = async ({ boardId, operationId, finalizeRequestId, assetId }: TeamAssetUploadV2Input) => {
    const ids = {
      success: true,
      protocolVersion: 2,
      uploadId: uuid(50),
      operationId,
      finalizeRequestId,
      assetId,
    } as const;
    const nothing = { storeId: null, stateRevision: null, reference: null };
    const reference = { assetId, refType: 'board_node', refId: `board:${boardId}:node:node`, nodeId: 'node' } as const;
    const terminals: Record<string, TeamAssetUploadV2Terminal> = {
      lost: { outcome: 'abandoned', reasonCode: 'access_revoked', ...nothing },
      shown: { outcome: 'finalized', reasonCode: null, storeId: uuid(51), stateRevision: 3, reference },
    };
    const expired: TeamAssetUploadV2Terminal = { outcome: 'abandoned', reasonCode: 'expired', ...nothing };
    // 'open' has no entry and gets the expired answer, for which resultWithoutPage returns null.
    const terminal = terminals[boardId] ?? expired;
    return { ...ids, state: terminal.outcome, terminal, replayed: false };
  };
  const client = { beginV2, statusV2: unused, verifyV2: unused, putV2: unused };
  const boards = async () => (await store.unfinished(USER)).map(({ boardId }) => boardId);
  return { parts: { store, client }, boards };
}
