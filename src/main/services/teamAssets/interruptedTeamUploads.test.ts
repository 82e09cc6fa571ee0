import { expect, it, vi } from 'vitest';
import { makeTestFolder } from '../../../desktop/testFolders.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import type { TeamAssetUploadV2Input } from './clientContract.ts';
import { createInterruptedTeamUploads } from './interruptedTeamUploads.ts';
import { createTeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const USER = uuid(1);
const account: AccountGuard = {
  scope: { userId: USER, generation: 1 },
  isCurrent: () => true,
  assertCurrent: () => {},
  run: async (operation) => operation(),
};

it('sends the images of closed boards after a sign-in, as soon as the server can be reached', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const store = createTeamAssetUploadV2OperationStore({ userDataDir: makeTestFolder('tarvexbrd-interrupted') });
  for (const number of [1, 2]) {
    await store.start({
      accountId: USER,
      boardId: `board_${number}`,
      nodeId: 'node',
      operationId: uuid(10 + number),
      expectedAuthorityKind: 'team_member',
      bytes: Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from(`picture ${number}`)]),
      mimeType: 'image/png',
      fileExt: 'png',
      geometry: { x: 0, y: 0, width: 50, height: 50 },
    });
  }
  let failures = 3;
  const stored: string[] = [];
  const granted = { success: true, protocolVersion: 2, organizationId: 'org_1', authorityKind: 'team_member' } as const;
  const idsOf = ({ operationId, finalizeRequestId, assetId }: TeamAssetUploadV2Input) => {
    return { ...granted, uploadId: uuid(50), operationId, finalizeRequestId, assetId, replayed: false };
  };
  const client = {
    async beginV2(upload: TeamAssetUploadV2Input) {
      if (failures-- > 0) throw new TypeError('fetch failed');
      return { ...idsOf(upload), state: 'prepared', action: { kind: 'skip_put' } } as const;
    },
    async verifyV2(upload: TeamAssetUploadV2Input) {
      stored.push(upload.boardId);
      return { ...idsOf(upload), state: 'verified_pending_snapshot', terminal: null } as const;
    },
    statusV2: () => Promise.reject(new Error('No upload is continued twice.')),
    putV2: () => Promise.reject(new Error('The server has the bytes.')),
  };
  createInterruptedTeamUploads({ store, client, steps: createKeyedQueue(), retryMs: 1 }).resume(account);
  await vi.waitFor(async () => expect(await store.unsent(USER)).toEqual([]));
  expect(stored.sort()).toEqual(['board_1', 'board_2']);
});
