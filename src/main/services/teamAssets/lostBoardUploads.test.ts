import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import type { TeamAssetUploadV2Input } from './clientContract.ts';
import { createLostBoardUploads } from './lostBoardUploads.ts';
import { createTeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const USER = uuid(1);
const DAY = 24 * 60 * 60 * 1000;
const bytes = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);

let userDataDir: string;
beforeEach(() => {
  userDataDir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-lost-')));
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

it('ends the old uploads of a board that is inaccessible to the account, and no others', async () => {
  const store = createTeamAssetUploadV2OperationStore({ userDataDir });
  for (const [index, boardId] of ['open', 'lost'].entries()) {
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
  const account: AccountGuard = {
    scope: { userId: USER, generation: 1 },
    isCurrent: () => true,
    assertCurrent: () => {},
    run: async (operation) => operation(),
  };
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
    const reasonCode = boardId === 'lost' ? 'access_revoked' : 'expired';
    const terminal = { outcome: 'abandoned', reasonCode, storeId: null, stateRevision: null, reference: null } as const;
    return { ...ids, state: 'abandoned', terminal, replayed: false } as const;
  };
  const client = { beginV2, statusV2: unused, verifyV2: unused, putV2: unused };
  const boards = async () => (await store.unfinished(USER)).map(({ boardId }) => boardId);

  await createLostBoardUploads({ store, client }).clean(account);
  expect(await boards()).toEqual(['open', 'lost']);
  await createLostBoardUploads({ store, client, now: () => Date.now() + DAY }).clean(account);
  expect(await boards()).toEqual(['open']);
});
