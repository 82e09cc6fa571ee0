/*
 * Runs the document upload routes against a test cloud, from the lease through begin, the transfer
 * and finalize to cancel. One server, one owner, one editor and the board board_doc serve all
 * tests, and what a test stores stays there for the next ones. Therefore the tests use contents
 * and operation keys of their own. Most of them check which rows and files survive a cancellation,
 * and who may cause it.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findAsset } from '../assets/objects.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family as writeLease } from '../writeLease/index.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let owner: TestUser;
let editor: TestUser;

// The accounts have to exist before the project and the board, which are created in the owner's
// name.
beforeAll(async () => {
  server = await startTestCloud(family, writeLease);
  owner = await server.signUp('owner@example.com');
  editor = await server.signUp('editor@example.com');
  const { database } = server.cloud;
  await database.asUser(owner.id, async ({ sql }) => {
    await sql('select create_project_catalog_entry($1, $2, $3)', [owner.id, 'proj_owner', 'Folder']);
    const board = { id: 'board_doc', canvas_id: 'cv1_board_doc' };
    await sql('select create_private_board_snapshot($1, $2, $3)', [owner.id, 'proj_owner', board]);
  });
  // Replaces the function that lists the members of a board, so that the account with the editor's
  // address is an editor of any board. The address is looked up at each call, so changing it in
  // auth.users takes the role away at once. Security definer lets the function read that table
  // with the rights of its owner instead of the caller's.
  await database.sql(`
    create or replace function internal.board_members(p_board_id text) returns table (account uuid, role text)
    language sql stable security definer as $$
      select user_id, 'owner' from public.boards where id = p_board_id
      union select id, 'editor' from auth.users where email = 'editor@example.com'
    $$`);
});
afterAll(() => server.stop());

/**
 * Computes the id as a client does: the SHA-256 of the bytes in hexadecimal.
 */
const idOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/**
 * Acquires a new write lease for each step. The bytes may be omitted for a cancellation, which
 * sends no document.
 */
async function call(user: TestUser, step: 'begin' | 'finalize' | 'cancel', key: string, bytes = Buffer.alloc(0)) {
  const lease = await user.post('/api/account/write-lease/acquire', {
    operation: 'asset_upload',
    writeId: randomUUID(),
  });
  const operation = { operationKey: key, releaseCapability: lease.body.releaseCapability };
  // These small files are sent whole as their own signature. The name and type always claim a PDF,
  // so only the bytes decide whether the content check passes.
  const document = {
    assetId: idOf(bytes),
    boardId: 'board_doc',
    fileName: 'Plan.pdf',
    mimeType: 'application/pdf',
    signatureBase64: bytes.toString('base64'),
    sizeBytes: bytes.length,
    storageScope: 'board_owner',
  };
  // The route checks its body strictly, so a cancellation with the fields of a document would be
  // refused.
  return user.post(
    `/api/board-documents/upload/${step}`,
    step === 'cancel' ? operation : { ...document, ...operation },
  );
}

/**
 * Stands in for the transfer to the signed URL. The path has to match the key that the routes
 * build: it contains the owner of the board even if the editor uploads, and the operation key as
 * the file name.
 */
const send = (key: string, bytes: Buffer) =>
  server.cloud.objects.write(
    'tarvexboard-assets',
    `users/${owner.id}/documents/${idOf(bytes)}/${key}.pdf`,
    bytes,
    'application/pdf',
  );

test('stores a document from an editor once, for the owner of the board', async () => {
  const bytes = Buffer.from('%PDF-1.7 one');
  const [first, second] = ['first_operation_1', 'second_operation'];
  const begun = await call(editor, 'begin', first, bytes);
  // The content has 12 bytes, "%PDF-1.7 " with 9 and "one" with 3, which is the length that gets
  // signed.
  expect(begun.body).toMatchObject({
    durable: { state: 'prepared', storageOwnerUserId: owner.id },
    target: { expiresInSeconds: 300, headers: { 'cache-control': 'private, no-store', 'content-length': '12' } },
  });
  // The editor's upload is still prepared and just begun, so it blocks the owner's. The refused
  // upload is marked as cancelled and doesn't block the editor in turn.
  expect((await call(owner, 'begin', second, bytes)).body.error).toBe('board_document_upload_sha_in_progress');
  // Nothing has been sent yet, so the store has no object to compare.
  expect((await call(editor, 'finalize', first, bytes)).status).toBe(409);
  await send(first, bytes);
  expect((await call(editor, 'finalize', first, bytes)).body.durable).toMatchObject({ createdRemoteAsset: true });
  expect((await call(editor, 'finalize', first, bytes)).body.durable).toMatchObject({ idempotent: true });
  // A finalized key returns no target, which tells the client that there is nothing left to send.
  expect((await call(editor, 'begin', first, bytes)).body).toMatchObject({
    durable: { idempotent: true },
    target: null,
  });
  // The same key revives the cancelled upload. By now the file is stored for the owner, so it is
  // reused.
  expect((await call(owner, 'begin', second, bytes)).body).toMatchObject({ durable: { reused: true }, target: null });

  // Cancelling the second upload keeps the file of the first.
  await call(owner, 'cancel', second);
  // The second upload was settled as not having created the asset, so its cancellation must not
  // delete the row.
  expect(await findAsset(server.cloud.database, owner.id, idOf(bytes))).toBeDefined();
});

test('returns the checksum of a document to people who see its board', async () => {
  const bytes = Buffer.from('%PDF-1.7 proven');
  const key = 'proven_operation';
  await call(owner, 'begin', key, bytes);
  await send(key, bytes);
  await call(owner, 'finalize', key, bytes);
  const nodes = [{ id: 'n', type: 'documentFileNode', data: { assetId: idOf(bytes) } }];
  const { database } = server.cloud;
  await database.sql("update board_canvases set nodes_json = $1 where id = 'cv1_board_doc'", [nodes]);
  // A synced revision of null differs from any revision, so the board counts as out of date after
  // its nodes were changed directly in the table.
  await database.sql("update boards set references_synced_revision = null where id = 'board_doc'");
  const prove = (user: TestUser) =>
    user.post('/api/board-file-library/proof', { boardId: 'board_doc', assetId: idOf(bytes) });
  // Both values are equal because the id of an asset is the checksum of its bytes.
  expect((await prove(editor)).body).toEqual({ assetId: idOf(bytes), checksumSha256: idOf(bytes) });
  // A new account is neither the owner nor in the replaced member list, so the document can't be
  // found for it.
  expect((await prove(await server.signUp('passer-by@example.com'))).status).toBe(404);
});

test('removes a cancelled upload completely, and lets it start again', async () => {
  const bytes = Buffer.from('%PDF-1.7 two');
  const key = 'cancelled_operation';
  await call(owner, 'begin', key, bytes);
  await send(key, bytes);
  await call(owner, 'finalize', key, bytes);
  // The first cancellation does the work, the second finds the state already set. Both report the
  // same state, so a client can repeat the call.
  expect((await call(owner, 'cancel', key)).body.durable).toEqual({ state: 'cancelled', idempotent: false });
  expect((await call(owner, 'cancel', key)).body.durable).toEqual({ state: 'cancelled', idempotent: true });
  // This upload created the asset and no board shows it, so the row is deleted as well.
  expect(await findAsset(server.cloud.database, owner.id, idOf(bytes))).toBeUndefined();
  // With the asset gone, there is nothing to reuse, and the revived upload asks for the file
  // again.
  expect((await call(owner, 'begin', key, bytes)).body.durable).toMatchObject({ state: 'prepared' });
});

// An interrupted upload is still prepared when its key comes back with new content, so it is
// cancelled first. A cancelled one only has its row deleted. Both ways have to end with a fresh
// row for the new content.
test.each([
  ['interrupted', false],
  ['cancelled', true],
])('accepts a file that was changed after its upload was %s', async (name, isCancelled) => {
  const [before, after] = [Buffer.from(`%PDF-1.7 ${name}`), Buffer.from(`%PDF-1.7 ${name} and changed`)];
  const key = `changed_${name}_operation`;
  await call(owner, 'begin', key, before);
  if (isCancelled) await call(owner, 'cancel', key);
  expect((await call(owner, 'begin', key, after)).body.durable).toMatchObject({ state: 'prepared' });
  await send(key, after);
  expect((await call(owner, 'finalize', key, after)).body.durable).toMatchObject({ createdRemoteAsset: true });
  // A finalized upload is never replaced. Its row keeps the id of the changed file, so the earlier
  // content no longer matches the key.
  expect((await call(owner, 'begin', key, before)).body.error).toBe('board_document_upload_operation_conflict');
});

test('keeps a cancelled document that the board already shows', async () => {
  const bytes = Buffer.from('%PDF-1.7 shown');
  const key = 'overtaken_operation';
  const { database } = server.cloud;
  await call(owner, 'begin', key, bytes);
  await send(key, bytes);
  await call(owner, 'finalize', key, bytes);
  const nodes = [{ id: 'n', type: 'documentFileNode', data: { assetId: idOf(bytes) } }];
  // The board gets the node after the upload was finalized, as if its save had overtaken the
  // cancellation.
  await database.sql("update board_canvases set nodes_json = $1 where id = 'cv1_board_doc'", [nodes]);
  await database.sql("update boards set references_synced_revision = null where id = 'board_doc'");
  await call(owner, 'cancel', key);
  // Cancelling first updates the references of the board from its nodes. The reference that this
  // finds keeps the asset.
  expect(await findAsset(database, owner.id, idOf(bytes))).toBeDefined();
});

test('keeps a cancelled document that another board of its owner shows', async () => {
  const bytes = Buffer.from('%PDF-1.7 copied');
  const key = 'copied_operation_1';
  const { database } = server.cloud;
  // The editor uploads, but the file is stored for the owner, so the owner's other boards count
  // when it is cancelled.
  await call(editor, 'begin', key, bytes);
  await send(key, bytes);
  await call(editor, 'finalize', key, bytes);
  const nodes = [{ id: 'n', type: 'documentFileNode', data: { assetId: idOf(bytes) } }];
  const board = { id: 'board_other', canvas_id: 'cv1_board_other', nodes_json: nodes };
  await database.asUser(owner.id, ({ sql }) =>
    sql('select create_private_board_snapshot($1, $2, $3)', [owner.id, 'proj_owner', board]),
  );
  // The references of the new board are settled during the cancellation, which then finds the
  // asset in use there.
  await call(editor, 'cancel', key);
  // The same upload may be started and cancelled again.
  expect((await call(editor, 'begin', key, bytes)).body.durable).toMatchObject({ state: 'prepared' });
  // This time the upload is only prepared, so a different rule applies: its file stays because a
  // row of the asset table still has that object key.
  await call(editor, 'cancel', key);
  const stored = await findAsset(database, owner.id, idOf(bytes));
  // Looks at the bytes as well, because a row alone doesn't prove that the file was kept.
  expect(await server.cloud.objects.head('tarvexboard-assets', stored?.object_key ?? '')).not.toBeNull();
});

test("rejects an editor's upload with the key of an existing file of the owner", async () => {
  const bytes = Buffer.from('%PDF-1.7 private');
  // Everybody who has seen the node of a document knows its key.
  const key = 'known_operation_1';
  await call(owner, 'begin', key, bytes);
  await send(key, bytes);
  await call(owner, 'finalize', key, bytes);
  // The content, the key and the owner are the same, so the editor's upload would point to the
  // very object that the owner stored.
  expect((await call(editor, 'begin', key, bytes)).body.error).toBe('board_document_upload_operation_conflict');
  // The refusal came before a row was inserted, so the editor has no upload that could be
  // finalized or cancelled.
  expect((await call(editor, 'finalize', key, bytes)).status).toBe(404);
  await call(editor, 'cancel', key);
  const stored = await findAsset(server.cloud.database, owner.id, idOf(bytes));
  expect(await server.cloud.objects.head('tarvexboard-assets', stored?.object_key ?? '')).not.toBeNull();
});

test('lets people who have lost access neither complete an upload nor delete its file', async () => {
  const { database } = server.cloud;
  const files = ['left_operation_1', 'left_operation_2'].map((key) => ({ key, bytes: Buffer.from(`%PDF-1.7 ${key}`) }));
  for (const { key, bytes } of files) {
    await call(editor, 'begin', key, bytes);
    await send(key, bytes);
  }
  // The first file gets finalized, the second is only sent. The cast tells the type checker that
  // both entries exist.
  const [complete, begun] = files as [(typeof files)[0], (typeof files)[0]];
  await call(editor, 'finalize', complete.key, complete.bytes);
  // With another address, the replaced member list no longer contains the editor. The account and
  // its uploads stay the same.
  await database.sql("update auth.users set email = 'former@example.com' where id = $1", [editor.id]);
  const answer = await call(editor, 'finalize', begun.key, begun.bytes);
  await call(editor, 'cancel', complete.key);
  // The address is restored before the results are checked, so that a failed expectation doesn't
  // leave later tests without an editor.
  await database.sql('update auth.users set email = $2 where id = $1', [editor.id, editor.email]);
  expect(answer.body.error).toBe('board_document_upload_board_not_found');
  expect(await findAsset(database, owner.id, idOf(begun.bytes))).toBeUndefined();
  // The cancellation was accepted, but without the right to edit it leaves a complete file alone.
  expect(await findAsset(database, owner.id, idOf(complete.bytes))).toBeDefined();
});

test("rejects strangers, and files whose content doesn't match their name", async () => {
  const stranger = await server.signUp('stranger@example.com');
  const bytes = Buffer.from('%PDF-1.7 three');
  // The document itself is valid, so the answer comes from the check of the board.
  expect((await call(stranger, 'begin', 'stranger_operation', bytes)).status).toBe(404);
  // The name and type say PDF, but the first bytes don't, so the request is refused before an
  // upload is registered.
  expect((await call(owner, 'begin', 'disguised_operation', Buffer.from('MZ a program'))).status).toBe(415);
});
