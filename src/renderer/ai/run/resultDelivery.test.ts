// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import type { DraftDatabase } from '../../platform/drafts/draftDatabase.ts';
import { createDrafts } from '../../platform/drafts/drafts.ts';
import { type FinishedRun, registerDestination } from './destinations.ts';
import { createJobs } from './jobs.ts';
import { createResultDelivery } from './resultDelivery.ts';
import type { SavedRun } from './savedRuns.ts';

const DAY_MS = 24 * 60 * 60 * 1_000;
const job = { id: 'job', ownerUserId: 'u', tempTaskId: 'run_1', status: 'success', assetId: 'a', meta: {} };
const run: SavedRun = {
  jobId: 'job',
  tempTaskId: 'run_1',
  generation: { tool: 'stylise', settings: {}, source: null },
  destination: { kind: 'feature', name: 'test-layer', target: { stack: 's' }, boardId: null },
};

// `finishOnce` ignores a job whose owner is not the current account, so this user must be the
// `ownerUserId` of the job.
beforeEach(() => setCurrentAccount({ userId: 'u', sessionIncarnation: 1 }));
afterEach(() => setCurrentAccount({ userId: null, sessionIncarnation: 0 }));

function openComputer() {
  // Outlives the windows. A second call of `openWindow` therefore finds the saved runs of the
  // first, but starts with new jobs and without its memory of busy and reported jobs.
  const saved = new Map<string, string>();
  const database: DraftDatabase = {
    read: async (key) => saved.get(key.join()),
    write: async (key, content) => void saved.set(key.join(), content),
    remove: async (key) => void saved.delete(key.join()),
    removeAllOf: async () => saved.clear(),
  };
  const acknowledged = vi.fn(async () => ({ success: true, reason: '' }));
  const onFailed = vi.fn();
  const onGone = vi.fn();
  /** Simulates a window on this computer, also after the previous one has crashed. */
  const openWindow = async (changes: Partial<RendererJob> = {}, now = Date.now()) => {
    const listed = [{ ...job, createdAt: new Date().toISOString(), ...changes }];
    // Any channel other than the job list counts as an acknowledgement.
    const invoke = async (channel: string) => (channel === 'job:list' ? listed : acknowledged());
    const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
    const drafts = createDrafts('ai-run', database);
    // `wait` resolves at once, so the four retries follow the first attempt without a delay. `now`
    // only changes the clock of the delivery: `createdAt` still comes from the real one.
    const options = { jobs, drafts, invoke: invoke as unknown as InvokeMain, wait: async () => {}, now: () => now };
    const delivery = createResultDelivery({ ...options, onFailed, onGone });
    // Subscribed before the list is read, because the delivery does nothing until `settle` is
    // called.
    jobs.store.subscribe(delivery.settle);
    await jobs.readList();
    return { jobs, drafts };
  };
  return { openWindow, acknowledged, onFailed, onGone, drafts: createDrafts('ai-run', database) };
}

test('places a result once, although placing and acknowledging fail at first', async () => {
  const { openWindow, acknowledged, drafts } = openComputer();
  await drafts.of('job').write(run);
  const place = vi.fn(async (_run: FinishedRun) => 'placed' as const);
  // Only the first attempt to place fails, while the acknowledgement keeps failing until the mock
  // is changed below.
  place.mockRejectedValueOnce(new Error('the layer store is busy'));
  acknowledged.mockRejectedValue(new Error('offline'));

  const first = await openWindow();
  // The feature registers its destination after the jobs were listed.
  registerDestination({ name: 'test-layer', place });
  // Changes the jobs, so that `settle` runs again now that the destination is known.
  first.jobs.noteAccepted('other');
  await vi.waitFor(() => expect(acknowledged).toHaveBeenCalled());

  acknowledged.mockResolvedValue({ success: true, reason: '' });
  // The first window has saved `isPlaced` before its acknowledgement failed, so this window skips
  // placing and only acknowledges.
  const { jobs } = await openWindow();
  await vi.waitFor(() => expect(jobs.get('job')).toBeNull());
  // Two calls: the one that was rejected and the one that placed the result. A third would mean
  // that a retry or the second window placed it again.
  expect(
    place.mock.calls.map(
      ([
        {
          target,
          job: { assetId },
        },
      ]) => [target, assetId],
    ),
  ).toEqual([
    [{ stack: 's' }, 'a'],
    [{ stack: 's' }, 'a'],
  ]);
  // The job is forgotten before its draft is removed, so the draft may still exist for a moment.
  await vi.waitFor(async () => expect(await drafts.of('job').read()).toBeFalsy());
});

test('places a result after its project was restored from the trash', async () => {
  const { openWindow, acknowledged, onGone, drafts } = openComputer();
  await drafts.of('job').write({ ...run, destination: { ...run.destination, name: 'trashed-layer' } as never });
  const place = vi.fn(async (): Promise<'placed' | 'gone'> => 'gone');
  registerDestination({ name: 'trashed-layer', place });
  // A refusal is an answer and not an exception, but `acknowledge` turns it into an error, so it
  // is retried like a lost connection.
  acknowledged.mockResolvedValue({ success: false, reason: 'materialization_still_expected' });
  await openWindow();
  // The first attempt and four retries. Each of them calls `place` again, because a result that is
  // gone is saved with `isPlaced: false`.
  await vi.waitFor(() => expect(acknowledged).toHaveBeenCalledTimes(5));

  place.mockResolvedValue('placed');
  acknowledged.mockResolvedValue({ success: true, reason: '' });
  const { jobs } = await openWindow();
  await vi.waitFor(() => expect(jobs.get('job')).toBeNull());
  expect(place).toHaveLastResolvedWith('placed');
  // `onGone` comes after the acknowledgement, so the refused attempts never reach it. In the
  // second window the result is placed.
  expect(onGone).not.toHaveBeenCalled();
});

test.each<[string, SavedRun['destination']]>([
  ['a destination', { ...run.destination, name: 'failing-layer' } as SavedRun['destination']],
  ['the history', { kind: 'window' }],
])('reports a failed job for %s once, although acknowledging it fails at first', async (_, destination) => {
  const { openWindow, acknowledged, onFailed, drafts } = openComputer();
  await drafts.of('job').write({ ...run, destination });
  // Both cases count in the same mock. The feature reports through its own `fail`, while the
  // history has none and uses the `onFailed` option. The history case never looks up this
  // destination.
  registerDestination({ name: 'failing-layer', place: async () => 'placed', fail: async () => onFailed() });
  acknowledged.mockRejectedValueOnce(new Error('offline'));
  const { jobs } = await openWindow({ status: 'failed' });
  await vi.waitFor(() => expect(jobs.get('job')).toBeNull());
  // The second attempt finds the job in `reported`, so it acknowledges without reporting again.
  expect(acknowledged).toHaveBeenCalledTimes(2);
  expect(onFailed).toHaveBeenCalledOnce();
});

test('leaves runs of another computer alone for a week', async () => {
  const { openWindow, acknowledged } = openComputer();
  // No run was saved on this computer, so the job looks like one of another computer. At 6 days it
  // is below the limit of 7 and is only forgotten in this window.
  const { jobs } = await openWindow({}, Date.now() + 6 * DAY_MS);
  // Its picture would show the progress forever.
  await vi.waitFor(() => expect(jobs.get('job')).toBeNull());
  expect(acknowledged).not.toHaveBeenCalled();
  // The server still lists the job, since it was not acknowledged. At 8 days it is past the limit.
  await openWindow({}, Date.now() + 8 * DAY_MS);
  await vi.waitFor(() => expect(acknowledged).toHaveBeenCalledOnce());
});
