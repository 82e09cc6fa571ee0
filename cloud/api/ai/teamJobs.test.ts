/*
 * Runs AI jobs on a team board through the test server and checks what reaches the team's history
 * and who may start, read and convert jobs. All tests share the users, board and photo that
 * `beforeAll` creates. They submit over HTTP, poll until the job ends, and then look at tables or
 * call the history procedures as a certain user. The order of the tests matters: the first one
 * counts all history entries, so it must run before others add results, and the last one removes
 * `member` from the team.
 */
import { createHash, randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { normalizeDetailItem, normalizeItem } from '../../../src/shared/history/teamHistoryRecords.ts';
import { registerTeamAsset, teamKey } from '../team/assets/objects.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
/**
 * Owner of the organization, who submits nearly all jobs.
 */
let member: TestUser;
/**
 * An editor of the same team, who sees the shared history but can't read the jobs of `member`.
 */
let colleague: TestUser;
/**
 * May edit the board as an external editor, but has no row in `organization_members`.
 */
let guest: TestUser;
/**
 * Asset id of the stored picture, not its bytes. It serves as source, mask, crop and end frame
 * alike.
 */
let photo: string;

/**
 * `requireTeam` passes this id to `namesTeamBoard`, and the refusal of "a personal request" below
 * depends on the id being recognized.
 */
const BOARD = 'teamboard_1';
/**
 * `requireTeam` compares these ids with the rows of the board, so they must match what `beforeAll`
 * inserts.
 */
const TEAM = { ownerScope: 'organization', organizationId: 'org_1', projectId: 'teamproj_1' };
const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql<Record<string, unknown>>(text, values);

beforeAll(async () => {
  server = await startTestCloud(family);
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  [member, colleague, guest] = await Promise.all([
    server.signUp('member@example.com'),
    server.signUp('colleague@example.com'),
    server.signUp('guest@example.com'),
  ]);
  await sql("insert into organizations (id, name) values ('org_1', 'Studio')");
  await sql("insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'owner')", [
    member.id,
  ]);
  await sql("insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'editor')", [
    colleague.id,
  ]);
  await sql("insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Work')");
  await sql("insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Main')");
  // `project_id` holds the folder here, and `real_project_id` holds the project. `requireTeam`
  // reads only the second one.
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name)
       values ($1, 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby')`,
    [BOARD],
  );
  await sql('insert into board_external_editors (board_id, user_id) values ($1, $2)', [BOARD, guest.id]);
  const shapes =
    '<rect width="400" height="300" fill="#eee"/><rect x="140" y="90" width="120" height="150" fill="#a33"/>';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="300">${shapes}</svg>`;
  // Comes last, because `keep` registers the photo on the organization and board inserted above.
  photo = await keep(await sharp(Buffer.from(svg)).png().toBuffer());
});
afterAll(() => server.stop());

/**
 * Does both things that `findInput` asks for: the bytes are in storage under the team's key, and
 * the asset is registered on the board.
 */
async function keep(bytes: Buffer): Promise<string> {
  const { cloud } = server;
  const assetId = createHash('sha256').update(bytes).digest('hex');
  const key = teamKey('org_1', { asset_id: assetId, file_ext: 'png' });
  const stored = await cloud.objects.write(cloud.buckets.assets, key, bytes, 'image/png');
  await registerTeamAsset(cloud, { organization: 'org_1', boardId: BOARD, assetId, fileExt: 'png', stored });
  return assetId;
}

/**
 * The same id goes into the header, `jobId` and `operationId`, because `requireTeam` refuses a
 * request whose operation differs from its id. `body` is spread last, so a test can override any
 * of the shared fields.
 */
const submit = (feature: string, body: object, { by = member, jobId = randomUUID() as string } = {}) =>
  by.post(
    `/api/ai/${feature}/jobs`,
    { ...TEAM, boardId: BOARD, jobId, operationId: jobId, ...body },
    { 'idempotency-key': jobId },
  );

/**
 * Works only for jobs of `member`, since `readTeamJob` filters by user. The text-to-image address
 * serves jobs of the other tools too.
 */
async function finished(jobId: unknown) {
  return vi.waitFor(async () => {
    const { body } = await member.get(`/api/team/ai/text-to-image?jobId=${jobId}`);
    // A failed job also ends the wait, so the caller's own check reports the failure instead of a
    // timeout.
    expect(body.status).toMatch(/completed|failed/);
    return body;
  });
}

const history = (by: TestUser, procedure: string, args: readonly unknown[]) =>
  server.cloud.database.asUser(by.id, async ({ sql }) => {
    // Four arguments give `$1, $2, $3, $4`. The procedure's name can't be a parameter, so it is
    // put into the text.
    const names = args.map((_, index) => `$${index + 1}`).join(', ');
    const [row] = await sql<{ answer: Record<string, unknown> }>(`select ${procedure}(${names}) as answer`, [...args]);
    return row?.answer ?? {};
  });
const LIST = 'team_plan_phase4_m2_list_organization_history';
const DETAILS = 'team_plan_read_organization_history_details';

test("stores the results of every tool in the team's history, in the form that clients accept", async () => {
  const dimensions = { width: 400, height: 300 };
  const crop = { outputSize: dimensions };
  const policy = { feature: 'img2style', output: { size: '1K' } };
  const texture = { sourceAssetId: photo, selectedCropAssetId: photo, dimensions, selectedCropMetadata: crop };
  // Each row holds the route's feature, the body, the expected job type and a pattern for the MIME
  // type of the result.
  const requests: [feature: string, body: object, type: string, resultKind: RegExp][] = [
    ['text-to-image', { prompt: 'A lobby\nwith plants', model: 'flux-2-dev' }, 'team_text_to_image', /png/],
    [
      'text-to-image',
      { prompt: 'A\nlobby', model: 'gpt-image-2.5-flare', background: 'auto' },
      'team_text_to_image',
      /png/,
    ],
    [
      'gemini-image',
      { feature: 'img2style', sourceAssetId: photo, prompt: 'wood', requestPolicy: policy },
      'team_img_edit',
      /png/,
    ],
    ['bg-remove', { sourceAssetId: photo }, 'team_bg_remove', /png/],
    [
      'magic-erase',
      { sourceAssetId: photo, preparedSourceAssetId: photo, maskAssetId: photo, dimensions },
      'team_magic_erase',
      /png/,
    ],
    ['upscaler', { sourceAssetId: photo, optionId: '2k', dimensions }, 'team_upscaler', /png/],
    ['texture', texture, 'team_texture_extract', /png/],
    ['seamless-texture', texture, 'team_seamless_texture', /png/],
    ['3d', { sourceAssetId: photo, options: { texture: true } }, 'team_threed', /gltf/],
    [
      'video',
      {
        sourceAssetId: photo,
        endAssetId: photo,
        modelId: 'seedance-2.0-mini',
        options: { prompt: 'pan', duration: '4', resolution: '480p' },
      },
      'team_video',
      /mp4/,
    ],
  ];
  for (const [feature, body, type, mime] of requests) {
    const submitted = await submit(feature, body);
    expect(submitted.body, type).toMatchObject({ success: true, ...TEAM, boardId: BOARD, type });
    const status = await finished(submitted.body.jobId);
    expect(status, type).toMatchObject({ status: 'completed', type, resultMime: expect.stringMatching(mime) });
  }

  // The ten requests are read as a page of 5 and a page of up to 20. The second page starts at the
  // cursor, holds the other 5 and has no further cursor.
  const first = await history(colleague, LIST, ['org_1', 5, null, null]);
  const cursor = first.nextCursor as { createdAt: string; historyId: string };
  const second = await history(colleague, LIST, ['org_1', 20, cursor.createdAt, cursor.historyId]);
  expect(second.nextCursor).toBeNull();
  const items = [first, second].flatMap((page) => page.items as unknown[]).map(normalizeItem);
  // Counting distinct ids shows both a missing entry and one that appears on both pages.
  expect(new Set(items.map(({ historyId }) => historyId)).size).toBe(requests.length);
  const ids = items.map(({ historyId }) => historyId);
  const details = (await history(colleague, DETAILS, ['org_1', ids])).items as unknown[];
  for (const item of details.map(normalizeDetailItem)) {
    expect(item).toMatchObject({ actorUserId: member.id, boardId: BOARD, result: { sizeBytes: expect.any(Number) } });
  }

  // The result belongs to the team instead of its author, and the team sees who created it.
  expect(await sql('select from public.history')).toEqual([]);
  // Even the author can't select team jobs directly from the table; they are read through the API.
  expect(await server.cloud.database.asUser(member.id, ({ sql }) => sql('select from public.jobs'))).toEqual([]);
  expect(await sql('select from organization_usage where user_id = $1', [member.id])).toHaveLength(requests.length);
});

test('converts a model on each board of the team that shows it', async () => {
  const { jobId } = (await submit('3d', { sourceAssetId: photo, options: { texture: true } })).body;
  const { resultAssetId } = await finished(jobId);
  // `unnest` makes two copies of the board's row, which differ only in their id and stay in the
  // same project.
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name)
     select copy, project_id, board_folder_id, real_project_id, 'Lobby' from boards, unnest($2::text[]) as copy where id = $1`,
    [BOARD, ['teamboard_copy', 'teamboard_other']],
  );
  // Only `teamboard_copy` gets the model. `teamboard_other` is therefore refused although the same
  // member may edit it.
  await sql('insert into api.team_board_assets (board_id, asset_id) values ($1, $2)', [
    'teamboard_copy',
    resultAssetId,
  ]);
  // Returns the error code of a refusal, or the board's id after success, so one comparison covers
  // both.
  const convert = async (boardId: string, change = {}) => {
    const request = { ...TEAM, boardId, conversionId: randomUUID(), format: 'obj', ...change };
    const { body } = await member.post(`/api/ai/3d/jobs/${jobId}/convert`, request);
    return body.error ?? body.boardId;
  };
  expect(await convert(BOARD)).toBe(BOARD);
  expect(await convert('teamboard_copy')).toBe('teamboard_copy');
  expect(await convert('teamboard_other')).toBe('team_ai_scope_invalid');
  expect(await convert(BOARD, { organizationId: 'org_2' })).toBe('team_ai_scope_invalid');
  expect(await convert('teamboard_unknown')).toBe('team_ai_job_unavailable');
});

test('returns the existing job for a repeated request, and hides jobs from people outside the team', async () => {
  const jobId = randomUUID();
  const request = { prompt: 'A stair', model: 'flux-schnell' };
  await submit('text-to-image', request, { jobId });
  expect((await submit('text-to-image', request, { jobId })).body).toMatchObject({ success: true, jobId });
  expect(await sql('select from jobs where id = $1', [jobId])).toHaveLength(1);

  // Each row changes one thing in a request that is otherwise accepted, so the error can only come
  // from that change.
  const refusals: [string, object, TestUser, string][] = [
    ['an external editor', {}, guest, 'team_ai_access_denied'],
    ['another team', { organizationId: 'org_2' }, member, 'team_ai_scope_invalid'],
    ['a personal request', { ownerScope: undefined }, member, 'team_ai_scope_invalid'],
    ['another operation', { operationId: randomUUID() }, member, 'team_ai_request_invalid'],
    ['a model that the history does not know', { model: 'nano-banana-2' }, member, 'team_ai_request_invalid'],
  ];
  for (const [name, change, by, error] of refusals) {
    expect((await submit('text-to-image', { ...request, ...change }, { by })).body.error, name).toBe(error);
  }
  // The colleague may edit the board, but `readTeamJob` finds jobs only for the user who submitted
  // them and answers 404.
  expect((await colleague.get(`/api/team/ai/text-to-image?jobId=${jobId}`)).status).toBe(404);
  await sql('update boards set deleted_at = now() where id = $1', [BOARD]);
  expect(await finished(jobId), 'the board is in the trash').toMatchObject({ status: 'completed' });
  await sql('update boards set deleted_at = null where id = $1', [BOARD]);
  // Nothing after this may submit as `member`. The job's row still names the user, so the refusal
  // comes from the role on the board.
  await sql('delete from organization_members where user_id = $1', [member.id]);
  expect((await member.get(`/api/team/ai/text-to-image?jobId=${jobId}`)).body.error).toBe('team_ai_job_unavailable');
  for (const stranger of [member, guest]) {
    await expect(history(stranger, LIST, ['org_1', 20, null, null])).rejects.toThrow('team_history_access_denied');
  }
});
