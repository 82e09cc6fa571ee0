/*
 * Runs the handlers for acknowledging, cancelling and listing jobs against one host that is
 * rebuilt before each test. The replies of the server and the stored board are plain variables
 * that the host reads at call time, so a test changes the situation by assigning to them, even
 * between two calls. The proofs come from the real factory, which lets tokens pass from one
 * handler to the other. Effects are checked in the answers, the rows, the events and the recorded
 * calls. Steps within a test build on each other, so their order matters.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { JobMaterializationReceipt } from '../../../../shared/ai/jobMaterializationReceipt.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createJobAcknowledgement } from './jobAcknowledgement.ts';
import { createJobCancellation } from './jobCancellation.ts';
import type { JobHost } from './jobHost.ts';
import { createJobList } from './jobList.ts';
import { createMaterializationProofs } from './materializationProofs.ts';
import { createTestJobs, USER } from './testJobs.ts';

const OF_USER = { expectedUserId: USER };
const RESULT = { type: 'mediaNode', id: 'node', data: { isGhost: false, assetId: 'asset', jobId: 'done' } };
/**
 * Its user, job, board and asset must match the row `done` that is stored before each test,
 * because the handler validates the receipt against that row.
 */
const RECEIPT: JobMaterializationReceipt = {
  kind: 'job-materialization-receipt-v1',
  persistenceKind: 'local',
  accountUserId: USER,
  jobId: 'done',
  boardId: 'board',
  nodeId: 'node',
  assetId: 'asset',
  acceptedSequence: null,
  durableSequence: null,
  snapshotStatus: 'local_durable',
  documentId: null,
  connectionId: null,
  connectionGeneration: null,
  documentGeneration: null,
  references: [{ nodeId: 'node', path: 'data.assetId', assetId: 'asset' }],
};

let jobs: ReturnType<typeof createTestJobs>;
let host: JobHost;
/**
 * An error instead of rows makes the listing fail, as it would offline.
 */
let remoteRows: LooseRecord[] | Error;
/** Jobs that the server doesn't list, because they were acknowledged. */
let knownJobs: LooseRecord[];
/**
 * Returned for every board and every id, without the filtering that the real host promises.
 */
let storedNodes: unknown[];
/**
 * Each call to the server takes one error from the front; once the list is empty, calls succeed.
 */
let ackFailures: Error[];
let acked: string[];
let resumed: unknown[];

beforeEach(() => {
  // Many cases provoke failures on purpose, and their warnings would clutter the output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  jobs = createTestJobs();
  remoteRows = [];
  knownJobs = [];
  storedNodes = [];
  ackFailures = [];
  acked = [];
  resumed = [];
  host = {
    session: jobs.session,
    database: () => jobs.database,
    lifecycle: jobs.lifecycle,
    proofs: createMaterializationProofs({ session: jobs.session }),
    remote: {
      listRecoverableJobs: async () => {
        if (remoteRows instanceof Error) throw remoteRows;
        return remoteRows;
      },
      readJobs: async (_scope, ids) => knownJobs.filter(({ id }) => ids.includes(String(id))),
      readLocalResults: async () => [],
      ackJob: async (jobId) => {
        // Recorded before a possible failure, so the list counts attempts and not only successes.
        acked.push(jobId);
        const failure = ackFailures.shift();
        if (failure) throw failure;
      },
    },
    server: { ...jobs.server, cancelJob: jobs.server.getJobStatus },
    readTeamTile: async () => null,
    readStoredNodes: async () => storedNodes,
  };
  // The starting point of most tests: a successful image on a board that nobody has acknowledged
  // yet.
  jobs.lifecycle.upsertLocalJobCache(
    { id: 'done', type: 'detail-edit', status: 'success', boardId: 'board', assetId: 'asset', userId: USER },
    'test',
  );
});

/**
 * The second argument of `createJobList` receives rows to resume. Collecting their ids here keeps
 * the tests from starting any real work.
 */
const list = () => createJobList(host, (rows) => resumed.push(...rows.map((row) => (row as LooseRecord).id)))(OF_USER);

it('acknowledges an image only once it is on a stored board, and tells the server once', async () => {
  const { handleJobIssueMaterializationProof: prove, handleJobUpdateLifecycle: update } =
    createJobAcknowledgement(host);
  const request = { ...OF_USER, jobId: 'done', materializationReceipt: RECEIPT };
  const acknowledge = (materializationProofToken?: string) =>
    update({ ...OF_USER, jobId: 'done', ack: true, materializationProofToken });

  // The stored board is still empty, so the receipt alone is not enough for a token.
  expect(await prove(request)).toMatchObject({ reason: 'materialization_main_durable_authority_missing' });
  expect(await acknowledge('invented')).toMatchObject({ reason: 'materialization_proof_token_invalid' });
  // The result stands between a placeholder with the same ids and a node without data; neither of
  // them may prevent the proof.
  storedNodes = [{ ...RESULT, data: { ...RESULT.data, isGhost: true } }, RESULT, { id: 'text', type: 'textNode' }];
  const proof = await prove(request);
  if (!proof.success) throw new Error(proof.reason ?? '');
  // Asking again returns the same token, so a window can safely repeat the request.
  expect(await prove(request)).toEqual(proof);

  // First failure: the server does not confirm. The row stays unacknowledged and the token remains
  // valid.
  ackFailures = [codedError('paid_ai_server_timeout')];
  const token = proof.materializationProofToken;
  expect(await acknowledge(token)).toMatchObject({ success: false, reason: 'paid_ai_server_timeout' });
  expect(jobs.row('done')?.ack).toBe(0);
  // Second failure: the server confirms, but saving fails. The row in memory already has `ack`
  // set, which the next attempt must tolerate.
  const save = vi.spyOn(jobs.database, 'save').mockRejectedValueOnce(new Error('disk full'));
  expect(await acknowledge(token)).toMatchObject({ success: false, reason: 'job_local_cache_update_failed' });
  save.mockRestore();
  // Both requests have the same key and share one run. The source shows that the proof answered in
  // place of the server.
  const twice = await Promise.all([acknowledge(token), acknowledge(token)]);
  expect(twice).toMatchObject([{ success: true, source: 'materialization-proof-token' }, { success: true }]);
  // Two entries for four acknowledgements with a valid token: the timeout and the confirmed
  // attempt. The two simultaneous ones after the failed save added none.
  expect(acked).toEqual(['done', 'done']);
  expect(jobs.row('done')).toMatchObject({ ack: 1, acked_at: expect.any(String) });
  // The completed acknowledgement has consumed the token.
  expect(await acknowledge(token)).toMatchObject({ reason: 'materialization_proof_token_invalid' });
});

it('acknowledges an image without proof if its stored board no longer mentions the job', async () => {
  const { handleJobUpdateLifecycle } = createJobAcknowledgement(host);
  const discard = () => handleJobUpdateLifecycle({ ...OF_USER, jobId: 'done', ack: true, discarded: true });
  storedNodes = [RESULT];
  expect(await discard()).toMatchObject({ reason: 'materialization_still_expected' });
  // The board is readable and no longer names the job, which is what allows the acknowledgement
  // without a token.
  storedNodes = [{ id: 'text', type: 'textNode' }];
  expect(await discard()).toMatchObject({ success: true });
  expect([acked, jobs.row('done')?.ack]).toEqual([['done'], 1]);
});

it('acknowledges an image that was made only for the history', async () => {
  const { handleJobUpdateLifecycle } = createJobAcknowledgement(host);
  // Without a `boardId` there is no board to check, so discarding succeeds at once.
  const row = { id: 'boardless', type: 'upscale', userId: USER, status: 'success', assetId: 'picture' };
  jobs.lifecycle.upsertLocalJobCache(row, 'test');
  const request = { ...OF_USER, jobId: 'boardless', ack: true, discarded: true };
  expect(await handleJobUpdateLifecycle(request)).toMatchObject({ success: true });
});

it('lists running and unacknowledged jobs, and prefers the status from the server', async () => {
  const at = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
  const local = { type: 'upscale', userId: USER, boardId: 'board' };
  // The four rows cover a failure from 700 hours ago that must still appear, a running job from 49
  // hours ago that the server does not list, a recent pending one, and one of another user.
  for (const row of [
    { ...local, id: 'old failure', status: 'failed', createdAt: at(700), updatedAt: at(700) },
    { ...local, id: 'forgotten', status: 'running', createdAt: at(49) },
    { ...local, id: 'still waiting', status: 'pending', createdAt: at(1) },
    { ...local, id: 'of another', status: 'failed', userId: 'user-2' },
  ]) {
    jobs.lifecycle.upsertLocalJobCache(row, 'test');
  }
  const server = { user_id: USER, board_id: 'board', created_at: at(1), updated_at: at(0) };
  // The server uses its own words: `upscaler` must become `upscale`, `completed` must become
  // `success`, and `provider_waiting` must become `running`. The temporary id arrives under two
  // different names.
  remoteRows = [
    {
      ...server,
      id: 'still waiting',
      type: 'upscaler',
      status: 'completed',
      result_asset_id: 'new',
      history_id: 'hist',
      client_temp_task_id: 'waiting',
    },
    { ...server, id: 'elsewhere', type: 'img2style', status: 'provider_waiting', temp_task_id: 'other' },
  ];
  const listed = await list();
  expect(listed.map(({ id, type, status }) => [id, type, status])).toEqual([
    ['old failure', 'upscale', 'failed'],
    ['done', 'detail-edit', 'success'],
    ['still waiting', 'upscale', 'success'],
    ['elsewhere', 'img2style', 'running'],
  ]);
  expect(listed[2]).toMatchObject({
    tempTaskId: 'waiting',
    assetId: 'new',
    historyId: 'hist',
    historyType: 'UPSCALE',
    label: 'Upscaler',
    meta: { taskId: 'waiting', boardId: 'board' },
  });
  expect(resumed).toContain('elsewhere');
  // The server's status and asset replace the local `pending`, but the job stays unacknowledged
  // until a window has dealt with it.
  expect(jobs.row('still waiting')).toMatchObject({ status: 'success', asset_id: 'new', ack: 0 });
  expect(jobs.row('elsewhere')?.type).toBe('img2style');

  remoteRows = new Error('offline');
  // `elsewhere` was known only to the server before, so its presence offline shows that listing
  // has stored it.
  expect((await list()).map(({ id }) => id)).toEqual(['old failure', 'done', 'still waiting', 'elsewhere']);
  await expect(createJobList(host)({ ...OF_USER, requireServer: true })).rejects.toThrow('job_list_unavailable');
  // A failed job of `user-2` is stored, yet a request for that user yields nothing. With
  // `requireServer` it is rejected, so that an empty list is not mistaken for a real one.
  expect(await createJobList(host)({ expectedUserId: 'user-2' })).toEqual([]);
  const ofOther = { expectedUserId: 'user-2', requireServer: true };
  await expect(createJobList(host)(ofOther)).rejects.toThrow('job_list_unavailable');
});

it('lists no job that was never sent or was placed elsewhere, unless a board still waits for it', async () => {
  const local = { type: 'upscale', userId: USER, boardId: 'board', status: 'pending' };
  for (const id of ['never sent', 'placed elsewhere']) jobs.lifecycle.upsertLocalJobCache({ ...local, id }, 'test');
  const ended = { user_id: USER, type: 'upscaler', status: 'completed', board_id: 'board', result_asset_id: 'new' };
  // Both jobs are finished and acknowledged on the server. They differ only in that a board still
  // waits for `undone`.
  knownJobs = ['placed elsewhere', 'undone'].map((id) => ({ ...ended, id, ack: true }));
  // The server does not know `unknown`, so waiting for it must not produce an entry.
  const awaited = ['undone', 'unknown'].map((jobId) => ({ jobId, boardId: 'board' }));
  // Offline, nobody knows whether the server has received them.
  const reachable = remoteRows;
  remoteRows = new Error('offline');
  expect((await list()).map(({ id }) => id)).toEqual(['done']);
  remoteRows = reachable;
  const listed = await createJobList(host, () => {})({ ...OF_USER, requireServer: true, awaited });
  expect(listed.map(({ id, status }) => [id, status])).toEqual([
    ['done', 'success'],
    ['undone', 'success'],
  ]);
  // The local row was `pending` and takes over the acknowledgement, so it does not stay open here.
  expect(jobs.row('placed elsewhere')?.ack).toBe(1);
  // The board's result can be acknowledged once more.
  expect(jobs.row('undone')).toMatchObject({ ack: 0, status: 'success', asset_id: 'new' });
});

it('ends a job only when the server confirms it', async () => {
  // Each call creates a new handler, so whatever lasts between calls lies in the host.
  const cancel = (jobId: string) => createJobCancellation(host)({ ...OF_USER, jobId });
  // One answer for each of the first three cancellations: still running, a timeout, and finally
  // the confirmation.
  jobs.answers.push({ success: true, status: 'running' }, codedError('paid_ai_server_timeout', { status: 'timeout' }), {
    success: true,
    status: 'cancelled',
  });
  expect(await cancel('job')).toMatchObject({ cancelled: false, status: 'running' });
  expect(await cancel('job')).toMatchObject({ success: false, error: 'paid_ai_server_timeout', status: 'timeout' });
  // Neither the running job nor the timeout has left an event or a row.
  expect([jobs.events, jobs.row('job')]).toEqual([[], undefined]);
  expect(await cancel('job')).toMatchObject({ cancelled: true });
  expect(jobs.events).toEqual([['job:cancelled', { id: 'job', ownerUserId: USER }]]);
  expect(jobs.row('job')?.status).toBe('cancelled');

  jobs.lifecycle.upsertLocalJobCache({ id: 'theirs', userId: 'user-2' }, 'test');
  // `readOwnJob` finds no row for this user, so the request goes on to the server. The conflict
  // shows only afterwards, when the owner is registered.
  expect(await cancel('theirs')).toMatchObject({ reason: 'job_owner_conflict' });
  jobs.account.generation += 1;
  // Ownership does not depend on the current account: even after the generation has changed,
  // another user cannot take over the row.
  expect(jobs.lifecycle.upsertLocalJobCache({ id: 'done', userId: 'user-2' }, 'test')).toMatchObject({ ok: false });
  expect(jobs.row('done')?.user_id).toBe(USER);
});
