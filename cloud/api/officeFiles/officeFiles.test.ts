import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family as waitingItems } from '../waitingItems/index.ts';
import { family } from './index.ts';
import { keyOf, sweepUploads } from './versions.ts';

const BOARD = 'board_12345678';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let stranger: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family, waitingItems);
  owner = await server.signUp('owner@example.com');
  stranger = await server.signUp('stranger@example.com');
  await server.cloud.database.asUser(owner.id, async ({ sql }) => {
    await sql("select create_project_catalog_entry($1, 'proj_1', 'Work')", [owner.id]);
    await sql("select create_private_board_snapshot($1, 'proj_1', $2)", [
      owner.id,
      { id: BOARD, canvas_id: `cv1_${BOARD}`, nodes_json: [] },
    ]);
  });
});
afterAll(() => server.stop());

const newId = () => `office_${randomUUID().replaceAll('-', '').slice(0, 24)}`;

/** Returns the request for a new version. Its bytes are already in the object store unless `stored` is false. */
async function version(fileId: string, text: string, { stored = true } = {}) {
  const bytes = Buffer.from(text);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const { objects, buckets } = server.cloud;
  if (stored) await objects.write(buckets.assets, keyOf(fileId, sha256), bytes, 'application/octet-stream');
  return { fileId, kind: 'docx', sha256, sizeBytes: bytes.length };
}

async function create(text = 'first') {
  const fileId = newId();
  const body = { ...(await version(fileId, text)), boardId: BOARD, title: 'Contract' };
  return { fileId, body, answer: await owner.post('/api/office-files/create', body) };
}

async function call(user: TestUser, procedure: string, ...values: unknown[]) {
  const places = values.map((_, index) => `$${index + 1}`).join(', ');
  const [row] = await server.cloud.database.asUser(user.id, ({ sql }) =>
    sql<{ answer: Record<string, unknown> }>(`select ${procedure}(${places}) as answer`, values),
  );
  return row?.answer ?? {};
}

test('lists all kinds of office files except Excel for the search', async () => {
  const kinds = ['docx', 'hwpx', 'pptx', 'xlsx'];
  for (const kind of kinds) {
    const file = { ...(await version(newId(), kind)), kind, boardId: BOARD, title: `Listed ${kind}` };
    expect((await owner.post('/api/office-files/create', file)).body).toMatchObject({ success: true });
  }
  const list = await call(owner, 'rpc_office_home_doc_list', [BOARD], null, null, 200);
  const files = list.files as { title: string; kind: string }[];
  expect(files.map(({ kind }) => kind)).toEqual(['pptx', 'hwpx', 'docx']);
});

test('saves versions only for the holder of the lease, and only on top of the current one', async () => {
  const { fileId, body, answer } = await create();
  expect(answer.body).toMatchObject({ success: true, file: { id: fileId, version: 1, title: 'Contract' } });
  expect((await owner.post('/api/office-files/create', body)).body, 'sent again').toEqual(answer.body);

  const holderSessionId = randomUUID();
  const { leaseToken } = await call(owner, 'rpc_office_file_edit_acquire', fileId, holderSessionId);
  const commit = async (text: string, more: object = {}, stored = true) =>
    owner.post('/api/office-files/commit', {
      ...(await version(fileId, text, { stored })),
      holderSessionId,
      leaseToken,
      expectedVersion: 1,
      ...more,
    });
  expect(await commit('lost', {}, false)).toMatchObject({ status: 409, body: { error: 'office_file_upload_missing' } });
  expect(await commit('second', { leaseToken: 'guessed' })).toMatchObject({
    body: { error: 'office_file_edit_lease_lost' },
  });
  expect((await commit('second')).body).toMatchObject({ file: { version: 2 } });
  expect((await commit('third')).body).toEqual({
    error: 'office_file_version_conflict',
    details: { currentVersion: 2 },
  });
  const download = await owner.post('/api/office-files/download', { fileId });
  expect(download.body).toMatchObject({ file: { version: 2 }, download: { url: expect.stringContaining(fileId) } });
});

test('adds no version to a file of somebody else', async () => {
  const { fileId } = await create();
  const { sql } = server.cloud.database;
  // Old versions are deleted after a day.
  await sql('update api.office_file_versions set version = 2 where file_id = $1', [fileId]);
  await sql('update api.office_files set version = 2 where id = $1', [fileId]);
  const own = { id: 'board_stranger', canvas_id: 'cv1_board_stranger', nodes_json: [] };
  await call(stranger, 'create_project_catalog_entry', stranger.id, 'proj_stranger', 'Work');
  await call(stranger, 'create_private_board_snapshot', stranger.id, 'proj_stranger', own);
  const body = { ...(await version(fileId, 'replaced')), boardId: own.id, title: 'Mine' };
  expect((await stranger.post('/api/office-files/create', body)).status).toBe(409);
  expect(await sql('select version from api.office_file_versions where file_id = $1', [fileId])).toEqual([
    { version: 2 },
  ]);
});

test('rejects strangers', async () => {
  const { fileId } = await create();
  for (const [path, body] of [
    ['download', { fileId }],
    ['copy', { fileId, boardId: BOARD }],
    ['copy-set', { boardId: BOARD, copyKey: 'board_copy' }],
    ['upload-url', { ...(await version(newId(), 'x')), boardId: BOARD, title: 'x' }],
  ] as const) {
    expect((await stranger.post(`/api/office-files/${path}`, body)).status, path).toBeGreaterThanOrEqual(403);
  }
  expect(await call(stranger, 'rpc_office_file_delete', fileId)).toEqual({
    success: false,
    error: 'office_file_not_found',
  });
});

test('deletes a file with its bytes, unless somebody else is editing it', async () => {
  const { fileId } = await create();
  const objects = () =>
    server.cloud.database.sql('select from api.objects where starts_with(key, $1)', [`office-files/${fileId}/`]);
  const { sql } = server.cloud.database;
  const colleague = await server.signUp('colleague@example.com');
  const member =
    'insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, gen_random_uuid())';
  await sql(member, [BOARD, colleague.id]);
  const lease = "insert into api.edit_leases values ($1, $2, gen_random_uuid(), 't', 1, now() + interval '1 minute')";
  await sql(lease, [fileId, colleague.id]);
  expect(await call(owner, 'rpc_office_file_delete', fileId)).toMatchObject({ error: 'office_file_edit_locked' });
  expect(await objects()).toHaveLength(1);
  await sql('delete from api.edit_leases where item_id = $1', [fileId]);
  expect(await call(owner, 'rpc_office_file_delete', fileId)).toEqual({ success: true, fileId });
  expect(await objects()).toEqual([]);
});

test('copies a file to the same board under another name', async () => {
  const { fileId } = await create();
  const copy = (key: string) =>
    owner.post('/api/office-files/copy', { fileId, boardId: BOARD, title: 'Draft' }, { 'idempotency-key': key });
  const { body } = await copy('first');
  expect(body).toMatchObject({ file: { title: 'Draft', version: 1, kind: 'docx' } });
  expect(body.file).not.toMatchObject({ id: fileId });
  // A program repeats the request if the answer was lost.
  expect((await copy('first')).body).toEqual(body);
  expect((await copy('second')).body).not.toEqual(body);
});

test('copies the prepared files with a project, and updates its cards and the links in its pages', async () => {
  const { fileId } = await create('copied');
  const { sql } = server.cloud.database;
  await sql('update board_canvases set nodes_json = $2 where board_id = $1', [
    BOARD,
    JSON.stringify([{ id: 'n', type: 'officeFileNode', data: { officeFileId: fileId } }]),
  ]);
  const link = (id: string) => [{ type: 'officeFileLink', props: { fileId: id } }];
  await sql(
    `insert into pages (id, board_id, user_id, title, content, sort_order)
     values ('page_12345678', $1, $2, 'Notes', $3, 0)`,
    [BOARD, owner.id, JSON.stringify(link(fileId))],
  );
  const copyKey = 'board_copy_1';
  await owner.post('/api/office-files/copy-set', { boardId: BOARD, copyKey });
  const copied = await call(owner, 'rpc_project_duplicate', BOARD, copyKey, 'Copy');
  expect(copied).toMatchObject({ success: true });
  const list = (await call(owner, 'rpc_office_file_list', copyKey, 200)) as { files: { id: string }[] };
  const [canvas] = await sql<{ nodes_json: [{ data: { officeFileId: string } }] }>(
    'select nodes_json from board_canvases where board_id = $1',
    [copyKey],
  );
  const copyId = canvas?.nodes_json[0].data.officeFileId ?? '';
  expect(copyId).not.toBe(fileId);
  expect(list.files.map(({ id }) => id)).toContain(copyId);
  expect(await sql('select content from pages where board_id = $1', [copyKey])).toEqual([{ content: link(copyId) }]);
  await call(owner, 'rpc_project_duplicate', BOARD, 'board_copy_2', 'Copy');
  const second = (await call(owner, 'rpc_office_file_list', 'board_copy_2', 200)) as typeof list;
  expect(second.files, 'even if the request to prepare them has failed').toHaveLength(list.files.length);
  await call(owner, 'rpc_office_file_delete', fileId);
  const download = await owner.post('/api/office-files/download', { fileId: copyId });
  const { file } = download.body as { file: { sha256: string; version: number } };
  expect(file.version).toBe(1);
  expect(await server.cloud.objects.read(server.cloud.buckets.assets, keyOf(copyId, file.sha256))).toEqual(
    Buffer.from('copied'),
  );
});

test('copies the files that a page links to, if the page is copied to another project', async () => {
  const { fileId } = await create('linked');
  const { sql, asUser } = server.cloud.database;
  const PAGE = 'page_87654321';
  const link = (id: string) => [{ type: 'officeFileLink', props: { fileId: id } }];
  const pageOf = [PAGE, BOARD, owner.id, JSON.stringify(link(fileId))];
  await sql(
    "insert into pages (id, board_id, user_id, title, content, sort_order) values ($1, $2, $3, '', $4, 1)",
    pageOf,
  );
  const card = [{ id: 'n', type: 'pageNode', data: { pageId: PAGE } }];
  await sql('update board_canvases set nodes_json = $2 where board_id = $1', [BOARD, JSON.stringify(card)]);
  const copyBoard = (target: string) =>
    call(owner, 'rpc_board_canvas_copy', BOARD, `cv1_${BOARD}`, target, `cv_copy_to_${target}`, 'Copy');
  for (const [target, copy] of [
    ['board_target_1', copyBoard],
    ['board_target_2', (id: string) => call(owner, 'rpc_board_item_copy', 'page', PAGE, id, null)],
  ] as const) {
    const board = { id: target, canvas_id: `cv1_${target}`, nodes_json: [] };
    await asUser(owner.id, (user) =>
      user.sql("select create_private_board_snapshot($1, 'proj_1', $2)", [owner.id, board]),
    );
    expect(await copy(target)).toMatchObject({ success: true });
    const { files } = (await call(owner, 'rpc_office_file_list', target, 200)) as { files: { id: string }[] };
    const pages = await sql('select content from pages where board_id = $1', [target]);
    expect([files.length, pages]).toEqual([1, [{ content: link(files[0]?.id ?? '') }]]);
  }
  expect(await copyBoard(BOARD)).toMatchObject({ success: true });
  expect(await sql('select content from pages where id = $1', [PAGE])).toEqual([{ content: link(fileId) }]);
});

test('keeps a document from an AI program until it gets a card', async () => {
  const document = { kind: 'document', boardId: BOARD, title: 'Offer', format: 'docx', text: 'First\nSecond' };
  expect((await stranger.post('/api/board-items/waiting', document)).status).toBe(403);
  const { id } = (await owner.post('/api/board-items/waiting', document)).body;
  const waiting = () => call(owner, 'rpc_office_file_pending_placements_v2', BOARD, randomUUID());
  expect(await waiting()).toMatchObject({ files: [{ id, title: 'Offer', kind: 'docx' }] });
  expect(await call(owner, 'rpc_office_file_mark_placed', BOARD, [id], false)).toEqual({ success: true, placed: 1 });
  expect(await waiting()).toMatchObject({ files: [] });
});

test('quickly deletes abandoned uploads, even if there are thousands of files', async () => {
  const { fileId, body } = await create('kept');
  const { sql } = server.cloud.database;
  await sql(
    `with files as (
       insert into api.office_files (id, board_id, kind, title)
       select 'office_' || lpad(to_hex(n), 24, '0'), $1, 'docx', 'Many' from generate_series(1, 3000) n returning id
     ), versions as (
       insert into api.office_file_versions (file_id, version, sha256, preview_sha256, size_bytes)
       select id, 1, encode(sha256(id::bytea), 'hex'), encode(sha256(('preview ' || id)::bytea), 'hex'), 1 from files returning *
     )
     insert into api.objects (bucket, key, sha256, size, content_type)
     select 'tarvexboard-assets', 'office-files/' || file_id || '/' || hash, hash, 1, ''
     from versions, unnest(array[sha256, preview_sha256]) hash`,
    [BOARD],
  );
  await sweepUploads(server.cloud);
  const abandoned = await version(fileId, 'abandoned');
  const keys = async () => (await sql<{ key: string }>('select key from api.objects')).map(({ key }) => key);
  const before = await keys();
  const start = process.cpuUsage();
  await sweepUploads(server.cloud);
  expect(process.cpuUsage(start).user, 'microseconds').toBeLessThan(2_000_000);
  const left = new Set(await keys());
  expect(before.filter((key) => !left.has(key))).toEqual([keyOf(fileId, abandoned.sha256)]);
  expect(left).toContain(keyOf(fileId, body.sha256));
  await sql('delete from api.objects');
  await sql(`delete from api.office_files where title = 'Many'`);
});

test('deletes versions that were replaced more than a day ago', async () => {
  const { fileId, body: first } = await create('old');
  const { sql } = server.cloud.database;
  const saveAt = async (number: number, time: string) => {
    const { sha256 } = await version(fileId, `version ${number}`);
    const saved = [fileId, number, sha256, time];
    await sql(
      'insert into api.office_file_versions (file_id, version, sha256, saved_at, size_bytes) values ($1, $2, $3, $4, 1)',
      saved,
    );
    await sql('update api.office_files set version = $2 where id = $1', [fileId, number]);
    return keyOf(fileId, sha256);
  };
  await saveAt(2, '2029-12-28');
  const yesterday = await saveAt(3, '2029-12-30');
  const today = await saveAt(4, '2029-12-31T12:00:00Z');
  await sweepUploads(server.cloud);
  const left = await sql<{ key: string }>('select key from api.objects where key like $1', [
    `office-files/${fileId}/%`,
  ]);
  expect(left.map(({ key }) => key).sort()).toEqual([yesterday, today].sort());
  expect(left).not.toContainEqual({ key: keyOf(fileId, first.sha256) });
});

test('deletes the stored bytes together with the account', async () => {
  const { fileId } = await create('of the account');
  const { sql } = server.cloud.database;
  await sql('delete from auth.users where id = $1', [owner.id]);
  expect(await sql('select from api.objects where starts_with(key, $1)', [`office-files/${fileId}/`])).toEqual([]);
});
