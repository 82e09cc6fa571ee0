/*
 * Runs the AI job routes end to end against a test cloud: a test submits a job over HTTP, polls it
 * until it settles, then checks the stored object, the database rows or the reply. All tests share
 * one server, two accounts, the picture of the chair and the mutable settings object, so a setting
 * that a test changes has to be put back before the next test runs. The later tests stop and start
 * the job runner themselves to imitate restarts, crashes and outages.
 */
import { createHash, randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { readMp4DurationSeconds } from '../../../src/shared/ai/videoReferenceInputs.ts';
import { personalKey, upsertAsset } from '../assets/objects.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';
import { jobRunnerOf } from './runner.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;
let stranger: TestUser;
let photo: string;

beforeAll(async () => {
  server = await startTestCloud(family);
  // With zero seconds, jobs finish quickly enough for `finished`. Tests that have to catch a job
  // halfway raise the value first and lower it again.
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  user = await server.signUp('designer@example.com');
  stranger = await server.signUp('stranger@example.com');
  // A red chair in front of a white wall.
  photo = await keepPicture(
    `<rect width="400" height="300" fill="#f4f4f2"/><rect x="140" y="90" width="120" height="150" fill="#a33"/>`,
  );
});
afterAll(() => server.stop());

/**
 * Renders the shapes to a PNG and stores it as an asset of `user`, without going through an upload
 * route. It needs `server` and `user`, so it can't be called before both are set in `beforeAll`.
 */
async function keepPicture(shapes: string, size = { width: 400, height: 300 }): Promise<string> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}">${shapes}</svg>`;
  const bytes = await sharp(Buffer.from(svg)).png().toBuffer();
  const id = createHash('sha256').update(bytes).digest('hex');
  const stored = await server.cloud.objects.write(
    server.cloud.buckets.assets,
    personalKey(user.id, id, 'png'),
    bytes,
    'image/png',
  );
  // The row is made from the result of the write, so the object has to be stored first.
  await upsertAsset(server.cloud.database, user.id, id, 'png', stored);
  return id;
}

/**
 * Sends the same id in the body and in the idempotency header, so passing an earlier `jobId`
 * repeats that request. `body` is spread last and can therefore replace the default task and
 * board.
 */
const submit = (feature: string, body: object, jobId: string = randomUUID()) =>
  user.post(
    `/api/ai/${feature}/jobs`,
    { jobId, tempTaskId: 'waiting', boardId: 'board', ...body },
    { 'idempotency-key': jobId },
  );

/**
 * Polls until the job has completed or failed and returns that last reply. A failed expectation
 * only makes `waitFor` try again. "cancelled" is not in the list, so waiting for a cancelled job
 * would end in a timeout.
 */
async function finished(jobId: unknown) {
  return vi.waitFor(async () => {
    const { body } = await user.get(`/api/ai/jobs/${jobId}`);
    expect(['completed', 'failed']).toContain(body.status);
    return body;
  });
}

/**
 * Reads a PNG result of `user` and checks that its id is the hash of its bytes. A missing object
 * is hashed as empty input, so it fails at that comparison and not later in the decoder.
 */
async function pictureOf(assetId: unknown) {
  const key = personalKey(user.id, String(assetId), 'png');
  const bytes = await server.cloud.objects.read(server.cloud.buckets.assets, key);
  expect(
    createHash('sha256')
      .update(bytes ?? '')
      .digest('hex'),
  ).toBe(assetId);
  const { data, info } = await sharp(bytes ?? Buffer.of())
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Takes shares of the width and height, from 0 to just below 1, and returns red, green, blue and
  // alpha. In a picture of 400 x 300, `at(0.5, 0.5)` is pixel 150 * 400 + 200 = 60200, which
  // starts at byte 240800. A `y` of 1 would lie behind the last row.
  const at = (x: number, y: number) => [
    ...data.subarray((Math.floor(y * info.height) * info.width + Math.floor(x * info.width)) * 4).subarray(0, 4),
  ];
  return { width: info.width, height: info.height, at };
}

test('turns a prompt into a picture of the account, with a history entry', async () => {
  const { body } = await submit('text-to-image', {
    prompt: '초록색 소파\0',
    model: 'gpt-image-2.5-flare',
    imageSize: { width: 640, height: 400 },
  });
  expect(body).toMatchObject({ success: true, status: 'queued', option: { imageSize: { width: 640, height: 400 } } });
  const status = await finished(body.jobId);
  expect(status).toMatchObject({ status: 'completed', resultMime: 'image/png' });
  expect(await pictureOf(status.resultAssetId)).toMatchObject({ width: 640, height: 400 });

  const [entry] = await server.cloud.database.asUser(user.id, ({ sql }) =>
    sql('select * from public.history where id = $1', [status.historyId]),
  );
  // The prompt was sent with a NUL character at its end. PostgreSQL can't store that character in
  // text, so the entry must contain the prompt without it.
  expect(entry).toMatchObject({
    type: 'TEXT_TO_IMAGE',
    status: 'success',
    prompt: '초록색 소파',
    result_asset_id: status.resultAssetId,
  });
  const read = "select request_summary->'client'->>'tempTaskId' as task, ack from public.jobs where id = $1";
  expect(await server.cloud.database.asUser(user.id, ({ sql }) => sql(read, [body.jobId]))).toEqual([
    { task: 'waiting', ack: false },
  ]);
  // The same query finds no row when it runs as the other account.
  expect(await server.cloud.database.asUser(stranger.id, ({ sql }) => sql(read, [body.jobId]))).toEqual([]);

  // Another account gets the same answer as for an id that doesn't exist, so the reply doesn't
  // reveal that there is such a job.
  expect((await stranger.get(`/api/ai/jobs/${body.jobId}`)).body.error).toBe('job_not_found');
  const first = await user.post('/api/jobs/ack', { jobId: body.jobId });
  expect(first.body).toEqual({ success: true, jobId: body.jobId, status: 'completed', ackedAt: expect.any(String) });
  // The replies are compared as a whole, including `ackedAt`: a second acknowledgement must not
  // move the time of the first.
  expect(await user.post('/api/jobs/ack', { jobId: body.jobId })).toEqual(first);
  // An unknown id is left out of the items and doesn't make the request fail.
  const mimes = await user.post('/api/jobs/result-mimes', { assetIds: [status.resultAssetId, 'unknown'] });
  expect(mimes.body).toEqual({ items: [{ assetId: status.resultAssetId, mimeType: 'image/png' }] });
});

test('returns the existing job for a repeated request, but accepts a rejected one again with another picture', async () => {
  const jobId = randomUUID();
  // The id has the length of a real one, but no asset is stored under it.
  const refused = await submit('bg-remove', { sourceAssetId: 'f'.repeat(64) }, jobId);
  expect(refused).toMatchObject({ status: 400, body: { error: 'source_asset_not_readable' } });
  // A refused request must leave no job behind. Otherwise the next request with this id would
  // count as a repetition and never start.
  expect((await user.get(`/api/ai/jobs/${jobId}`)).status).toBe(404);
  expect((await submit('bg-remove', { sourceAssetId: photo }, jobId)).body.success).toBe(true);
  const status = await finished(jobId);
  expect((await submit('bg-remove', { sourceAssetId: photo }, jobId)).body).toMatchObject({
    resultAssetId: status.resultAssetId,
  });
  const picture = await pictureOf(status.resultAssetId);
  // The left edge is wall and must be transparent. The chair covers the shares 0.35 to 0.65 of the
  // width and 0.3 to 0.8 of the height, so the center must stay opaque.
  expect([picture.at(0.1, 0.5)[3], picture.at(0.5, 0.5)[3]]).toEqual([0, 255]);
  // Three requests used this id, but only one of them may have created a history entry.
  const [count] = await server.cloud.database.sql(
    'select count(*)::int from public.history where api_generation_id = $1',
    [jobId],
  );
  expect(count).toEqual({ count: 1 });
});

// Each row has a name, the feature, the body, and the expected status and error code. The refusal
// has to come from the submission itself, so no row waits for a job. A prompt of only a space
// counts as missing.
test.each([
  ['missing prompt', 'text-to-image', { prompt: ' ' }, 422, 'missing_prompt'],
  ['no source', 'upscaler', { optionId: '2k' }, 400, 'missing_source_asset'],
  [
    'too large to grow',
    'upscaler',
    { optionId: '2k', dimensions: { width: 4000, height: 10 } },
    422,
    'source_already_large',
  ],
  [
    'a resolution that the model does not have',
    'video',
    { modelId: 'seedance-2.0-mini', options: { prompt: 'slow push in', resolution: '4k' } },
    422,
    'unsupported_option',
  ],
])('refuses: %s', async (_name, feature, body, status, error) => {
  expect(await submit(feature, body)).toMatchObject({ status, body: { error } });
});

test('makes a video from its start and end frame, and keeps both in the history', async () => {
  // A plain blue picture gets another id than the chair, so the check of the references below can
  // tell the two frames apart.
  const end = await keepPicture('<rect width="400" height="300" fill="#28c"/>');
  const { body } = await submit('video', {
    modelId: 'seedance-2.0-mini',
    options: { prompt: 'slow push in', duration: '4', resolution: '480p', aspect_ratio: '9:16' },
    sourceAssetId: photo,
    endAssetId: end,
  });
  const status = await finished(body.jobId);
  expect(status).toMatchObject({ status: 'completed', resultMime: 'video/mp4' });
  const [stored] = await server.cloud.database.sql<{ object_key: string }>(
    'select object_key from api.asset_objects where asset_id = $1',
    [status.resultAssetId],
  );
  const bytes = await server.cloud.objects.read(server.cloud.buckets.assets, stored?.object_key ?? '');
  // A precision of 1 allows a difference of less than 0.05 seconds from the requested 4.
  expect(readMp4DurationSeconds(bytes)).toBeCloseTo(4, 1);
  // The end frame is tied to the history entry by a reference of its own, whose id is built from
  // the id of the entry.
  const references = await server.cloud.database.sql(
    "select asset_id from api.asset_references where ref_type = 'history_end' and ref_id = $1",
    [`history:${status.historyId}:end`],
  );
  expect(references).toEqual([{ asset_id: end }]);
  const entries = await server.cloud.database.sql('select prompt from history where id = $1', [status.historyId]);
  expect(entries).toEqual([{ prompt: 'slow push in' }]);
});

// An exceeded quota is refused on submission. A simulated failure is accepted with status 200 and
// no error, and only shows once the job has run.
test.each([
  ['quota', 402, 'generation_quota_exceeded'],
  ['failure', 200, undefined],
])('simulates the outcome from the settings: %s', async (outcome, code, error) => {
  server.settings.TARVEXBRD_AI_OUTCOME = outcome;
  // The settings belong to all tests, so the outcome is removed even if an expectation fails.
  // Otherwise the later jobs would fail too.
  try {
    const { status, body } = await submit('bg-remove', { sourceAssetId: photo });
    expect([status, body.error]).toEqual([code, error]);
    if (status === 200) expect((await finished(body.jobId)).status).toBe('failed');
  } finally {
    delete server.settings.TARVEXBRD_AI_OUTCOME;
  }
});

test('creates nothing for a cancelled job, and keeps finished jobs unchanged', async () => {
  // One second leaves enough time to cancel the job before it completes.
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '1';
  const { body } = await submit('text-to-image', { prompt: 'bedroom' });
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  const cancel = async () => (await user.post(`/api/ai/jobs/${body.jobId}/cancel`)).body.status;
  expect(await cancel()).toBe('cancelled');
  const done = await submit('text-to-image', { prompt: 'kitchen' });
  await finished(done.body.jobId);
  // Cancelling a finished job is not an error: the reply has the status that the job already had.
  expect((await user.post(`/api/ai/jobs/${done.body.jobId}/cancel`)).body.status).toBe('completed');
  // Read only after another job has run to its end, so a cancelled job that went on in the
  // background would show up here.
  expect((await user.get(`/api/ai/jobs/${body.jobId}`)).body).toMatchObject({
    status: 'cancelled',
    resultAssetId: null,
  });
});

test('resumes the job after a restart of the server', async () => {
  const stop = family.start?.(server.cloud);
  const { body } = await submit('upscaler', { sourceAssetId: photo, optionId: '4k' });
  // The job has to be under way before the stop, otherwise the test would show nothing about
  // resuming.
  await vi.waitFor(async () =>
    expect((await user.get(`/api/ai/jobs/${body.jobId}`)).body.status).toBe('provider_waiting'),
  );
  await stop?.();
  // A normal stop leaves the status as it was, which lets the next start pick up the job.
  expect((await user.get(`/api/ai/jobs/${body.jobId}`)).body.status).toBe('provider_waiting');
  const stopAgain = family.start?.(server.cloud);
  expect((await finished(body.jobId)).status).toBe('completed');
  await stopAgain?.();
});

test('fails a job during which the server has crashed twice', async () => {
  const stop = family.start?.(server.cloud);
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '100';
  const { body } = await submit('text-to-image', { prompt: 'kitchen' });
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  await stop?.();
  // Stands in for two crashes during drawing. The runner is stopped before this, so that it
  // doesn't work on the job while the count changes.
  await server.cloud.database.sql('update api.job_requests set drawing_attempts = 2 where job_id = $1', [body.jobId]);
  const stopAgain = family.start?.(server.cloud);
  // The job time is zero again, so without the recorded attempts this job would complete.
  expect((await finished(body.jobId)).status).toBe('failed');
  await stopAgain?.();
});

test('completes a job that only waited while the server crashed several times', async () => {
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '100';
  const { body } = await submit('text-to-image', { prompt: 'kitchen' });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  for (let crashes = 0; crashes < 3; crashes += 1) {
    const runner = jobRunnerOf(server.cloud);
    await runner.resume();
    // While these queries are rejected, stopping can't record anything through `sql`, so the rows
    // stay as a killed process would leave them. The mock is removed before the next round,
    // because `resume` needs the database.
    const queries = vi.spyOn(server.cloud.database, 'sql').mockRejectedValue(new Error('The server was killed.'));
    await runner.stop();
    queries.mockRestore();
  }
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  await jobRunnerOf(server.cloud).resume();
  // Three crashes are more than the two attempts that fail a job in the test above. The job
  // completes only because waiting doesn't count as an attempt.
  expect((await finished(body.jobId)).status).toBe('completed');
});

test('counts no drawing attempts for jobs that wait while the server stops normally', async () => {
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '4';
  const jobs = await Promise.all([1, 2, 3, 4].map(() => submit('upscaler', { sourceAssetId: photo, optionId: '4k' })));
  const ids = jobs.map(({ body }) => body.jobId);
  const attempts = async () => {
    const read = 'select drawing_attempts as count from api.job_requests where job_id = any ($1)';
    return (await server.cloud.database.sql<{ count: number }>(read, [ids])).map(({ count }) => count);
  };
  // As soon as one count is 1, a drawing has begun.
  await vi.waitFor(async () => expect(await attempts()).toContain(1));
  await wait(200); // The other jobs are waiting for the first drawing now.
  await jobRunnerOf(server.cloud).stop();
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  await wait(200);
  // The job that was being drawn is back at 0 as well, so a normal stop takes back the attempt
  // that it interrupts.
  expect(await attempts()).toEqual([0, 0, 0, 0]);
  // Nothing finishes these jobs here, so they are cancelled to keep the runners of later tests
  // from resuming them.
  await server.cloud.database.sql("update public.jobs set status = 'cancelled' where id = any ($1)", [ids]);
});

test('completes a job that was interrupted by an outage of the database', async () => {
  // Has to come before the start, so that intervals created there follow the fake clock. Other
  // timers, such as `setTimeout`, stay real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const stop = family.start?.(server.cloud);
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '1';
  const { body } = await submit('text-to-image', { prompt: 'kitchen' });
  server.settings.TARVEXBRD_AI_JOB_SECONDS = '0';
  const queries = vi.spyOn(server.cloud.database, 'sql').mockRejectedValue(new Error('The database is unreachable.'));
  // The job can neither continue nor be marked as failed.
  await vi.waitFor(() => expect(queries).toHaveBeenCalledTimes(2));
  // The database must work again before the clock moves, or the checks would run into the same
  // outage.
  queries.mockRestore();
  // After an outage, several checks for unfinished jobs can run at the same time.
  vi.advanceTimersByTime(50_000);
  vi.useRealTimers();
  expect((await finished(body.jobId)).status).toBe('completed');
  await stop?.();
});

test('changes only the marked area, and removes the padding around the source', async () => {
  // White marks the area that may change. It is exactly the rectangle of the chair.
  const mask = await keepPicture(
    '<rect width="400" height="300" fill="#000"/><rect x="140" y="90" width="120" height="150" fill="#fff"/>',
  );
  const { body } = await submit('gemini-image', {
    feature: 'detail-edit',
    sourceAssetId: photo,
    preparedSourceAssetId: photo,
    preparedReferenceImages: [{ preparedReferenceAssetId: mask, role: 'manual-edit-mask', requestIndex: 1 }],
    prompt: 'edit',
    requestedSize: '1K',
    img2imgEdit: { editRequests: [{ prompt: 'make the chair blue' }] },
    requestPolicy: {
      providerInputPadding: {
        source: { canvasSize: { width: 400, height: 300 }, cropRect: { x: 100, y: 0, width: 300, height: 300 } },
      },
    },
  });
  const status = await finished(body.jobId);
  const picture = await pictureOf(status.resultAssetId);
  expect(picture).toMatchObject({ width: 1024, height: 1024 });
  // The result shows only the crop, which is 300 wide and starts at 100. A share of 0.33 is
  // therefore 100 + 99 = 199 in the source, inside the chair (140 to 260), which must now be more
  // blue than red.
  const [red = 0, , blue = 0] = picture.at(0.33, 0.5);
  expect(blue).toBeGreaterThan(red + 30);
  // This point is at 370 in the source, outside the mask, so it must still have the exact color of
  // the wall, #f4f4f2.
  expect(picture.at(0.9, 0.5).slice(0, 3)).toEqual([244, 244, 242]);
  const [entry] = await server.cloud.database.sql('select type, history_feature from public.history where id = $1', [
    status.historyId,
  ]);
  expect(entry).toEqual({ type: 'IMG2IMG', history_feature: 'detail-edit' });
});

test('fails if the whole picture would exhaust the memory', async () => {
  // Captures the log, because the reason for the failure is checked there and not in the reply.
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { body } = await submit('gemini-image', {
    sourceAssetId: photo,
    preparedSourceAssetId: photo,
    prompt: 'edit',
    requestPolicy: {
      providerInputPadding: {
        providerInputTransform: {
          originalSize: { width: 400, height: 300 },
          sourceCropRect: { x: 0, y: 0, width: 4, height: 3 },
        },
      },
    },
  });
  // The crop is a hundredth of the original in each direction, so a whole picture at the scale of
  // the result would be 100 times as wide and as high. The job is accepted and fails while it
  // runs.
  expect((await finished(body.jobId)).status).toBe('failed');
  expect(String(logged.mock.calls)).toContain('too large');
  logged.mockRestore();
});

test('produces a real file for every other feature', async () => {
  // The mask is 10 pixels larger than the chair on every side, so no red edge remains around the
  // erased area.
  const mask = await keepPicture(
    '<rect width="400" height="300" fill="#000"/><rect x="130" y="80" width="140" height="170" fill="#fff"/>',
  );
  const jobs = await Promise.all([
    submit('upscaler', { sourceAssetId: photo, optionId: '2k', dimensions: { width: 400, height: 300 } }),
    submit('magic-erase', { sourceAssetId: photo, preparedSourceAssetId: photo, maskAssetId: mask }),
    submit('seamless-texture', { sourceAssetId: photo }),
    submit('3d', { sourceAssetId: photo }),
  ]);
  const [large, erased, texture, model] = await Promise.all(jobs.map(({ body }) => finished(body.jobId)));
  expect((await pictureOf(large?.resultAssetId)).width).toBe(2480);
  const [red = 0, green = 0] = (await pictureOf(erased?.resultAssetId)).at(0.5, 0.5);
  // Red and green are equal in the wall, but differ by 170 - 51 = 119 in the chair. A small
  // difference means that wall has replaced it.
  expect(Math.abs(red - green), 'the chair is gone').toBeLessThan(12);
  expect((await pictureOf(texture?.resultAssetId)).width).toBe(1024);
  expect(model).toMatchObject({
    resultMime: 'model/gltf-binary',
    modelFormat: 'glb',
    modelUrl: expect.stringMatching(/^https:/),
  });
});

test('keeps prepared references for a request, then releases them', async () => {
  const [object] = await server.cloud.database.sql<{ id: string }>(
    'select id from api.asset_objects where asset_id = $1',
    [photo],
  );
  const request = { marker: 'job', feature: 'imgEdit', candidates: [{ assetId: photo, assetObjectId: object?.id }] };
  const post = async (action: string) =>
    (await user.post('/api/ai/gemini-image/prepared-references', { action, ...request })).body;
  // Counts the held references of all accounts, so the test relies on no other test leaving one
  // behind.
  const held = async () =>
    (await server.cloud.database.sql(`select 1 from api.asset_references where ref_type like 'pre_%'`)).length;
  expect(await post('mark')).toMatchObject({ ok: true, candidateCount: 1, marked: 1 });
  expect(await held()).toBe(1);
  expect(await post('release')).toMatchObject({ ok: true, scheduled: 1 });
  expect(await held()).toBe(0);
});

test('describes the scene in a picture, and returns masks for its elements', async () => {
  const { body } = await user.post('/api/ai/helpers/gemini/analyze', { scene: 'interior', sourceAssetId: photo });
  const { elements } = body.result as { elements: { label: string; x: number; box_2d: number[]; colour: string }[] };
  // The chair is #aa3333. The pattern accepts red parts from 0x90 to 0xbf, so the measured color
  // may deviate a little, while the wall starts with "f".
  const chair = elements.find(({ colour }) => /^#[9ab]/.test(colour));
  // Positions go from 0 to 1000, so the center of the chair, 200 of 400, is 500. A precision of -2
  // allows a difference of less than 50.
  expect(chair).toMatchObject({ label: expect.any(String), x: expect.closeTo(500, -2) });
  const segments = await user.post('/api/ai/helpers/fal/sam-segment', {
    imageDataUrl: `data:image/png;base64,${Buffer.from((await server.cloud.objects.read(server.cloud.buckets.assets, personalKey(user.id, photo, 'png'))) ?? []).toString('base64')}`,
    elements: [chair, { id: 'nothing' }],
  });
  // This is valid Base64, but its three bytes are no picture, so the request is refused as
  // unreadable.
  const broken = await user.post('/api/ai/helpers/gemini/analyze', { base64: 'AAAA' });
  expect(broken).toMatchObject({ status: 422, body: { error: 'picture_not_readable' } });
  // An element without a box keeps its place in the result and gets no mask, instead of failing
  // the whole request.
  expect(segments.body.result).toMatchObject([
    { isMaskAvailable: true },
    { id: 'nothing', maskUrl: null, isMaskAvailable: false },
  ]);
});
