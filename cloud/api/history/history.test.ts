/*
 * Drives the history routes through a test server that all tests here share, together with two
 * accounts, and checks both the answers and the stored rows. Rows, settings and clock carry over
 * from one test to the next, so the order counts: the first test ends with an empty history, which
 * the exact row list in the second needs. The last one sets a limit and moves the clock forward,
 * which would get entries of later tests refused.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { insertEntry } from './entries.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;
let stranger: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  user = await server.signUp('designer@example.com');
  stranger = await server.signUp('stranger@example.com');
});
afterAll(() => server.stop());

const ASSET = 'a'.repeat(64);
/**
 * The insert schema lets these columns be null but not absent, so `entry` has to send each of
 * them.
 */
const TEXTS = [
  ...[
    'board_id',
    'detail_edit_variant',
    'display_label',
    'engine_id',
    'engine_label',
    'engine_name',
    'error',
    'history_feature',
  ],
  ...[
    'history_surface',
    'image_edit_domain',
    'node_id',
    'preview_asset_id',
    'prompt',
    'result_asset_id',
    'result_kind',
  ],
  ...['result_mime', 'source_asset_id', 'source_image_url', 'source_node_id', 'thumbnail_url'],
];

/**
 * Builds a complete insert body. `changes` is spread last and so overrides any column, but the
 * reference is built from the `id` parameter, so another id must be passed there. The NUL
 * character in the prompt is deliberate: PostgreSQL cannot store it in jsonb.
 */
function entry(id = `hist_${randomUUID()}`, changes: object = {}) {
  const history = {
    ...Object.fromEntries(TEXTS.map((column) => [column, null])),
    id,
    type: 'IMG2IMG',
    status: 'success',
    created_at: '2030-01-01T00:00:00.000Z',
    has_local_history: true,
    options: { prompt: 'a\0b' },
    connected_nodes: [],
    edges: null,
    ...changes,
  };
  return {
    history,
    references: [{ assetId: ASSET, refType: 'history_end', refId: `history:${id}:end`, nodeId: null }],
  };
}

/**
 * The default for `by` is evaluated at each call, after `beforeAll` has assigned `user`.
 */
const mutate = async (operation: string, body: object, by = user) =>
  by.post(`/api/history/mutations/${operation}`, body);
/**
 * The query has no condition on the owner, so what each account sees is decided by the database
 * itself.
 */
const rows = (by: TestUser) => server.cloud.database.asUser(by.id, ({ sql }) => sql('select * from public.history'));

test('creates an entry once, shows it only to its owner, then updates, hides and purges it', async () => {
  const written = entry();
  const { id } = written.history;
  const outcome = {
    success: true,
    operation: 'insert',
    replayed: false,
    changes: 1,
    referenceChanges: 1,
    historyIds: [id],
  };
  expect((await mutate('insert', written)).body).toEqual(outcome);
  // A repeated insert finds its own row and counts nothing a second time.
  expect((await mutate('insert', written)).body).toEqual({
    ...outcome,
    replayed: true,
    changes: 0,
    referenceChanges: 0,
  });
  // The same id sent by another account is a conflict, not a replay.
  expect((await mutate('insert', written, stranger)).status).toBe(409);
  // The NUL character is gone from the stored prompt: 'a\0b' became 'ab'.
  expect(await rows(user)).toMatchObject([{ id, user_id: user.id, options: { prompt: 'ab' } }]);
  expect(await rows(stranger)).toEqual([]);
  const endFrame = await user.post('/api/history/video-end-frame-asset', { historyId: id });
  expect(endFrame.body).toEqual({ success: true, assetId: ASSET });

  // Null references leave the stored ones alone. The options are replaced as a whole, because this
  // id has the hyphenated form.
  const update = { historyId: id, updates: { node_id: 'node', options: { size: '1K' } }, references: null };
  expect((await mutate('update', update)).body).toMatchObject({ changes: 1, historyIds: [id] });
  // Another account gets a normal answer with zero changes, not an error.
  expect((await mutate('update', update, stranger)).body).toMatchObject({ changes: 0, historyIds: [] });
  expect((await mutate('delete', { historyIds: [id], purge: false })).body).toMatchObject({ changes: 1 });
  expect(await rows(user)).toMatchObject([{ node_id: 'node', options: { size: '1K' }, has_local_history: false }]);
  // One reference change here also shows that hiding the entry had kept its reference.
  expect((await mutate('delete', { historyIds: [id], purge: true })).body).toMatchObject({
    changes: 1,
    referenceChanges: 1,
  });
  expect(await rows(user)).toEqual([]);
});

test('keeps the recipe of a server-created entry when its picture changes', async () => {
  const id = `hist_${'0'.repeat(32)}`;
  // Inserted directly, because the insert route does not accept ids of 32 hex digits without
  // hyphens. That form is also what makes the update merge the options.
  await insertEntry(server.cloud.database, user.id, { id, type: 'UPSCALE', options: { optionId: '2k' } }, []);
  await mutate('update', {
    historyId: id,
    updates: { preview_asset_id: ASSET, options: { thumbnailAssetId: ASSET } },
    references: null,
  });
  expect(await rows(user)).toMatchObject([
    { preview_asset_id: ASSET, options: { optionId: '2k', thumbnailAssetId: ASSET } },
  ]);
});

test('rejects references that belong to other entries', async () => {
  const { history } = entry();
  // The prefix names another entry, so the request is refused before anything is written.
  const references = [{ assetId: ASSET, refType: 'history_end', refId: `history:${'hist_other'}:end`, nodeId: null }];
  expect((await mutate('insert', { history, references })).body.error).toBe('history_references_invalid');
});

test("rejects and removes entries that are older than the account's limit", async () => {
  const old = entry();
  await mutate('insert', old);
  const window = async () => (await user.get('/api/history/retention')).body;
  expect(await window()).toMatchObject({ enabled: false, known: true, insertCutoff: null });
  server.settings.TARVEXBRD_HISTORY_RETENTION_DAYS = '30';
  // The clock starts at 2030-01-01. After 31 days it is 2030-02-01, and 30 days before that is
  // 2030-01-02, one day later than the entry's creation.
  server.clock.time += 31 * 24 * 60 * 60 * 1000;
  expect(await window()).toMatchObject({ enabled: true, insertCutoff: '2030-01-02T00:00:00.000Z' });
  // Asking for the window has already deleted the entry. The check looks for one id because the
  // entry of an earlier test may still be there.
  expect((await rows(user)).some(({ id }) => id === old.history.id)).toBe(false);
  expect(await mutate('insert', old)).toMatchObject({ status: 410, body: { error: 'history_retention_expired' } });
});
