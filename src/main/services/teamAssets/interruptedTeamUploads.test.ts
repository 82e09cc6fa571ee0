/*
 * Tests that interrupted uploads are sent again after a sign-in, without a server. The first test
 * uses the real operation store in a temporary folder and a send function that fails at first. The
 * second uses a fixed list in which one upload keeps failing. Both set the retry delay to 1 ms and
 * wait for the outcome, because resuming goes on in the background.
 */
import { expect, it, vi } from 'vitest';
import { makeTestFolder } from '../../../desktop/testFolders.ts';
import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import { createInterruptedUploads } from './interruptedTeamUploads.ts';
import { createTeamAssetUploadV2OperationStore } from './uploadStore/teamAssetUploadV2OperationStore.ts';

/**
 * Pads the number to the last 12 digits, so uuid(11) ends in "000000000011".
 */
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const USER = uuid(1);
const account: AccountGuard = {
  scope: { userId: USER, generation: 1 },
  // This account never changes, so the tests cover retries but not a sign-out.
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
  // The counter is shared by both images: the first three sends fail, whichever image they are
  // for, and later ones succeed.
  let failures = 3;
  const sent: string[] = [];
  const resume = createInterruptedUploads({
    listUnsent: store.unsent,
    async send(record) {
      if (failures-- > 0) throw new TypeError('fetch failed');
      const ids = { uploadId: uuid(50), organizationId: 'org_1', actualAuthorityKind: 'team_member' } as const;
      // The record has to pass through both states, as in a real upload. Only then does the store
      // stop listing it as unsent, which the test waits for below.
      const granted = await store.transition(record, { state: 'remote_prepared', ...ids, actionKind: 'skip_put' });
      await store.transition(granted, { state: 'verified_pending_snapshot' });
      sent.push(record.boardId);
    },
    steps: createKeyedQueue(),
    retryMs: 1,
  });
  resume(account);
  resume(account); // The session is also refreshed while images are being sent.
  await vi.waitFor(async () => expect(await store.unsent(USER)).toEqual([]));
  // The comparison also fails if an image was sent twice. Sorting leaves the order of the two
  // boards open.
  expect(sent.sort()).toEqual(['board_1', 'board_2']);
});

it('sends an image of the first protocol once, although it stays listed until its board is opened', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const sent: string[] = [];
  const resume = createInterruptedUploads({
    // The list stays the same after a successful send, so the resuming code itself must remember
    // what it has sent.
    listUnsent: async () => [{ operationId: 'refused' }, { operationId: 'accepted' }],
    async send({ operationId }) {
      sent.push(operationId);
      if (operationId === 'refused') throw new Error('forbidden');
    },
    steps: createKeyedQueue(),
    retryMs: 1,
  });
  resume(account);
  // More than three sends show that the refused upload was retried: with the accepted one sent
  // once, at least three of four belong to the refused one.
  await vi.waitFor(() => expect(sent.length).toBeGreaterThan(3));
  expect(sent.filter((operationId) => operationId === 'accepted')).toHaveLength(1);
});
