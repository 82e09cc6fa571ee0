import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { createPublicVrProjectConfig } from '../../../../shared/vr/publicForm.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { acquireWriteLease } from '../../account/accountWriteLeaseClient.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { vrRootDir } from '../account/vrPaths.ts';
import { setUpVrAccount, USERS } from '../testVrAccount.ts';
import { finishEach } from './publishFailures.ts';
import { createVrPublishV2Execution } from './vrPublishV2Execution.ts';
import { CURRENT_VIEWER_VERSION } from './vrPublishV2Package.ts';
import { createVrPublishV2RecoveryJournal } from './vrPublishV2RecoveryJournal.ts';

vi.mock('../../account/accountWriteLeaseClient.ts');
setUpVrAccount();

async function interruptedPublication() {
  const [userId, idempotencyKey, projectId] = [USERS[0], randomUUID(), 'vr_project_a'];
  const tour = createPublicVrProjectConfig({ id: projectId, scenes: { s: { image: { assetId: 'vr_asset_a' } } } });
  const journal = createVrPublishV2RecoveryJournal();
  await journal.storeSnapshot(userId, idempotencyKey, Buffer.from(JSON.stringify(tour)));
  const record = await journal.persist({
    version: 2,
    viewerVersion: CURRENT_VIEWER_VERSION,
    state: 'intent',
    userId,
    idempotencyKey,
    projectId,
    slug: 'my-loft',
    months: 3,
    operationId: null,
    manifestFingerprint: null,
    finalizeRequestId: null,
    claimId: null,
    createdAt: new Date().toISOString(),
  });
  return { userId, idempotencyKey, journal, record };
}

it('lists the files that an interrupted publication needs, even if its tour has changed', () =>
  runVrAccountOperation(async () => {
    const { listPinnedAssetIds } = createVrPublishV2Execution({ syncPersonalSource: async () => {} });
    expect(await listPinnedAssetIds()).toEqual([]);
    const { userId, idempotencyKey } = await interruptedPublication();
    expect(await listPinnedAssetIds()).toEqual(['vr_asset_a']);

    // A damaged record must not block later publications, and its tour is kept.
    const folder = path.join(vrRootDir(), 'vr-publish-v2-recovery', userId);
    fs.truncateSync(path.join(folder, `${idempotencyKey}.intent.json`), 10);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(await listPinnedAssetIds()).toEqual([]);
    expect([fs.readdirSync(folder), fs.readdirSync(path.join(folder, 'damaged')).length]).toEqual([['damaged'], 2]);
  }));

it('discards an interrupted publication, which would block all others', () =>
  runVrAccountOperation(async () => {
    const execution = createVrPublishV2Execution({ syncPersonalSource: async () => {} });
    const scope = authSessionProvider.captureAccountScope();
    await interruptedPublication();
    expect(await execution.hasAnyPending(scope)).toBe(true);
    await execution.discardPending(scope);
    expect(await execution.hasAnyPending(scope)).toBe(false);
  }));

it.each([
  ['reports that a publication is online when it is too late to discard it', 'completed'],
  ['cancels a publication whose final request has not arrived', 'prepared'],
])('%s', (_, status) =>
  runVrAccountOperation(async () => {
    vi.mocked(acquireWriteLease).mockResolvedValue({ releaseCapability: 'capability' } as never);
    const operationStatus = vi.fn().mockRejectedValueOnce(new TypeError('fetch failed'));
    const cancelOperation = vi.fn().mockResolvedValue({ status: 'abandoned' });
    const client = { operationStatus, cancelOperation } as never;
    const execution = createVrPublishV2Execution({ syncPersonalSource: async () => {}, client });
    const scope = authSessionProvider.captureAccountScope();
    const { journal, record } = await interruptedPublication();
    const operationId = randomUUID();
    const prepared = { ...record, state: 'prepared', operationId, manifestFingerprint: 'a'.repeat(64) } as const;
    await journal.persist(prepared);
    const ids = { finalizeRequestId: randomUUID(), claimId: randomUUID() };
    await journal.persist({ ...prepared, ...ids, state: 'finalizing' });

    await expect(execution.discardPending(scope)).rejects.toThrow('fetch failed');
    expect(await execution.hasAnyPending(scope)).toBe(true);
    const answer = { operationId, status, result: { operationId, publishId: randomUUID() } };
    operationStatus.mockResolvedValue(answer);
    const isOnline = status === 'completed';
    expect(await execution.discardPending(scope)).toEqual(isOnline ? [answer] : []);
    expect(cancelOperation).toHaveBeenCalledTimes(isOnline ? 0 : 1);
    expect(await execution.hasAnyPending(scope)).toBe(false);
  }),
);

it('finishes the other publications if one fails', async () => {
  const finished: number[] = [];
  const finish = async (publication: number) => {
    if (publication === 1) throw new Error('offline');
    finished.push(publication);
  };
  await expect(finishEach([1, 2, 3], finish)).rejects.toThrow('offline');
  expect(finished).toEqual([2, 3]);
});
