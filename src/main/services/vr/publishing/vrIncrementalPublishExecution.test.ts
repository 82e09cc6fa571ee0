import { randomUUID } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { acquireWriteLease } from '../../account/accountWriteLeaseClient.ts';
import { runVrAccountOperation } from '../account/vrAccountScope.ts';
import { writeProjectFile } from '../projects/vrProjectFile.ts';
import { setUpVrAccount } from '../testVrAccount.ts';
import { createVrIncrementalPublishExecution, INGRESS_FLAG, RECOVERY_FLAG } from './vrIncrementalPublishExecution.ts';
import { createVrIncrementalPublishRecoveryJournal } from './vrIncrementalPublishRecoveryJournal.ts';

vi.mock('../../account/accountWriteLeaseClient.ts');
setUpVrAccount();

it.each([
  ['gives up an interrupted update if the page was published since', 60_000, 'vr_incremental_publish_expired', false],
  ['keeps an interrupted update of an older page', -60_000, 'fetch failed', true],
])('%s', (_, publishedAfterMs, failure, isPending) =>
  runVrAccountOperation(async () => {
    vi.mocked(acquireWriteLease).mockRejectedValue(new TypeError('fetch failed'));
    const runningAtRecovery: boolean[] = [];
    const publishedAt = new Date(Date.now() + publishedAfterMs).toISOString();
    const execution = createVrIncrementalPublishExecution({
      syncPersonalSource: async () => {},
      env: { [INGRESS_FLAG]: '1', [RECOVERY_FLAG]: '1' },
      pages: {
        async list() {
          runningAtRecovery.push(execution.isRunning(tour.id));
          return { items: [{ slug: 'loft', publishedAt }] };
        },
      },
    });
    const tour = createEmptyVrProject('Loft');
    await writeProjectFile(tour);
    const scope = authSessionProvider.captureAccountScope();
    const request = { projectId: tour.id, slug: 'loft', months: 3 };
    await expect(execution.publish(request, scope, () => {})).rejects.toThrow('fetch failed');
    await expect(execution.recover(scope, () => {})).rejects.toThrow(failure);
    expect(await execution.hasAnyPending(scope)).toBe(isPending);
    expect([...runningAtRecovery, execution.isRunning(tour.id)]).toEqual([true, false]);
    // After the final request was sent, the page may be online, so the publication must not be forgotten.
    const journal = createVrIncrementalPublishRecoveryJournal();
    for (const { record } of await journal.list(scope.userId ?? '')) {
      const sent = { ...record, operationId: randomUUID(), resolvedMapFingerprint: 'a'.repeat(64) };
      await journal.markPrepared(sent);
      await journal.beginCompletion(sent);
      await expect(execution.discardPending(scope)).rejects.toThrow(failure);
    }
    expect(await execution.hasAnyPending(scope)).toBe(isPending);
  }),
);

it('completes an update after its final request, although the tour was edited on another computer', () =>
  runVrAccountOperation(async () => {
    vi.mocked(acquireWriteLease).mockRejectedValueOnce(new TypeError('fetch failed'));
    const conflict = codedError('vr_personal_source_local_conflict');
    const complete = async () => ({ assetReferenceCount: 0, uploadedObjectCount: 2 });
    const execution = createVrIncrementalPublishExecution({
      syncPersonalSource: () => Promise.reject(conflict),
      env: { [INGRESS_FLAG]: '1', [RECOVERY_FLAG]: '1', VR_PERSONAL_SOURCE_ENABLED: '1' },
      serverClient: { complete } as never,
    });
    const tour = createEmptyVrProject('Loft');
    await writeProjectFile(tour);
    const scope = authSessionProvider.captureAccountScope();
    const request = { projectId: tour.id, slug: 'loft', months: 3 };
    await expect(execution.publish(request, scope, () => {})).rejects.toThrow('fetch failed');
    const journal = createVrIncrementalPublishRecoveryJournal();
    for (const { record } of await journal.list(scope.userId ?? '')) {
      const sent = { ...record, operationId: randomUUID(), resolvedMapFingerprint: 'a'.repeat(64) };
      await journal.markPrepared(sent);
      await journal.beginCompletion(sent);
    }
    const lease = { releaseCapability: 'A'.repeat(88), expiresAt: new Date(Date.now() + 60_000).toISOString() };
    vi.mocked(acquireWriteLease).mockResolvedValue(lease as never);
    expect(await execution.recover(scope, () => {})).toHaveLength(1);
  }));

it.each([
  ['discards an interrupted update', '1'],
  ['discards an update after its final request if the recovery is disabled', '0'],
])('%s', (_, recovery) =>
  runVrAccountOperation(async () => {
    vi.mocked(acquireWriteLease).mockRejectedValue(new TypeError('fetch failed'));
    const env = { [INGRESS_FLAG]: '1', [RECOVERY_FLAG]: recovery };
    const execution = createVrIncrementalPublishExecution({ syncPersonalSource: async () => {}, env });
    const tour = createEmptyVrProject('Loft');
    await writeProjectFile(tour);
    const scope = authSessionProvider.captureAccountScope();
    const request = { projectId: tour.id, slug: 'loft', months: 3 };
    await expect(execution.publish(request, scope, () => {})).rejects.toThrow('fetch failed');
    const journal = createVrIncrementalPublishRecoveryJournal();
    for (const { record } of recovery === '0' ? await journal.list(scope.userId ?? '') : []) {
      const sent = { ...record, operationId: randomUUID(), resolvedMapFingerprint: 'a'.repeat(64) };
      await journal.markPrepared(sent);
      await journal.beginCompletion(sent);
    }
    expect(await execution.discardPending(scope)).toEqual([]);
    expect(await execution.hasAnyPending(scope)).toBe(false);
  }),
);
