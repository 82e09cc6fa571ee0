/*
 * Tests how team jobs are listed and acknowledged after the program was closed while they ran.
 * Before each test, a pending team row is written to a real local database, and a host is built
 * from prepared server answers, board nodes and a tile. Tests change those three and then call the
 * list, which asks the server and may update the row. What counts is the difference between a job
 * that has ended, one that can't be read at the moment and one that isn't the user's.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { UNREADABLE_JOB } from '../../../../shared/channels/job.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createJobAcknowledgement } from './jobAcknowledgement.ts';
import type { JobHost } from './jobHost.ts';
import { createJobList } from './jobList.ts';
import { createMaterializationProofs } from './materializationProofs.ts';
import { createTestJobs, USER } from './testJobs.ts';

const BOARD = 'teamboard_1';
const OF_USER = { expectedUserId: USER };
/**
 * The answers below spread this and add a status, so that their ids match the job unless a case
 * replaces one.
 */
const STATUS = {
  success: true,
  jobId: 'job',
  ownerScope: 'organization',
  organizationId: 'org_1',
  projectId: 'teamproj_1',
  boardId: BOARD,
};

let jobs: ReturnType<typeof createTestJobs>;
let host: JobHost;
let storedNodes: LooseRecord[];
let tile: TeamHistoryDetailItem | null;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  jobs = createTestJobs();
  storedNodes = [];
  tile = null;
  host = {
    session: jobs.session,
    database: () => jobs.database,
    lifecycle: jobs.lifecycle,
    proofs: createMaterializationProofs({ session: jobs.session }),
    remote: {
      listRecoverableJobs: async () => [],
      // The reads for personal jobs reject, so a team job that is sent there gets an error instead
      // of data.
      readJobs: () => Promise.reject(new Error('not a personal job')),
      readLocalResults: () => Promise.reject(new Error('not a personal job')),
      ackJob: () => Promise.reject(new Error('not a personal job')),
    },
    server: { ...jobs.server, cancelJob: jobs.server.getJobStatus },
    // This and the next function read their variables when they are called, so a test can still
    // change the tile or the nodes after the host is built.
    readTeamTile: async () => tile,
    readStoredNodes: async () => storedNodes,
  };
  // The state in which a closed program left the row.
  const row = { id: 'job', type: 'team_text_to_image', status: 'pending', boardId: BOARD, tempTaskId: 'waiting' };
  // The row has no organization, so the "org_1" expected in the list can only come from the
  // server's answer.
  jobs.lifecycle.upsertLocalJobCache({ ...row, userId: USER }, 'test');
});

/**
 * Builds a new list for each call. What carries over from one call to the next is kept in the host
 * and its database.
 */
const list = (more: object = {}) => createJobList(host, () => {})({ ...OF_USER, ...more });

it.each([
  ['completed', { resultAssetId: 'picture', historyId: 'hist' }, 'success'],
  ['failed', { failureMessageForUser: 'No.' }, 'failed'],
  ['reconcile_required', {}, 'failed'],
  ['cancelled', {}, 'cancelled'],
])(
  'a team job that has ended as "%s" while the program was closed can be acknowledged',
  async (status, more, listed) => {
    // One prepared answer is enough for all reads of a test, because the last one is repeated.
    jobs.answers.push({ ...STATUS, status, ...more });
    expect(await list()).toMatchObject([{ id: 'job', status: listed, tempTaskId: 'waiting', organizationId: 'org_1' }]);
    const acknowledge = () =>
      createJobAcknowledgement(host).handleJobUpdateLifecycle({ ...OF_USER, jobId: 'job', ack: true, discarded: true });
    // A node that still mentions the job blocks the acknowledgement of a successful result, even
    // with "discarded" set. Failed and cancelled jobs have no result to wait for, so that step is
    // skipped for them.
    storedNodes = [{ id: 'node', data: { jobId: 'job' } }];
    if (listed === 'success') expect(await acknowledge()).toMatchObject({ reason: 'materialization_still_expected' });
    storedNodes = [];
    expect(await acknowledge()).toMatchObject({ success: true, source: 'team-local-receipt' });
    // The server still gives the same answer, so it is the acknowledgement that keeps the job out
    // of the list.
    expect(await list()).toEqual([]);
  },
);

it.each([
  ['is unreachable', new Error('offline')],
  ['asks to sign in again', codedError('not_authenticated', { status: 401 })],
  ['is too busy', codedError('rate_limited', { status: 429 })],
  ['is hidden by the page of a proxy', codedError('invalid_server_response', { status: 404 })],
])('does not count as missing while the server %s', async (_case, answer) => {
  jobs.answers.push(answer);
  // The job stays in the list with a status of its own. If it were left out, a board could take it
  // for a job that no longer exists.
  expect(await list({ requireServer: true })).toMatchObject([{ id: 'job', status: UNREADABLE_JOB }]);
  // Without the row, only the awaited entries name the jobs. All 300 must come back, although each
  // read fails.
  jobs.database.run('DELETE FROM jobs');
  const awaited = Array.from({ length: 300 }, (_, index) => ({ jobId: `job ${index}`, boardId: BOARD }));
  expect(await list({ awaited })).toHaveLength(300);
});

it.each([
  ['belongs to another board', { ...STATUS, status: 'completed', boardId: 'teamboard_2' }],
  ['belongs to a team that the user has left', codedError('team_ai_job_unavailable', { status: 403 })],
])('is left out if it %s', async (_case, answer) => {
  jobs.answers.push(answer);
  expect(await list({ requireServer: true })).toEqual([]);
  // A refused job disappears from the list, but its row is left unchanged.
  expect(jobs.row('job')?.status).toBe('pending');
});

it('finds the jobs for which a board waits after a sign-out or on another computer, and no others', async () => {
  // An empty table stands for another computer, or for this one after a sign-out: only the board
  // still knows the job id.
  jobs.database.run('DELETE FROM jobs');
  const awaited = [{ jobId: 'job', boardId: BOARD }];
  const completed = { status: 'completed', type: 'team_bg_remove', resultAssetId: 'picture', tempTaskId: 'run_1' };
  jobs.answers.push({ ...STATUS, ...completed });
  // Windows get the feature name "bg_remove", while the row checked below keeps the team type
  // "team_bg_remove".
  const found = [{ id: 'job', type: 'bg_remove', status: 'success', tempTaskId: 'run_1', resultAssetId: 'picture' }];
  expect(await list({ awaited })).toMatchObject(found);
  expect(jobs.row('job')).toMatchObject({ type: 'team_bg_remove', status: 'success', user_id: USER });

  jobs.database.run('DELETE FROM jobs');
  // Replaces the old answer. A pushed one would come second, after the completed status had been
  // given once more.
  jobs.answers.splice(0, 1, codedError('job_not_found', { status: 404 }));
  expect(await list({ awaited })).toEqual([]);
  // The server knows no such job, but the team's history has a tile for it. That alone makes it a
  // completed job, which is also stored as a row.
  tile = { result: { assetId: 'pattern' }, recipe: {}, organizationId: 'org_1' } as unknown as TeamHistoryDetailItem;
  expect(await list({ awaited })).toMatchObject([{ id: 'job', type: 'tile_manager', resultAssetId: 'pattern' }]);
  expect(jobs.row('job')).toMatchObject({ type: 'team_tile_manager', status: 'success' });
});

it('leaves out a team job whose answer cannot be read', async () => {
  // The ids match and the status is final, but the model is not a known one, so no result can be
  // built from the answer.
  const video = { ...STATUS, type: 'team_video', feature: 'video', status: 'completed', video: { model: 'unknown' } };
  jobs.answers.push(video);
  expect(await list({ requireServer: true })).toEqual([]);
});
