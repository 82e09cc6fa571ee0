/*
 * Runs the routes of the file library against a test cloud with a real database interface and
 * object storage. All tests share one server, the account `other` and the two file rows from
 * `beforeAll`, and they build on what earlier tests leave behind, so their order matters. Most
 * steps go through the HTTP routes as a user would. Direct SQL and storage writes set up states
 * that the routes wouldn't produce on demand, such as leftover parts or fixed removal dates.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LibraryCategory } from '../../../src/shared/fileLibrary/libraryFiles.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { partKey, previewKey } from './files.ts';
import { family } from './index.ts';
import { sweepTransfers } from './transfers.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let other: TestUser;

/**
 * `file` is the id of the owner's row and also of the stored bytes. `copy` is a row of its own
 * that points to the same bytes.
 */
const file = randomUUID();
const copy = randomUUID();
/**
 * Has the 12 bytes of a WebP header but no image data. The text after it tells one preview from
 * another.
 */
const webp = (text: string) => Buffer.from(`RIFF0000WEBP${text}`);

/** Somebody else has copied the owner's file. The account that had uploaded it was deleted, with its upload. */
beforeAll(async () => {
  server = await startTestCloud(family);
  const { database } = server.cloud;
  const owner = await server.signUp('owner@example.com');
  other = await server.signUp('other@example.com');
  for (const [user, board, id] of [[owner, 'board_owner', file] as const, [other, 'board_other', copy] as const]) {
    // The project must be created first, because the board is then added to it by its id.
    await database.asUser(user.id, async ({ sql }) => {
      await sql('select create_project_catalog_entry($1, $2, $3)', [user.id, `proj_${board}`, 'Folder']);
      const row = { id: board, canvas_id: `cv1_${board}` };
      await sql('select create_private_board_snapshot($1, $2, $3)', [user.id, `proj_${board}`, row]);
    });
    // Both rows get `file` as their object id. A later test uploads the same name, size and
    // checksum again to find the row on `board_other`.
    await database.sql(
      `insert into api.file_library_files (id, object_id, board_id, name, size_bytes, checksum_sha256, has_preview)
       values ($1, $2, $3, 'house.skp', 5, $4, true)`,
      [id, file, board, 'a'.repeat(64)],
    );
  }
});
afterAll(() => server.stop());

test('accepts no upload with the id of an existing file, because it would overwrite that file', async () => {
  const upload = { boardId: 'board_other', fileName: 'house.skp', sizeBytes: 5, checksumSha256: 'b'.repeat(64) };
  const begin = (id: string) =>
    other.post('/api/board-file-library/transfer/begin', { ...upload, id, categoryId: null });
  // The preview of a copy is stored with the copy's own id.
  for (const id of [file, copy]) {
    expect(await begin(id)).toEqual({ status: 409, body: { error: 'file_library_upload_conflict' } });
  }
  // The same upload with a new id is accepted, so the conflicts above come from the ids alone.
  expect((await begin(randomUUID())).status).toBe(200);
});

test('hides files from guests that were removed before they were invited', async () => {
  const guest = await server.signUp('guest@example.com');
  const { sql } = server.cloud.database;
  // The dates lie far in the past and the future, so the guest's joining falls between them
  // whatever the clock says.
  const [before, after] = [randomUUID(), randomUUID()];
  const add = (id: string, removedAt: string) =>
    sql(
      `insert into api.file_library_files (id, object_id, board_id, name, size_bytes, checksum_sha256, removed_at)
       values ($1, $1, 'board_other', 'costs.csv', 5, 'x', $2)`,
      [id, removedAt],
    );
  await add(before, '2020-01-01');
  await sql(`select internal.join_board('board_other', $1, 'reviewer', gen_random_uuid())`, [guest.id]);
  await add(after, '2100-01-01');
  const removed = async (user: TestUser, place: object) => {
    const { body } = await user.post('/api/board-file-library/removed', place);
    // The ids are random, so they are sorted before they are compared.
    return (body.items as { id: string }[]).map(({ id }) => id).sort();
  };
  const board = { boardId: 'board_other' };
  expect(await removed(other, board)).toEqual([before, after].sort());
  // The limit must hold both for the list of the board and for the list of everything shared with
  // the guest.
  expect([await removed(guest, board), await removed(guest, { space: 'shared' })]).toEqual([[after], [after]]);
  const restore = { ...board, id: before, action: 'restore', expectedRevision: 1 };
  // The guest gets a 404 and not a 403, as for a file that doesn't exist. The guest has to try
  // first, because the owner's restore takes the file out of the removed ones.
  expect((await guest.post('/api/board-file-library/item', restore)).status).toBe(404);
  expect((await other.post('/api/board-file-library/item', restore)).status).toBe(200);
});

test('lets guests see and change only the categories of the project itself', async () => {
  const guest = await server.signUp('category-guest@example.com');
  const { sql } = server.cloud.database;
  await sql(`select internal.join_board('board_other', $1, 'reviewer', gen_random_uuid())`, [guest.id]);
  const change = (user: TestUser, body: object) =>
    user.post('/api/board-file-library/category', { boardId: 'board_other', ...body });
  // `own` is created through the board, so it belongs to the board's owner even though the guest
  // adds it. `secret` is created in the owner's personal space and has no link to the board.
  const [own, secret] = [randomUUID(), randomUUID()];
  await change(guest, { action: 'create', id: own, name: 'Lamps' });
  const ofOwner = { space: 'personal', purpose: 'files', action: 'create', id: secret, name: 'Lawsuit' };
  await other.post('/api/board-file-library/category', ofOwner);
  const categoriesFor = async (user: TestUser) => {
    const { body } = await user.post('/api/board-file-library/list', { boardId: 'board_other' });
    return body.categories as LibraryCategory[];
  };
  const namesFor = async (user: TestUser) => (await categoriesFor(user)).map(({ name }) => name);
  const fixedFor = async (user: TestUser) =>
    (await categoriesFor(user)).flatMap(({ id, isFixed }) => (isFixed ? id : []));
  expect([await namesFor(other), await namesFor(guest)]).toEqual([['Lamps', 'Lawsuit'], ['Lamps']]);
  const sameName = { action: 'create', id: randomUUID(), name: 'Lawsuit' };
  // Both requests use the same id. The refused one stores nothing, so the guest can still create
  // the category, and the name of the hidden one doesn't get in the way.
  expect((await change(other, sameName)).status).toBe(409);
  expect((await change(guest, sameName)).status).toBe(200);
  const rename = { action: 'rename', expectedRevision: 1, name: 'Lights' };
  // The guest can't see the category yet, so the answer is the one for a category that has
  // changed.
  expect((await change(guest, { ...rename, id: secret })).status).toBe(409);
  // The guest sees the category as soon as a file of the project is in it.
  await sql('update api.file_library_files set category_id = $1 where id = $2', [secret, copy]);
  expect((await change(guest, { ...rename, id: secret })).status).toBe(403);
  // A category is fixed for those who see it but may not change it, so the same one is fixed for
  // the guest and not for the owner.
  expect([await fixedFor(other), await fixedFor(guest)]).toEqual([[], [secret]]);
  // The refused renames left the revision of `own` at 1, so the same expected revision still fits.
  expect((await change(guest, { ...rename, id: own })).status).toBe(200);
});

test('keeps the preview that a file shares with its copies', async () => {
  const { objects, buckets } = server.cloud;
  // The preview is stored under the id of the shared bytes, where both rows expect it.
  await objects.write(buckets.assets, previewKey(file), webp('old'), 'image/webp');
  const preview = webp('new').toString('base64');
  const item = { boardId: 'board_other', id: copy, preview };
  // The request succeeds although it changes nothing, so only the stored bytes show that the old
  // preview was kept.
  expect((await other.post('/api/board-file-library/transfer/previewFill', item)).status).toBe(200);
  // A missing preview becomes an empty buffer, so the comparison fails instead of throwing.
  expect(Buffer.from((await objects.read(buckets.assets, previewKey(file))) ?? [])).toEqual(webp('old'));
});

test('adds a missing preview to one copy only, and to copies of it', async () => {
  const { database, objects, buckets } = server.cloud;
  // Affects the owner's row and the copy, since both share the object id.
  await database.sql('update api.file_library_files set has_preview = false where object_id = $1', [file]);
  const item = { boardId: 'board_other', id: copy, preview: webp('of the copy').toString('base64') };
  await other.post('/api/board-file-library/transfer/previewFill', item);
  const copied = { boardId: 'board_other', ids: [copy], targetBoardId: 'board_other' };
  const { body } = await other.post('/api/board-file-library/copy', copied);
  const rows = await database.sql<{ id: string; preview_id: string | null }>(
    'select id, preview_id from api.file_library_files where has_preview and object_id = $1',
    [file],
  );
  // The owner's row isn't among them: only the copy that was filled and the new copy of it have a
  // preview.
  expect(rows.map(({ id }) => id).sort()).toEqual([copy, ...(body.ids as string[])].sort());
  // Both rows name `copy` as the place of their preview, so the new copy has no stored preview of
  // its own.
  expect(new Set(rows.map(({ preview_id }) => preview_id))).toEqual(new Set([copy]));
  // The sweep must keep a preview that is stored under the id of a copy instead of that of the
  // bytes.
  await sweepTransfers(server.cloud);
  expect(Buffer.from((await objects.read(buckets.assets, previewKey(copy))) ?? [])).toEqual(webp('of the copy'));
});

test('copies a file to another project only once if the request is repeated', async () => {
  await server.cloud.database.asUser(other.id, ({ sql }) =>
    sql('select create_private_board_snapshot($1, $2, $3)', [
      other.id,
      'proj_board_other',
      { id: 'board_second', canvas_id: 'cv1_board_second' },
    ]),
  );
  const copied = { boardId: 'board_other', ids: [copy], targetBoardId: 'board_second' };
  const copyFile = async () => (await other.post('/api/board-file-library/copyToProject', copied)).body.ids;
  const first = await copyFile();
  // Makes sure that the comparison below isn't between two empty results.
  expect(first).toHaveLength(1);
  expect(await copyFile()).toEqual(first);
});

test('finishes an upload whose registration was interrupted by an outage of the database', async () => {
  // Must come before `start`, so that the interval set there is the fake one. Timeouts stay real,
  // because the server and the database may need them while the test waits.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const stop = family.start?.(server.cloud);
  const { database, objects, buckets } = server.cloud;
  const id = randomUUID();
  const bytes = Buffer.from('house');
  const upload = { id, boardId: 'board_other', fileName: 'house.skp', sizeBytes: bytes.length, categoryId: null };
  const checksumSha256 = createHash('sha256').update(bytes).digest('hex');
  await other.post('/api/board-file-library/transfer/begin', { ...upload, checksumSha256 });
  // Puts the only part straight into the storage, in place of a client's upload.
  await objects.write(buckets.assets, partKey(id, 1), bytes, 'application/octet-stream');

  const outage = new Error('The database is unreachable.');
  const isDown = Promise.withResolvers<void>();
  // The second mock is set only when the transaction fails, so the queries before it still work.
  // The next query then fails too, which keeps the cloud from recording the failure. Each mock
  // works once, after which the database is back.
  vi.spyOn(database, 'transaction').mockImplementationOnce(async () => {
    vi.spyOn(database, 'sql').mockImplementationOnce(async () => {
      isDown.resolve();
      throw outage;
    });
    throw outage;
  });
  await other.post('/api/board-file-library/transfer/complete', { id });
  // The registration can go on after the route has answered, so the test waits for the second
  // failure before it reads the state.
  await isDown.promise;
  const state = async () => (await other.post('/api/board-file-library/transfer/status', { id })).body.state;
  // Neither a success nor an error was recorded, so the upload is left in between and needs a
  // later attempt.
  expect(await state()).toBe('completing');
  // Lets the background work run without waiting 20 seconds. No further `complete` is sent, so the
  // upload can only be finished by that work.
  vi.advanceTimersByTime(20_000);
  vi.useRealTimers();
  await vi.waitFor(async () => expect(await state()).toBe('registered'));
  await stop?.();
});

test('finishes an upload after its project was restored from the trash', async () => {
  const { objects, buckets, database } = server.cloud;
  const id = randomUUID();
  const bytes = Buffer.from('house');
  const checksumSha256 = createHash('sha256').update(bytes).digest('hex');
  // The previous test registered the same bytes as `house.skp` on this board. With that name
  // `begin` would report the file as registered and there would be nothing to complete.
  const upload = { id, boardId: 'board_other', fileName: 'villa.skp', sizeBytes: bytes.length, checksumSha256 };
  await other.post('/api/board-file-library/transfer/begin', { ...upload, categoryId: null });
  await objects.write(buckets.assets, partKey(id, 1), bytes, 'application/octet-stream');
  const transfer = (action: string) => other.post(`/api/board-file-library/transfer/${action}`, { id });
  const status = async () => (await transfer('status')).body;
  await database.sql(`update boards set deleted_at = now() where id = 'board_other'`);
  await transfer('complete');
  // The refusal arrives in the status, because the upload is completed in the background.
  await vi.waitFor(async () => expect((await status()).errorCode).toBe('file_library_board_not_found'));
  await database.sql(`update boards set deleted_at = null where id = 'board_other'`);
  // Neither `begin` nor the part is sent again, so the failed attempt must have kept both the
  // upload and its bytes.
  await transfer('complete');
  await vi.waitFor(async () => expect((await status()).state).toBe('registered'));
});

test('does not store a file twice that is uploaded again with its folder', async () => {
  const stored = { boardId: 'board_other', fileName: 'house.skp', sizeBytes: 5, checksumSha256: 'a'.repeat(64) };
  const begin = async (file: object) => {
    const upload = { ...file, id: randomUUID(), categoryId: null };
    return (await other.post('/api/board-file-library/transfer/begin', upload)).body.state;
  };
  // Matches the row from `beforeAll`, so no bytes are needed even though the id is new.
  expect(await begin(stored)).toBe('registered');
  // Equal name and size aren't enough: with another checksum the content differs and has to be
  // uploaded.
  expect(await begin({ ...stored, checksumSha256: 'c'.repeat(64) })).toBe('uploading');
});

test('deletes the parts of a registered file if the cloud was stopped before it could do so', async () => {
  const { objects, buckets } = server.cloud;
  await objects.write(buckets.assets, partKey(file, 1), webp('part'), 'application/octet-stream');
  // The row of `file` has had no preview flag since an earlier test cleared it, yet the sweep must
  // leave the stored preview alone and delete only the part.
  await objects.write(buckets.assets, previewKey(file), webp('of the file'), 'image/webp');
  await sweepTransfers(server.cloud);
  expect(await objects.head(buckets.assets, partKey(file, 1))).toBeNull();
  expect(await objects.head(buckets.assets, previewKey(file))).not.toBeNull();
});
