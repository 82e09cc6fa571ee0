// @vitest-environment node
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type JobEvents, UNREADABLE_JOB } from '../../../shared/channels/job.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain, OnMainEvent } from '../../bridge/index.ts';
import { createJobs } from './jobs.ts';
import { waitingViewOf } from './waitingView.ts';

// Jobs are registered for the current account, and events with a different owner are ignored.
// Without this account, the events of user `u` below would have no effect.
beforeEach(() => setCurrentAccount({ userId: 'u', sessionIncarnation: 1 }));
afterEach(() => setCurrentAccount({ userId: null, sessionIncarnation: 0 }));

/**
 * A union of pairs, one for each channel, so that the payload in a table row is checked against
 * the channel named beside it.
 */
type Event = { [Name in keyof JobEvents]: [Name, Partial<JobEvents[Name]>] }[keyof JobEvents];

/**
 * `facts` comes last so that a row can add or replace fields, such as the owner. The cast lets
 * rows use statuses other than `running`.
 */
const running = (status: string, progress: number, facts = {}): Event => [
  'job:updated',
  { status: status as 'running', progress, meta: { boardId: 'b', serverBacked: true }, ...facts },
];

// Two rows depend on what is kept from before. The team's job gets `cancellable: false` when it is
// registered, and the update merges its `meta` without removing that. The completed job has
// progress 100, and the late event with 25 is dropped because a finished job accepts no unfinished
// status.
test.each<[string, Event[], object, boardId?: string]>([
  ['was just submitted', [], { text: 'activity:job.preparingServerInputsMessage', percent: null, canCancel: false }],
  ['is queued', [running('pending', 10, { queueWaiting: true })], { text: 'activity:job.serverQueuedMessage' }],
  ['is running', [running('running', 65)], { text: 'activity:job.runningMessage', percent: 65, canCancel: true }],
  ['can’t be canceled by a team', [running('running', 65)], { percent: 65, canCancel: false }, 'teamboard_1'],
  ['is being saved', [running('downloading', 88)], { text: 'activity:job.saving' }],
  ['is complete after a late event', [['job:completed', { assetId: 'a' }], running('running', 25)], { percent: 100 }],
  [
    'has not changed after an event of another account',
    [running('running', 65, { ownerUserId: 'other' })],
    { percent: null },
  ],
])('shows in the placeholder that the job %s', (_case, events, shown, boardId = 'b') => {
  // One listener for each channel is enough, because `begin` subscribes once to each of them.
  const listeners = new Map<string, (event: object, payload: never) => void>();
  const onEvent = ((channel: string, listener: never) => {
    listeners.set(channel, listener);
    return () => {};
  }) as unknown as OnMainEvent;
  const jobs = createJobs({ onEvent });
  jobs.begin();
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'task', boardId });
  for (const [channel, payload] of events) {
    // The defaults come before the payload, so the row with the owner `other` replaces `u` here.
    listeners.get(channel)?.({}, { id: 'job', ownerUserId: 'u', ...payload } as never);
  }
  const waiting = { ownerUserId: 'u', failure: null };
  const account = { userId: 'u', isMissing: false };
  expect(waitingViewOf(waiting, jobs.get('job'), account)).toMatchObject({ kind: 'running', ...shown });
});

test('can resubmit unconfirmed jobs, and those that the server has never received', async () => {
  // The server's answer contains neither `unknown` nor `job`, so a search for `unknown` must end
  // with it missing.
  const listed = ['ended', 'placed before'].map((id) => ({ id, status: 'success', ownerUserId: 'u', meta: {} }));
  const invoke = vi.fn(async () => listed);
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain });
  jobs.registerPendingJob({ id: 'placed before', tempTaskId: 'task', boardId: 'b' });
  jobs.forget('placed before');
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'task', boardId: 'b' });
  // This also starts a read of the list, with no awaited jobs yet. Its call is cleared below, so
  // that the count covers just the request made by `find`.
  jobs.noteUnconfirmed('job', 'paid_ai_server_timeout');
  const kindOf = (id: string, ownerUserId = 'u') => {
    const isMissing = jobs.store.getState().missing.has(id);
    return waitingViewOf({ ownerUserId, failure: null }, jobs.get(id), { userId: 'u', isMissing }).kind;
  };
  expect([kindOf('job'), kindOf('unknown')]).toEqual(['unconfirmed', 'running']);
  invoke.mockClear();
  // The three calls share one request, because `find` waits for a microtask before it reads. `job`
  // is already known and is not asked for.
  for (const jobId of ['unknown', 'placed before', 'job']) jobs.find({ jobId, boardId: 'b' });
  // `unknown` has no job at all. Its view changes because the answer lacks it and its id therefore
  // enters `missing`.
  await vi.waitFor(() => expect(kindOf('unknown')).toBe('unconfirmed'));
  expect([kindOf('job'), kindOf('unknown', 'other')]).toEqual(['unconfirmed', 'others']);
  const awaited = expect.arrayContaining([{ jobId: 'unknown', boardId: 'b' }]);
  expect(invoke).toHaveBeenCalledExactlyOnceWith('job:list', expect.objectContaining({ requireServer: true, awaited }));
  // The user has restored its placeholder with undo.
  expect(jobs.get('placed before')?.status).toBe('success');
  // Registering the job again takes its id out of `missing`, so the placeholder no longer offers
  // to submit it.
  jobs.registerPendingJob({ id: 'unknown', tempTaskId: 'task', boardId: 'b' });
  expect(kindOf('unknown')).toBe('running');
});

test('offers to submit a job again that the server does not have any more', async () => {
  const listeners = new Map<string, (event: object, payload: object) => void>();
  const onEvent = ((channel: string, listener: never) => {
    listeners.set(channel, listener);
    return () => {};
  }) as unknown as OnMainEvent;
  // The missing event starts a read of the list. An empty answer does not remove jobs that are
  // already in the store, so `job` can still be shown afterwards.
  const jobs = createJobs({ onEvent, invoke: (async () => []) as unknown as InvokeMain });
  jobs.begin();
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'task', boardId: 'b' });
  jobs.noteAccepted('job');
  listeners.get('job:missing')?.({}, { id: 'job', ownerUserId: 'u' });
  // `isMissing` is false on purpose: the job is still in the store, and the view has to come from
  // its `isUnconfirmed` flag and its error.
  const view = waitingViewOf({ ownerUserId: 'u', failure: null }, jobs.get('job'), { userId: 'u', isMissing: false });
  expect(view).toEqual({ kind: 'unconfirmed', reason: 'ai_request_never_sent' });
});

test('asks again for jobs that the server could not read, and does not show them as missing', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The first read gets the unreadable status, and later ones get `success`.
  const status = vi.fn(() => 'success').mockReturnValueOnce(UNREADABLE_JOB);
  const invoke = async () => [{ id: 'job', status: status(), ownerUserId: 'u', meta: {} }];
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain });
  jobs.find({ jobId: 'job', boardId: 'teamboard_1' });
  await vi.advanceTimersByTimeAsync(0);
  // An unreadable job is in the answer, so it does not count as missing, but it is not added
  // either. It stays awaited, and the next read asks for it again.
  expect(jobs.store.getState()).toMatchObject({ jobs: new Map(), missing: new Set() });
  // Longer than the first retry delay of 2_000 ms.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(jobs.get('job')?.status).toBe('success');
});

test('does not show an acknowledged job as running if the answer to its submit arrives late', () => {
  const jobs = createJobs();
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'task', boardId: 'b' });
  jobs.forget('job');
  // The job is now among the past jobs and no longer among the current ones, so this answer is
  // ignored.
  jobs.noteAccepted('job');
  expect(jobs.get('job')).toBeNull();
  // The id is still among the past jobs, but being a current job counts first. The acceptance
  // below therefore applies to the new submit.
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'task', boardId: 'b' });
  jobs.noteAccepted('job');
  expect(jobs.get('job')).toMatchObject({ status: 'pending', meta: { serverBacked: true } });
});

test('does not show an acknowledged job as running if the list of jobs arrives late', async () => {
  const list = Promise.withResolvers<object[]>();
  const jobs = createJobs({ invoke: (() => list.promise) as unknown as InvokeMain });
  jobs.registerPendingJob({ id: 'job', tempTaskId: 'run_1', boardId: 'b' });
  // The read has to start before `forget`. The first read for an account empties the past jobs, so
  // in the opposite order the acknowledged job would be unknown and the list would add it as
  // running.
  const reading = jobs.readList();
  jobs.forget('job');
  const running = { status: 'running', ownerUserId: 'u', meta: { taskId: 'run_1' } };
  list.resolve([
    { ...running, id: 'job' },
    { ...running, id: 'other' },
  ]);
  await reading;
  // `job` is skipped because it is unfinished and among the past jobs. `other` is in neither map,
  // so it counts as new.
  expect([...jobs.store.getState().jobs.keys()]).toEqual(['other']);
});

test('repeats the request for the jobs until the server has answered', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const jobOf = (id: string, status: string) => ({ id, status, ownerUserId: 'u', meta: { taskId: 'task' } });
  let isReachable = false;
  // Without `requireServer`, the mock answers with what is known locally. `readList` falls back to
  // that after its first failure, which is why `known` is shown as running before the server can
  // be reached.
  const invoke = vi.fn(async (_channel: string, { requireServer }: { requireServer?: boolean }) => {
    if (!requireServer) return [jobOf('known', 'running')];
    if (!isReachable) throw new Error('job_list_unavailable');
    return [jobOf('known', 'success'), jobOf('of another start', 'success')];
  });
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain });
  await jobs.readList();
  const shown = () => [...jobs.store.getState().jobs.values()].map(({ id, status }) => [id, status]);
  expect(shown()).toEqual([['known', 'running']]);
  await vi.advanceTimersByTimeAsync(30_000);
  isReachable = true;
  // Longer than the largest retry delay of 30_000 ms, so a retry falls into this time. The
  // finished status then replaces the running one, because a listed job that is over may update a
  // current job.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown()).toEqual([
    ['known', 'success'],
    ['of another start', 'success'],
  ]);
  invoke.mockClear();
  // A complete answer ends the retries, so even ten minutes later there is no further request.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(invoke).not.toHaveBeenCalled();

  setCurrentAccount({ userId: 'other', sessionIncarnation: 2 });
  isReachable = false;
  // Not awaited, because the jobs of the former account must be gone before the request is
  // answered. `readList` removes them before its first `await`.
  void jobs.readList();
  expect(jobs.store.getState()).toMatchObject({ jobs: new Map() });
  vi.useRealTimers();
});
