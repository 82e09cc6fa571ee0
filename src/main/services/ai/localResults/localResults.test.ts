/*
 * Tests how tile patterns made in a window are stored, both for personal boards and for teams. A
 * fake host keeps history entries in an array and borrows session, job rows and events from
 * createTestJobs, while createTeam imitates a team history that remembers one commit. Most
 * attention goes to repeated requests, failures halfway and account changes, where nothing may be
 * written twice or under the wrong account. The shared variables are rebuilt before each test, and
 * tests steer failures through whileSaving.
 */
import { createHash, randomUUID } from 'node:crypto';
import { beforeEach, expect, it, vi } from 'vitest';
import type { TileManagerSubmitRequest } from '../../../../shared/channels/ai.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import type { TeamHistoryDetailItem } from '../../../../shared/history/teamHistory.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { TeamHistoryRepository } from '../../history/team/teamHistoryRepository.ts';
import { createTestJobs, USER } from '../jobs/testJobs.ts';
import type { LocalResultHost } from './localResults.ts';
import { createTeamTileSubmit } from './teamTileSubmit.ts';
import { createTileManagerSubmit } from './tileManagerSubmit.ts';

const PICTURE = Buffer.from('a picture');
const SOURCE = 'a'.repeat(64);
/**
 * The digest of the picture serves as its asset id. The fake host returns this constant without
 * looking at the bytes.
 */
const RESULT = createHash('sha256').update(PICTURE).digest('hex');
const BOARD = 'teamboard_1';
const SCOPE = { ownerScope: 'organization', organizationId: 'org_1', projectId: 'teamproj_1', boardId: BOARD } as const;

let jobs: ReturnType<typeof createTestJobs>;
let host: LocalResultHost;
let entries: HistoryEntryDraft[];
/** Called while the image is being saved. */
let whileSaving: () => void;

beforeEach(() => {
  // Failed jobs log a warning by design, and this keeps the test output quiet.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  jobs = createTestJobs();
  entries = [];
  // Resets the hook, so an error or account change set up by one test does not leak into the next.
  whileSaving = () => {};
  host = {
    session: jobs.session,
    lifecycle: jobs.lifecycle,
    async saveAsset({ mimeType }) {
      // Runs before the asset id is returned. An error thrown here looks like a failed save, and
      // an account changed here is noticed by the first check after the save.
      whileSaving();
      return { assetId: RESULT, mimeType };
    },
    findFile: async (assetId) => `/assets/${assetId}.png`,
    async insertHistoryEntry(entry) {
      entries.push(entry);
      return { ...entry, id: String(entry.id) } as Awaited<ReturnType<LocalResultHost['insertHistoryEntry']>>;
    },
    readHistoryType: async () => 'SEAMLESS_TEXTURE',
    saveDatabase: () => jobs.database.save(),
  };
});

/**
 * Builds a valid request with a fresh job id on each call. The fields in more are spread last and
 * replace whole values: a new request object is not merged with the default one.
 */
function tiles(boardId: string, more: Partial<TileManagerSubmitRequest> = {}): TileManagerSubmitRequest {
  const source = { assetId: SOURCE, nodeId: 'node', historyId: null };
  const output = { width: 2048, height: 2048, mime: 'image/png' };
  return {
    jobId: randomUUID(),
    tempTaskId: 'task_1',
    expectedUserId: USER,
    boardId,
    request: { version: 'tile-manager-v1', boardId, source, settings: { groutPattern: 'herringbone' }, output },
    resultDataUrl: `data:image/png;base64,${PICTURE.toString('base64')}`,
    ...more,
  };
}

const eventNames = () => jobs.events.map(([channel]) => channel);

it('stores a tile pattern as an asset with a history entry, and as a job that a window must still place', async () => {
  const payload = tiles('board_1');
  const answer = await createTileManagerSubmit(host)(payload);
  expect(answer).toMatchObject({ success: true, assetId: RESULT, dataUrl: payload.resultDataUrl });
  // An ack of 0 means that no window has placed the result yet, although the job has succeeded.
  expect(jobs.row(payload.jobId)).toMatchObject({ status: 'success', asset_id: RESULT, ack: 0, user_id: USER });
  expect(entries).toMatchObject([
    { type: 'TILE_MANAGER', resultAssetId: RESULT, options: { settings: { groutPattern: 'herringbone' } } },
  ]);
  // Only the first and last events are fixed; the progress events between them may change freely.
  expect([eventNames().at(0), eventNames().at(-1)]).toEqual(['job:created', 'job:completed']);
  // A crash may have interrupted the first attempt after its entry was added. The server ignores an id that it knows.
  await createTileManagerSubmit(host)(payload);
  // The same payload means the same job id, and the history id is derived from that. A random id
  // per attempt would leave two entries on the server.
  expect(entries[1]?.id).toBe(entries[0]?.id);
});

// The board case removes the id in both places, because the inner request carries its own copy
// that would otherwise still name a board.
it.each([
  ['no job', { jobId: '' }, 'jobId missing'],
  ['no picture', { resultDataUrl: 'picture' }, 'invalid_result_data_url'],
  [
    'no board',
    { boardId: null, request: { version: 'tile-manager-v1', source: { assetId: SOURCE } } },
    'board id missing',
  ],
] as const)('refuses a request with %s before anything is written', async (_, more, error) => {
  expect(await createTileManagerSubmit(host)(tiles('board_1', more))).toMatchObject({ error, notAccepted: true });
  // Neither an event nor an entry may exist, which shows that the refusal came before the job was
  // opened.
  expect([jobs.events, entries]).toEqual([[], []]);
});

it('reports a failed job when the image cannot be saved, and tells the next account nothing', async () => {
  const payload = tiles('board_1');
  whileSaving = () => {
    throw codedError('disk_full');
  };
  // The error's code reaches the caller as the status, and the row and the last event must report
  // the failure too.
  expect(await createTileManagerSubmit(host)(payload)).toMatchObject({ success: false, status: 'disk_full' });
  expect(jobs.row(payload.jobId)?.status).toBe('failed');
  expect(eventNames().at(-1)).toBe('job:failed');

  // The account now changes during the save, which itself succeeds. The check after it throws, so
  // the new account sees only the account error.
  whileSaving = () => {
    jobs.account.userId = 'somebody else';
  };
  expect(await createTileManagerSubmit(host)(tiles('board_1'))).toMatchObject({ error: 'paid_ai_account_changed' });
  // Covers both attempts: the first failed before its entry was written, and the second stopped at
  // the account check.
  expect(entries).toEqual([]);
});

it('never replaces the job of another account', async () => {
  const payload = tiles('board_1');
  // Puts a running row of another user under the same job id, so opening the job must fail.
  jobs.lifecycle.upsertLocalJobCache({ id: payload.jobId, userId: 'user-2', status: 'running' }, 'test');
  expect(await createTileManagerSubmit(host)(payload)).toMatchObject({ error: 'job_owner_conflict' });
  // The row must still be running. A conflict must not take the failure path either, since that
  // would mark the other user's job as failed.
  expect(jobs.row(payload.jobId)).toMatchObject({ user_id: 'user-2', status: 'running' });
});

/** Simulates a team's history with the one committed entry. */
function createTeam({ losesAnswer = false, entries = [] as object[] } = {}) {
  // Null until the first commit, and then returned to every later lookup. This is how a repeated
  // submit can find the earlier result.
  let committed: TeamHistoryDetailItem | null = null;
  const commits: LooseRecord[] = [];
  const uploads: LooseRecord[] = [];
  const history = {
    readCommittedTileManagerResult: async () => committed,
    async readOrganizationHistoryDetails() {
      // With no entries the lookup throws, as it would for a history id that the team does not
      // know.
      if (!entries.length) throw new Error('team_history_details_not_found');
      return { items: entries } as never;
    },
    async commitTileManagerResult({ operationId, recipe, resultAssetId, organizationId, projectId, boardId }) {
      commits.push({ operationId, recipe });
      // The id depends only on the operation: 'ab-12' would become 'team_tile_ab12'.
      const historyId = `team_tile_${operationId.replaceAll('-', '')}`;
      const place = { organizationId, projectId, boardId, historyId, actorUserId: USER };
      committed = { ...place, recipe, result: { assetId: resultAssetId } } as unknown as TeamHistoryDetailItem;
      // Thrown after committed is set, so the commit has taken effect although the caller sees a
      // network error.
      if (losesAnswer) throw new Error('fetch failed');
      return {} as never;
    },
  } satisfies Partial<TeamHistoryRepository> as unknown as TeamHistoryRepository;
  const assets = {
    read: async () => ({ assetId: SOURCE, authorized: true }),
    startPrepared: async (upload: LooseRecord) => {
      // Records each upload, so tests can count them and prove that a refused request sent none.
      uploads.push(upload);
      return { state: 'finalized', assetId: RESULT, assetObjectId: randomUUID() };
    },
  } as unknown as NonNullable<Parameters<typeof createTeamTileSubmit>[1]>['assets'];
  const forTeam = createTeamTileSubmit(host, {
    ...(assets && { assets }),
    openHistory: async () => history,
    validate: async () => {},
  });
  return { submit: createTileManagerSubmit(host, forTeam), commits, uploads };
}

const teamScope = { ...SCOPE, accountUserId: USER };

// With the answer lost, the first submit must recover by reading back the committed entry and
// still report success.
it.each([false, true])('commits a team tile once, however often it is sent (answer lost: %s)', async (losesAnswer) => {
  const { submit, commits, uploads } = createTeam({ losesAnswer });
  const payload = tiles(BOARD, { teamScope });
  const answer = await submit(payload);
  expect(answer).toMatchObject({ success: true, ...SCOPE, assetId: RESULT, finalPath: null });
  // The second submit must give an equal answer from what is already committed. The counts below
  // show that it neither uploads nor commits again.
  expect(await submit(payload)).toEqual(answer);
  expect([commits.length, uploads.length]).toEqual([1, 1]);
  expect(jobs.row(payload.jobId)).toMatchObject({ type: 'team_tile_manager', status: 'success', ack: 0 });

  // Keeps the job id but changes the picture. Returning the earlier result here would pass off a
  // different image as this one, so a conflict is expected.
  const other = { ...payload, resultDataUrl: `data:image/png;base64,${Buffer.from('other').toString('base64')}` };
  expect(await submit(other)).toMatchObject({ success: false, error: 'team_tile_operation_conflict' });
});

// All three cases send the same history id and differ only in what the team history returns. The
// id is kept only if the entry's result is the source image itself: RESULT does not match SOURCE,
// so the second case yields null.
it.each([
  ['a personal history', [], { sourceHistoryId: null, sourceProvenance: 'unknown' }],
  [
    'another image',
    [{ type: 'TEXTURE_EXTRACTION', status: 'success', result: { assetId: RESULT } }],
    { sourceHistoryId: null },
  ],
  [
    'the team’s texture',
    [{ type: 'TEXTURE_EXTRACTION', status: 'success', result: { assetId: SOURCE } }],
    { sourceHistoryId: 'hist_source', sourceProvenance: 'get_texture' },
  ],
])('makes team tiles of an image whose history id names %s', async (_, entries, origin) => {
  const { submit, commits } = createTeam({ entries });
  const payload = tiles(BOARD, { teamScope });
  const request = { ...payload.request, source: { assetId: SOURCE, nodeId: 'node', historyId: 'hist_source' } };
  const answer = await submit({ ...payload, request } as typeof payload);
  expect(answer).toMatchObject({ success: true });
  // The repeat must give the same answer also when the origin was dropped from the recipe.
  expect(await submit({ ...payload, request } as typeof payload)).toEqual(answer);
  // The expected list has one element, so this also proves that two submits made a single commit.
  expect(commits).toMatchObject([{ recipe: origin }]);
});

// Each case breaks one condition: the scope must be present, name the same board and account as
// the request, and agree with its operation. The random operation id cannot equal the job id made
// by tiles.
it.each([
  ['no team', {}],
  ['another board', { teamScope: { ...teamScope, boardId: 'teamboard_2' } }],
  ['another account', { teamScope: { ...teamScope, accountUserId: 'user-2' } }],
  ['another operation', { teamScope, operationId: randomUUID() }],
])('refuses a team tile that names %s', async (_, more) => {
  const { submit, uploads } = createTeam();
  expect(await submit(tiles(BOARD, more))).toMatchObject({ error: 'team_tile_scope_invalid' });
  // The refusal has to come before the image leaves for the team's storage.
  expect(uploads).toEqual([]);
});
