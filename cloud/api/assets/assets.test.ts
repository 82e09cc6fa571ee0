/*
 * Tests the asset routes by HTTP-style calls to a test cloud: signed uploads, reads through shared
 * boards, copies and reference counts. All tests share one server and two accounts, owner and
 * guest, and nothing is reset between them. Each test therefore uses bytes of its own, and the
 * hash of the bytes is the asset's id. The usual path is to begin an upload, write the object,
 * finalize it, save a board that names the asset, and then share that board.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family as writeLease } from '../writeLease/index.ts';
import { family } from './index.ts';

/**
 * Filled in by beforeAll, so these variables can be used only inside hooks, tests and the helpers
 * that those call.
 */
let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let guest: TestUser;

beforeAll(async () => {
  // The write lease routes run beside the asset routes because the lease helper gets its
  // capability from them.
  server = await startTestCloud(family, writeLease);
  owner = await server.signUp('owner@example.com');
  guest = await server.signUp('guest@example.com');
  // Represents all ways to share a board.
  await server.cloud.database.sql('create table internal.guests (board_id text, user_id uuid)');
  // From here on, a row in internal.guests makes a user a viewer, and deleting the row ends the
  // access. The table has to exist first, as PostgreSQL checks the body of an SQL function when it
  // is created.
  await server.cloud.database.sql(`
    create or replace function internal.board_members(p_board_id text) returns table (account uuid, role text)
    language sql stable security definer as $$
      select user_id, 'owner' from public.boards where id = p_board_id
      union select user_id, 'viewer' from internal.guests where board_id = p_board_id
    $$`);
});
afterAll(() => server.stop());

/**
 * Makes the user a viewer and then runs put_own_pictures_on_board for the board. The tests save or
 * copy the board before they call this.
 */
async function share(boardId: string, user: TestUser) {
  await server.cloud.database.sql('insert into internal.guests values ($1, $2)', [boardId, user.id]);
  await server.cloud.database.sql('select internal.put_own_pictures_on_board($1)', [boardId]);
}

/**
 * Each call asks with a new writeId. The helpers take a lease for every request instead of keeping
 * one.
 */
async function lease(user: TestUser) {
  const granted = await user.post('/api/account/write-lease/acquire', {
    operation: 'asset_upload',
    writeId: randomUUID(),
  });
  return granted.body.releaseCapability;
}

/**
 * Sends a valid request unless the changes say otherwise. They are spread last, so a test can
 * replace any field, even the lease or the requestId.
 */
async function begin(user: TestUser, bytes: Buffer, changes: object = {}) {
  return user.post('/api/assets/upload-session/begin', {
    requestId: randomUUID(),
    checksumSha256: idOf(bytes),
    sizeBytes: bytes.length,
    mimeType: 'image/png',
    fileExt: 'png',
    releaseCapability: await lease(user),
    ...changes,
  });
}

/**
 * The requestId is new on each call, so a repeated finalize can be recognized only by its
 * uploadId.
 */
async function finalize(user: TestUser, uploadId: unknown) {
  return user.post('/api/assets/upload-session/finalize', {
    uploadId,
    requestId: randomUUID(),
    releaseCapability: await lease(user),
  });
}

/** Does what the object store does after a signed upload. */
const store = (user: TestUser, bytes: Buffer) =>
  server.cloud.objects.write('tarvexboard-assets', `users/${user.id}/assets/${idOf(bytes)}.png`, bytes, 'image/png');

/**
 * The same bytes give the same id for every account. Stored files are told apart by the user's
 * folder in the path.
 */
const idOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

test("registers an upload once its object is stored, and doesn't ask for the same bytes again", async () => {
  const picture = Buffer.from('a picture');
  const requestId = randomUUID();
  const begun = await begin(owner, picture, { requestId });
  // The checksum header carries the same SHA-256 digest as the asset id, but in base64 instead of
  // hex. With "if-none-match: *", a write succeeds only if no object exists at that path yet.
  expect(begun.body).toEqual({
    success: true,
    existingAsset: false,
    uploadId: expect.any(String),
    assetId: idOf(picture),
    expiresInSeconds: 300,
    url: expect.stringContaining(`/users/${owner.id}/assets/${idOf(picture)}.png?`),
    headers: {
      'content-type': 'image/png',
      'cache-control': 'public, max-age=31536000, immutable',
      'if-none-match': '*',
      'x-amz-checksum-sha256': Buffer.from(idOf(picture), 'hex').toString('base64'),
    },
  });
  const { uploadId } = begun.body;
  // Repeating a requestId with the same bytes returns the same upload, while using it for other
  // bytes is a conflict.
  expect((await begin(owner, picture, { requestId })).body.uploadId).toBe(uploadId);
  expect((await begin(owner, Buffer.from('another'), { requestId })).status).toBe(409);
  const exists = async () => (await owner.post('/api/assets/exists', { assetId: idOf(picture) })).body;
  // Finalizing before the object is stored fails without using up the upload: the same uploadId
  // succeeds below.
  expect((await finalize(owner, uploadId)).status).toBe(409);
  expect(await exists()).toEqual({ success: true, exists: false });

  await store(owner, picture);
  const finalized = await finalize(owner, uploadId);
  const assetObjectId = finalized.body.assetObjectId;
  expect(finalized.body).toEqual({ success: true, idempotent: false, assetId: idOf(picture), assetObjectId });
  // A second finalize returns the same object and only reports that nothing new was done. Another
  // account gets 404 for this uploadId.
  expect((await finalize(owner, uploadId)).body).toEqual({ ...finalized.body, idempotent: true });
  expect((await finalize(guest, uploadId)).status).toBe(404);
  expect(await exists()).toEqual({ success: true, exists: true });
  // The exact comparison also shows that no url and no headers are returned, so the client has
  // nothing to send.
  expect((await begin(owner, picture)).body).toEqual({
    success: true,
    existingAsset: true,
    uploadId: expect.any(String),
    assetId: idOf(picture),
    assetObjectId,
  });
  // Existing assets are looked up per account: the guest has to upload the same bytes.
  expect((await begin(guest, picture)).body.existingAsset).toBe(false);
});

// Each case changes one thing in a valid request. The size is one byte over 20 MiB, 20971521
// instead of 20971520. The first three fail with 400 for their content, the last with 403 for its
// lease.
test.for([
  ['a file that is too large', { sizeBytes: 20 * 1024 * 1024 + 1 }, 400],
  ['a document', { fileExt: 'pdf' }, 400],
  ['an unknown member', { userId: randomUUID() }, 400],
  ['no lease', { releaseCapability: 'x'.repeat(88) }, 403],
] as const)('refuses an upload with %s', async ([, changes, status]) => {
  expect((await begin(owner, Buffer.from('refused'), changes)).status).toBe(status);
});

/** Uploads and finalizes a file, and returns the object's id. */
async function keep(user: TestUser, bytes: Buffer): Promise<string> {
  // The order matters, since finalize answers 409 until the object is stored.
  const { uploadId } = (await begin(user, bytes)).body;
  await store(user, bytes);
  return String((await finalize(user, uploadId)).body.assetObjectId);
}

/** Creates a saved board whose nodes show the given assets. */
async function saveBoard(user: TestUser, nodes: Record<string, Buffer[]>): Promise<{ id: string; updatedAt: string }> {
  // Every call makes a new board, but the folder is the same for all boards of a user, so creating
  // its catalog entry must work repeatedly.
  const id = `board_${randomUUID()}`;
  const folder = `proj_${user.id}`;
  // Turns { 'node-1': [picture] } into a node with that id whose data.assetIds holds the picture's
  // hash. The assets needn't be stored, which some tests rely on.
  const shown = Object.entries(nodes).map(([node, pictures]) => ({ id: node, data: { assetIds: pictures.map(idOf) } }));
  return server.cloud.database.asUser(user.id, async ({ sql }) => {
    await sql('select create_project_catalog_entry($1, $2, $3)', [user.id, folder, 'Folder']);
    const [row] = await sql<{ receipt: { server_updated_at: string } }>(
      'select create_private_board_snapshot($1, $2, $3) as receipt',
      [user.id, folder, { id, canvas_id: `cv1_${id}`, nodes_json: shown }],
    );
    // The server's own timestamp is kept because the reference writer compares it with the saved
    // board.
    return { id, updatedAt: row?.receipt.server_updated_at ?? '' };
  });
}

test('lets the owner and everybody who sees a board with the asset read it', async () => {
  const [shown, hidden] = [Buffer.from('shown'), Buffer.from('hidden')];
  await keep(owner, shown);
  await keep(owner, hidden);
  const board = await saveBoard(owner, { 'node-1': [shown] });
  // Leaves boardId out entirely when none is given, to test reads of the user's own assets.
  const read = (user: TestUser, bytes: Buffer, boardId?: string) =>
    user.post('/api/assets/read-presign', { assetId: idOf(bytes), ...(boardId ? { boardId } : {}) });
  const missing = { status: 404, body: { error: 'asset_read_not_found' } };

  const own = await read(owner, hidden);
  expect(own.body).toEqual({ success: true, expiresInSeconds: 60, url: expect.stringContaining('X-Amz-Expires=60') });
  // Before sharing, the guest gets the same answer with and without the board's id, so the answer
  // doesn't reveal that the board shows the picture.
  expect(await read(guest, shown)).toEqual(missing);
  expect(await read(guest, shown, board.id)).toEqual(missing);
  await share(board.id, guest);
  // The link leads into the owner's folder: the guest reads the owner's file and gets no copy.
  expect((await read(guest, shown, board.id)).body).toEqual({
    ...own.body,
    url: expect.stringContaining(`/users/${owner.id}/assets/${idOf(shown)}.png?`),
    boardId: board.id,
    assetOwnerUserId: owner.id,
  });
  // Sharing opens only what the board shows, not the owner's other assets.
  expect(await read(guest, hidden, board.id)).toEqual(missing);
});

test("reads a board's picture only from the storage of the person who added it, even after that person has left", async () => {
  const { database } = server.cloud;
  const [left, kept] = [Buffer.from('left behind'), Buffer.from('never shown')];
  await keep(guest, left);
  await keep(guest, kept);
  // The owner knows the ids of both pictures.
  const board = await saveBoard(owner, { 'node-1': [left, kept] });
  await share(board.id, guest);
  // Only the first picture is recorded as added by the guest. The second is named in the board's
  // nodes too, but that alone must not open the guest's file to the owner.
  await database.sql('select internal.put_pictures_on_board($1, $2, $3)', [board.id, guest.id, [idOf(left)]]);
  const read = (bytes: Buffer) => owner.post('/api/assets/read-presign', { assetId: idOf(bytes), boardId: board.id });
  // The guest's row is deleted at the end of the first pass, so the second pass repeats the same
  // checks after the guest has left.
  for (const when of ['before', 'after']) {
    expect(await read(left), when).toMatchObject({ status: 200, body: { assetOwnerUserId: guest.id } });
    expect(await read(kept), when).toMatchObject({ status: 404 });
    await database.sql('delete from internal.guests where board_id = $1', [board.id]);
  }
});

test("doesn't open the owner's picture to a member who has added its id, even if sharing starts again", async () => {
  const picture = Buffer.from('known to a former member');
  await keep(owner, picture);
  const board = await saveBoard(owner, { 'node-1': [picture] });
  // Records the guest as the person who added the picture, though the guest has stored no such
  // file. The owner's file must stay closed to the guest when the board is shared afterwards.
  await server.cloud.database.sql('select internal.put_pictures_on_board($1, $2, $3)', [
    ...[board.id, guest.id],
    [idOf(picture)],
  ]);
  await share(board.id, guest);
  const answer = await guest.post('/api/assets/read-presign', { assetId: idOf(picture), boardId: board.id });
  expect(answer.status).toBe(404);
});

/** How the owner copies content. `$1` is the id of the project, and `$2` that of the project with the copy. */
const COPIES = {
  'duplicates the project': `select rpc_project_duplicate($1, $2, 'Copy')`,
  'copies the board to another project': `select rpc_board_canvas_copy($1, 'cv1_' || $1, $2, 'cv_' || replace($2, 'board_', ''), 'Copy')`,
  'copies a page to another project': `select rpc_board_item_copy('page', id, $2, 'Copy') from pages where board_id = $1`,
};

// The keys of COPIES serve as test titles, as picture bytes and, through their ending, to choose
// the target.
test.for(Object.entries(COPIES))(
  "doesn't open the owner's picture to a member who has added its id when the owner %s",
  async ([action, statement]) => {
    const { database } = server.cloud;
    // Using the title as the bytes gives each case its own asset id.
    const picture = Buffer.from(action);
    await keep(owner, picture);
    const source = await saveBoard(owner, { 'node-1': [picture] });
    await database.sql('select internal.put_pictures_on_board($1, $2, $3)', [source.id, guest.id, [idOf(picture)]]);
    // The page refers to the picture by an asset URL in its content, so the page copy has
    // something to carry over. It is added in all three cases.
    await database.sql(
      `insert into pages (id, board_id, user_id, title, content, sort_order) values ($1, $2, $3, '', $4, 0)`,
      [...[`page_${randomUUID()}`, source.id, owner.id], JSON.stringify([{ url: `tarvexbrd-asset:${idOf(picture)}` }])],
    );
    // Duplicating gets an unused id for the project it creates. The other two copy into an empty
    // board that is saved first.
    const target = action.endsWith('another project') ? (await saveBoard(owner, {})).id : `board_${randomUUID()}`;
    const [answer] = await database.asUser(owner.id, ({ sql }) => sql(statement, [source.id, target]));
    // Without this check, a failed copy would also lead to the 404 below, and the test would pass
    // for the wrong reason.
    expect(JSON.stringify(answer)).toContain('"success":true');
    await share(target, guest);
    const read = await guest.post('/api/assets/read-presign', { assetId: idOf(picture), boardId: target });
    expect(read.status).toBe(404);
  },
);

test('reports whether a node is the only one that uses an asset', async () => {
  const picture = Buffer.from('used');
  const usage = async (boardId: string, nodeId: string) =>
    (await owner.post('/api/assets/reference-usage', { assetId: idOf(picture), boardId, nodeId })).body;
  const first = await saveBoard(owner, { 'node-1': [picture, picture], 'node-2': [] });
  // The board already names the picture twice, but it isn't stored yet, so nothing is found.
  expect(await usage(first.id, 'node-1')).toMatchObject({ found: false, canReplaceCurrent: false });
  await keep(owner, picture);
  expect(await usage(first.id, 'node-1')).toEqual({
    success: true,
    found: true,
    canReplaceCurrent: true,
    currentReferenceCount: 2,
    otherReferenceCount: 0,
  });
  const shared = await saveBoard(guest, { 'node-1': [picture] });
  // The guest's board uses the same asset id, but it doesn't count while the owner can't see it.
  expect(await usage(first.id, 'node-1')).toMatchObject({ canReplaceCurrent: true });
  await share(shared.id, owner);
  // Seen from the shared board, its one use is current and the two uses in the first board's node
  // are the others. Seen from the first board, the shared board's use is the one other, so the
  // picture can't be replaced.
  expect(await usage(shared.id, 'node-1')).toMatchObject({ currentReferenceCount: 1, otherReferenceCount: 2 });
  expect(await usage(first.id, 'node-1')).toMatchObject({ canReplaceCurrent: false, otherReferenceCount: 1 });
  await saveBoard(owner, { 'node-1': [picture] });
  expect(await usage(first.id, 'node-1')).toMatchObject({ canReplaceCurrent: false, otherReferenceCount: 2 });
});

test('updates the references for exactly the saved revision', async () => {
  const picture = Buffer.from('claimed');
  const assetObjectId = await keep(owner, picture);
  const board = await saveBoard(owner, { 'node-1': [picture] });
  // The path points to the first entry of the node's assetIds, as saveBoard writes them.
  const claim = { assetId: idOf(picture), assetObjectId, nodeId: 'node-1', path: 'data.assetIds.0' };
  const request = {
    boardId: board.id,
    revision: 0,
    expectedUpdatedAt: board.updatedAt,
    referenceClaims: [claim],
    idempotencyKey: idOf(Buffer.from(board.id)),
  };
  const write = (changes: object, user = owner) =>
    user.post('/api/assets/board-reference-writer-v2', { ...request, ...changes });
  const conflict = { status: 409, body: { error: 'board_reference_writer_v2_conflict' } };
  // A wrong revision, a wrong timestamp and a wrong account all get the same conflict. These
  // requests share the idempotency key of the valid one, which still counts as new afterwards.
  expect(await write({ revision: 2 })).toEqual(conflict);
  expect(await write({ expectedUpdatedAt: '2020-01-01T00:00:00.000Z' })).toEqual(conflict);
  expect(await write({}, guest)).toEqual(conflict);
  expect((await write({ referenceClaims: [{ ...claim, assetObjectId: randomUUID() }] })).status).toBe(422);
  const settled = { success: true, boardId: board.id, revision: 0, referenceCount: 1, replayed: false };
  expect((await write({})).body).toEqual(settled);
  // Sending the identical request again returns the stored result, marked as replayed.
  expect((await write({})).body).toEqual({ ...settled, replayed: true });
});

test('copies the pictures of a shared board to the account that copies the board', async () => {
  const [picture, secret] = [Buffer.from('to be copied'), Buffer.from('on no board')];
  await keep(owner, picture);
  await keep(owner, secret);
  const board = await saveBoard(owner, { 'node-1': [picture] });
  await share(board.id, guest);
  // Each call has a new operationId, so a later call is a new operation and not a replay.
  const materialize = async (bytes: Buffer, more = {}) =>
    guest.post('/api/assets/board-materialize', {
      operationId: randomUUID(),
      sourceBoardId: board.id,
      targetBoardId: 'board_other',
      assetIds: [idOf(bytes)],
      releaseCapability: await lease(guest),
      ...more,
    });
  // The picture belongs to the board's owner but isn't on the board, so it can't be copied through
  // it.
  expect((await materialize(secret)).status).toBe(409);
  const copied = (await materialize(picture)).body.assets as Record<string, unknown>[];
  expect(copied).toEqual([
    {
      assetId: idOf(picture),
      assetObjectId: expect.any(String),
      createdRemoteAsset: true,
      mimeType: 'image/png',
      fileExt: 'png',
      sizeBytes: picture.length,
    },
  ]);
  const document = { assetId: idOf(picture), operationKey: 'operation-key-16' };
  const again = await materialize(picture, { documentDescriptors: [document], sourceOrigin: 'shared' });
  // The guest's copy from the first call is used again: the object id is unchanged and nothing is
  // created.
  expect(again.body.assets).toEqual([{ ...copied[0], createdRemoteAsset: false }]);
  expect(again.body.documentAdmissions).toEqual([
    { ...document, assetObjectId: copied[0]?.assetObjectId, state: 'finalized' },
  ]);
  const copySet = async (canvasId?: string) => {
    const request = { releaseCapability: await lease(guest), sourceBoardId: board.id, canvasId };
    return (await guest.post('/api/assets/upload-session/copy-set', request)).body;
  };
  // The calls from here on build on each other. The guest already has the picture from the calls
  // above, so it is reused.
  expect(await copySet()).toMatchObject({ wanted: 1, reused: 1 });
  expect(await copySet('cv_another0'), 'only what that canvas shows').toMatchObject({ wanted: 0 });
  expect((await guest.post('/api/assets/exists', { assetId: idOf(picture) })).body.exists).toBe(true);

  // Removes only the stored file. The database still lists the asset, which is the state that the
  // next checks need.
  const removeFileOf = ({ id }: { id: string }) =>
    server.cloud.objects.remove('tarvexboard-assets', `users/${id}/assets/${idOf(picture)}.png`);
  await removeFileOf(guest);
  // The owner's file is still there, so the guest's can be made again from it.
  expect(await copySet(), 'only one of the stored files is lost').toMatchObject({ copied: 1, failed: 0 });
  await Promise.all([guest, owner].map(removeFileOf));
  // With both files gone there is no source left. The picture counts as lost, not as failed, and
  // the next call no longer asks for it.
  expect(await copySet(), 'the stored files are lost').toMatchObject({ wanted: 1, failed: 0, lost: 1 });
  expect(await copySet(), 'the board can be copied without the picture').toMatchObject({ wanted: 0 });
});
