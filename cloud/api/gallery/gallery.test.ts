/*
 * Runs the gallery routes against a test cloud that all tests share, with one user who publishes
 * and one who looks on. A test stores a picture, a job and a history entry, asks for the offer,
 * and submits with the hash from it. Rows stay between tests, and the paging test counts on the
 * submission of the first test, so the order of the tests matters. Time passes for the gallery
 * when a test moves the server's clock.
 */
import { createHash, randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { deleteAccounts } from '../accountDeletion/index.ts';
import { personalKey, upsertAsset } from '../assets/objects.ts';
import { insertEntry } from '../history/entries.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let maker: TestUser;
let visitor: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  maker = await server.signUp('maker@example.com');
  visitor = await server.signUp('visitor@example.com');
});
afterAll(() => server.stop());

/**
 * Creates an entry that can be published, unless `changes` or `generatedAssetId` break one of its
 * conditions. The picture is the same each time, so its hash, and with it the asset id, is too.
 * What differs is the history id and the owner.
 */
async function generate(id: string, changes: object = {}, user = maker, generatedAssetId?: string) {
  const bytes = await sharp({ create: { width: 900, height: 600, channels: 3, background: '#7a8' } })
    .png()
    .toBuffer();
  const assetId = createHash('sha256').update(bytes).digest('hex');
  const { objects, buckets, database } = server.cloud;
  const stored = await objects.write(buckets.assets, personalKey(user.id, assetId, 'png'), bytes, 'image/png');
  await upsertAsset(database, user.id, assetId, 'png', stored);
  const entry = {
    id,
    type: 'TEXT_TO_IMAGE',
    status: 'success',
    resultAssetId: assetId,
    apiGenerationId: `job_${id}`,
    ...changes,
  };
  // The job takes the asset id from the finished entry, after `changes`. An entry with an unknown
  // asset therefore still agrees with its job, and gets as far as the check that the asset exists.
  // Passing `generatedAssetId` makes the two disagree.
  await database.sql(
    `insert into jobs (id, user_id, type, status, request_summary, result_asset_id, created_at, updated_at)
       values ($1, $2, 'text-to-image', 'completed', '{}', $3, now(), now())`,
    [`job_${id}`, user.id, generatedAssetId ?? entry.resultAssetId],
  );
  await insertEntry(database, user.id, entry, []);
}

/**
 * Each call gets a new idempotency key by default and so counts as a new request. Pass the same
 * key twice to test a replay.
 */
const submit = (
  historyId: string,
  expectedSnapshotHash: unknown,
  idempotencyKey: string = randomUUID(),
  user = maker,
) =>
  user.post('/api/gallery/submissions', {
    idempotencyKey,
    historyId,
    expectedSnapshotHash,
    title: '거실',
    description: null,
    authorDisplay: 'nickname',
    showEngineSize: true,
    consentAccepted: true,
    consentVersion: 'gallery-v2',
  });

test('publishes a generation, lets others see and like it, and withdraws it', async () => {
  const historyId = `hist_${'1'.repeat(32)}`;
  await generate(historyId);
  const { body: offer } = await maker.get(`/api/gallery/history/${historyId}`);
  expect(offer).toMatchObject({
    eligible: true,
    category: 'img_create',
    hasSource: false,
    authorPreview: { nickname: 'maker' },
  });
  expect((await visitor.get(`/api/gallery/history/${historyId}`)).body.reason).toBe('gallery_history_not_found');
  // The entry itself is fine here, so the refusal comes from the comparison of the hashes.
  expect((await submit(historyId, 'f'.repeat(64))).body.error).toBe('gallery_snapshot_changed');

  const key = randomUUID();
  const { body: made } = await submit(historyId, offer.expectedSnapshotHash, key);
  const { id } = made.submission as { id: string };
  // The same key returns the first submission, although the entry now has an active one. With a
  // new key, the same request is refused below.
  expect((await submit(historyId, offer.expectedSnapshotHash, key)).body).toMatchObject({
    replayed: true,
    submission: { id },
  });
  expect((await submit(historyId, offer.expectedSnapshotHash)).body).toEqual({
    error: 'gallery_active_submission_exists',
    details: { existingSubmission: { id, status: 'pending', version: 1 } },
  });
  expect((await visitor.get('/api/gallery/items')).body.items).toEqual([]);

  // One minute is longer than the default review time of 20 seconds. The next read of the gallery
  // approves the submission, which also raises its version from 1 to 2.
  server.clock.time += 60_000;
  const { body: gallery } = await visitor.get('/api/gallery/items?category=img_create&limit=30');
  expect(gallery).toMatchObject({
    items: [{ id, title: '거실', author: { name: 'maker' }, likeCount: 0 }],
    nextCursor: null,
  });
  const like = async (liked: boolean) => (await visitor.post(`/api/gallery/items/${id}/like`, { liked })).body;
  expect(await like(true)).toEqual({ likeCount: 1, likedByMe: true });
  // A repeated like must not raise the count.
  expect(await like(true)).toEqual({ likeCount: 1, likedByMe: true });
  const picture = await fetch(`${server.cloud.apiAddress}/api/gallery/items/${id}/media/result?size=thumb`, {
    headers: { authorization: `Bearer ${visitor.id}` },
  });
  expect(picture.headers.get('content-type')).toBe('image/webp');
  // The picture of 900 by 600 pixels is reduced to a longer side of 480, which leaves 600 * 480 /
  // 900 = 320 for the other.
  expect(await sharp(await picture.arrayBuffer()).metadata()).toMatchObject({ width: 480, height: 320 });

  const withdraw = (operationId: string, expectedVersion: number) =>
    maker.post(`/api/gallery/submissions/${id}/withdraw`, { operationId, expectedVersion });
  // Version 1 was valid before the approval, so this stands for an owner whose page is out of
  // date.
  const stale = await withdraw(randomUUID(), 1);
  expect(stale).toMatchObject({ status: 409, body: { details: { current: { version: 2 } } } });
  const operation = randomUUID();
  expect((await withdraw(operation, 2)).body).toMatchObject({ replayed: false, submission: { status: 'unpublished' } });
  // Repeating the operation succeeds although version 2 is outdated by now, because the operation
  // id is compared before the version.
  expect((await withdraw(operation, 2)).body).toMatchObject({ replayed: true });
  expect((await visitor.get(`/api/gallery/items/${id}`)).status).toBe(404);
});

// The clock isn't moved between these submissions, so the order can depend on the ids alone.
test('returns pages without gaps, even for rows with the same time', async () => {
  for (const digit of [2, 3, 4]) {
    const historyId = `hist_${String(digit).repeat(32)}`;
    await generate(historyId);
    const { body } = await maker.get(`/api/gallery/history/${historyId}`);
    await submit(historyId, body.expectedSnapshotHash);
  }
  const seen: unknown[] = [];
  // An empty cursor asks for the first page. With one row per page, the loop ends when the server
  // finds no row beyond the page.
  let cursor: unknown = '';
  while (cursor !== null) {
    const { body } = await maker.get(`/api/gallery/submissions/mine?limit=1&cursor=${cursor}`);
    // Index 5 is the first character after "hist_", which is the digit that tells the entries
    // apart.
    seen.push(...(body.items as { historyId: string }[]).map(({ historyId }) => historyId[5]));
    cursor = body.nextCursor;
  }
  // The 1 comes from the first test: its submission was withdrawn, but owners still see it in
  // their list. Sorting leaves the order of the pages out of the comparison, so this checks for
  // gaps and repetitions only.
  expect(seen.toSorted()).toEqual(['1', '2', '3', '4']);
});

// Each case breaks one condition of an entry that could otherwise be published, so the reason
// shows which check refused it.
test.each([
  ['gallery_feature_not_supported', { type: 'UPSCALE' }],
  ['gallery_not_completed', { status: 'failed' }],
  ['gallery_completion_unverified', { apiGenerationId: null }],
  ['gallery_source_missing', { type: 'IMG2IMG' }],
  ['gallery_asset_unavailable', { resultAssetId: 'f'.repeat(64) }],
])('refuses: %s', async (reason, changes) => {
  const historyId = `hist_${randomUUID().replaceAll('-', '')}`;
  await generate(historyId, changes);
  expect((await maker.get(`/api/gallery/history/${historyId}`)).body).toMatchObject({ eligible: false, reason });
});

test('refuses an image that replaced the result of the job', async () => {
  const historyId = `hist_${randomUUID().replaceAll('-', '')}`;
  await generate(historyId, {}, maker, 'a'.repeat(64));
  const { body } = await maker.get(`/api/gallery/history/${historyId}`);
  expect(body).toMatchObject({ eligible: false, reason: 'gallery_completion_unverified' });
});

test('deletes the pictures of a deleted account, and no others', async () => {
  const leaving = await server.signUp('leaving@example.com');
  const publish = async (user: TestUser) => {
    const historyId = `hist_${randomUUID().replaceAll('-', '')}`;
    await generate(historyId, {}, user);
    const { body: offer } = await user.get(`/api/gallery/history/${historyId}`);
    const { body } = await submit(historyId, offer.expectedSnapshotHash, randomUUID(), user);
    return `gallery/${(body.submission as { id: string }).id}/result`;
  };
  // The order matters for the last expectation: the first key belongs to the user who stays, the
  // second to the one who leaves. Both pictures have the same bytes, but each submission has its
  // own copy.
  const pictures = [await publish(maker), await publish(leaving)];
  const { objects, buckets, database } = server.cloud;
  const areStored = () => Promise.all(pictures.map(async (key) => (await objects.head(buckets.assets, key)) !== null));
  expect(await areStored()).toEqual([true, true]);
  await database.sql(
    `insert into api.account_deletions (request_key, user_id, status, requested_at) values ($1, $2, 'accepted', $3)`,
    [randomUUID(), leaving.id, new Date(0)],
  );
  await deleteAccounts(server.cloud);
  expect(await areStored()).toEqual([true, false]);
});
