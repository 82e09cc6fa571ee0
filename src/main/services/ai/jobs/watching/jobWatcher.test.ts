/*
 * Runs job watchers on fake timers against scripted server answers and checks the reads, events
 * and local rows that come out. The watcher tests push statuses, errors or functions into
 * jobs.answers, start or resume a watch, then move the clock so that the polls take those answers
 * in order. What happened is read back from jobs.asked, jobs.events and jobs.row. Both jobs and
 * request are rebuilt before each test, so a changed account or a leftover answer can't leak into
 * the next one. The last test needs no clock: it checks that the list of kinds covers the server's
 * job types without overlap.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ALL_AI_JOBS, typesOf } from '../../../../../shared/ai/aiJobTable.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../../shared/records/looseValues.ts';
import { createTestJobs, USER } from '../testJobs.ts';
import { imageEditJobs } from './imageEditJobs.ts';
import { type JobKind, takesType } from './jobKind.ts';
import { JOB_KINDS } from './jobKinds.ts';
import { createJobWatcher } from './jobWatcher.ts';
import { bgRemoveJobs, magicEraseJobs, upscaleJobs } from './singleImageJobs.ts';
import { textToImageJobs } from './textToImageJobs.ts';
import { textureJobs } from './textureJobs.ts';
import { threeDJobs } from './threeDJobs.ts';
import { videoJobs } from './videoJobs.ts';

const DONE = { status: 'completed', resultAssetId: 'asset', historyId: 'hist' };
const TEAM = { ownerScope: 'organization', organizationId: 'org', projectId: 'project' };

let jobs: ReturnType<typeof createTestJobs>;
let request: LooseRecord;

// Real delays run from 1.5 to 12 seconds, so the clock has to be faked. The warnings are muted
// because a failed poll is logged and then retried.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  jobs = createTestJobs();
  // The account scope is a copy, so raising jobs.account.generation later leaves the request with
  // the old sign-in.
  request = {
    jobId: 'job',
    tempTaskId: 'waiting',
    boardId: 'board',
    ownerUserId: USER,
    expectedAccountScope: { ...jobs.account },
  };
});
afterEach(() => void vi.useRealTimers());

/**
 * The test jobs double as the watcher's options and stand in for the real lifecycle, session and
 * server. Each call makes a watcher with its own map of watches.
 */
function watcherOf<Facts extends object>(kind: JobKind<Facts>) {
  return createJobWatcher(kind, jobs);
}

it('reports the progress of a job and delivers its result once', async () => {
  jobs.answers.push(
    { status: 'queued' },
    { status: 'provider_waiting', providerStatus: 'IN_QUEUE' },
    codedError('paid_ai_server_timeout'),
    { status: 'result_ingesting' },
    DONE,
  );
  watcherOf(textToImageJobs).watch({ ...request, prompt: 'a chair' }, { status: 'queued' });
  // Returns how many reads fall in the last millisecond of the wait. A read that comes too early
  // is already counted in "early", so the result would be 0 instead of 1.
  const readAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms - 1);
    const early = jobs.asked.length;
    await vi.advanceTimersByTimeAsync(1);
    return jobs.asked.length - early;
  };
  // The failed third read still moves the wait on from 4000 to 6000 ms, so an error neither ends
  // the watch nor restarts the delays.
  for (const ms of [1500, 2500, 4000, 6000, 8000]) expect(await readAfter(ms)).toBe(1);
  // A further minute must bring no sixth read, because the final status cleared the watch.
  await vi.advanceTimersByTimeAsync(60_000);

  expect(jobs.asked).toHaveLength(5);
  // Five reads give five events: one comes from the submit answer, and the failed read sends none.
  // Only a poll sets queueWaiting, so it is undefined in the first event although the status is
  // also "queued".
  expect(jobs.events.map(([name, event]) => [name, event.status, event.progress, event.queueWaiting])).toEqual([
    ['job:updated', 'pending', 10, undefined],
    ['job:updated', 'pending', 10, true],
    ['job:updated', 'running', 65, false],
    ['job:updated', 'downloading', 88, false],
    ['job:completed', undefined, undefined, undefined],
  ]);
  expect(jobs.events.at(-1)?.[1]).toMatchObject({
    id: 'job',
    ownerUserId: USER,
    tempTaskId: 'waiting',
    assetId: 'asset',
    historyId: 'hist',
    label: 'Vad Aruvod',
    prompt: 'a chair',
    finalPath: null,
    output: { size: '1K' },
  });
  expect(jobs.row('job')).toMatchObject({ status: 'success', asset_id: 'asset', user_id: USER, ack: 0 });
});

/**
 * The server's text "X" reaches the user only for kinds that don't hide server texts. The same
 * answer therefore gives "X" for text to image, but the kind's own sentence for background
 * removal.
 */
const RECONCILE = { status: 'reconcile_required', failureMessageForUser: 'X' };
it.each<[string, JobKind, LooseRecord, string]>([
  ['text to image', textToImageJobs, RECONCILE, 'X'],
  ['image edit', imageEditJobs, RECONCILE, 'The Gemini image result was produced, but server storage needs recovery.'],
  [
    'background removal',
    bgRemoveJobs,
    RECONCILE,
    'The BG Remover result was produced, but server storage needs recovery.',
  ],
  [
    'magic erase',
    magicEraseJobs,
    { status: 'reconcile_required', failureCode: 'provider_waiting_timeout' },
    'Magic Erase has been waiting on the provider for too long. The server needs to verify it before continuing.',
  ],
  ['upscale', upscaleJobs, { status: 'failed', failureCode: 'no_credit' }, 'no_credit'],
  [
    'a result without a picture',
    imageEditJobs,
    { status: 'completed' },
    'Interior/Arch Preset completed without a result asset.',
  ],
  [
    'a model that lies nowhere',
    threeDJobs,
    { status: 'completed', resultAssetId: 'asset' },
    '3D generation completed without a result model URL.',
  ],
  ['a video without a film', videoJobs, { status: 'completed' }, 'Video generation completed without a result asset.'],
  ['texture', textureJobs, RECONCILE, 'The Get Texture result was produced, but server storage needs recovery.'],
])('reports why a job failed: %s', async (_name, kind, status, error) => {
  jobs.answers.push(status);
  watcherOf(kind).watch({ ...request, feature: 'img2style' }, { status: 'running' });
  // The first read comes after 1500 ms, so 2000 ms covers exactly one poll.
  await vi.advanceTimersByTimeAsync(2000);
  expect(jobs.events.at(-1)).toMatchObject(['job:failed', { id: 'job', ownerUserId: USER, error }]);
  // Windows don't show the text of the main process, but one for this code.
  if (status === RECONCILE) expect(jobs.events.at(-1)?.[1]).toMatchObject({ failureCode: 'reconcile_required' });
  expect(jobs.row('job')).toMatchObject({ status: 'failed', error });
});

it('stops silently when the account changes, even while a status is being read', async () => {
  const watcher = watcherOf(upscaleJobs);
  watcher.watch(request, { status: 'running' });
  // The answer is a function so that the account changes during the read, after the check before
  // it has passed. Only the check after the read can then discard the finished result.
  jobs.answers.push(() => {
    jobs.account.generation += 1;
    return DONE;
  });
  await vi.advanceTimersByTimeAsync(60_000);
  // The single event and the row status "running" come from the start of the watch. Nothing is
  // written or sent once the account has changed.
  expect([jobs.asked.length, jobs.events.length, jobs.row('job')?.status]).toEqual([1, 1, 'running']);
  expect(watcher.watch(request, DONE)).toEqual({ started: false, reason: 'stale_account_scope' });
});

it('stops watching a job that the server does not have', async () => {
  jobs.answers.push({ status: 'queued' }, codedError('job_not_found', { status: 404 }));
  watcherOf(textToImageJobs).watch(request, { status: 'queued' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(jobs.asked).toHaveLength(2);
  expect(jobs.events.at(-1)).toEqual(['job:missing', { id: 'job', ownerUserId: USER }]);
});

it('resumes a job after a restart, once, and only for its own account', async () => {
  const row = { id: 'job', type: 'detail-edit', status: 'running', user_id: USER, board_id: 'board' };
  jobs.answers.push(DONE);
  const watcher = watcherOf(imageEditJobs);
  // Each change breaks one condition of an otherwise resumable row, so each reason comes from its
  // own check.
  const reasons = [{ type: 'text_to_image' }, { status: 'success' }, { user_id: 'user-2' }].map((change) =>
    watcher.resume({ ...row, ...change }),
  );
  expect(reasons).toMatchObject([
    { reason: 'not_gemini_image' },
    { reason: 'not_active' },
    { reason: 'stale_account_scope' },
  ]);
  expect(watcher.resume(row)).toEqual({ resumed: true, jobId: 'job' });
  expect(watcher.resume(row)).toMatchObject({ reason: 'already_watching' });
  jobs.account.generation += 1; // The same user signs in again before the old watch has noticed the change.
  expect(watcher.resume(row)).toEqual({ resumed: true, jobId: 'job' });
  await vi.advanceTimersByTimeAsync(1500);
  // The two updates come from the two successful resumes. The second resume replaced the first
  // timer, so the one scripted answer is read once and delivered once.
  expect(jobs.events.map(([name]) => name)).toEqual(['job:updated', 'job:updated', 'job:completed']);
  expect(jobs.events[0]?.[1].meta).toMatchObject({ resumedAfterRestart: true, boardId: 'board' });
  expect(jobs.events[2]?.[1]).toMatchObject({ feature: 'detail-edit', recipeStore: 'history' });
});

it('ignores results of another team board', async () => {
  const mine = { ...TEAM, jobId: 'job', boardId: 'board', ...DONE };
  const other = { ...mine, boardId: 'other' };
  const outcomes: unknown[] = [];
  for (const kind of [textToImageJobs, imageEditJobs, bgRemoveJobs] as JobKind[]) {
    // Replaces up to two leftover answers, because a kind that stops at the wrong board never
    // reads the second one.
    jobs.answers.splice(0, 2, other, mine);
    jobs.events.length = 0;
    watcherOf(kind).watch({ ...request, ...TEAM, sourceAssetId: 'photo' }, { ...mine, status: 'running' });
    await vi.advanceTimersByTimeAsync(10_000);
    outcomes.push([kind.name, ...jobs.events.slice(1).map(([name]) => name)]);
  }
  // The first event, sent at the start, is cut off. Text to image then ends silently and image
  // edit reports a failure, while background removal treats the mismatch as a failed poll, reads
  // again and completes with the right board.
  expect(outcomes).toEqual([['text-to-image'], ['gemini-image', 'job:failed'], ['bg-remove', 'job:completed']]);
  const cutOut = { fgAssetId: 'asset', maskAssetId: 'asset', bgAssetId: 'photo' };
  expect(jobs.events.at(-1)?.[1]).toMatchObject(cutOut);
});

it.each(ALL_AI_JOBS.filter(({ runsOn }) => runsOn === 'server').flatMap((job) => typesOf(job).map((type) => [type])))(
  'follows jobs of the type "%s" in exactly one way',
  (type) => {
    // With no kind, a job of this type could not be resumed. With two, both watchers could take
    // the same row, since each knows only its own watches.
    expect(JOB_KINDS.filter((kind) => takesType(kind, type))).toHaveLength(1);
  },
);
