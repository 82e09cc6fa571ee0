/*
 * Tests the image document endpoint against a test server with a real database: saving with
 * conflict detection, access through shared and team boards, copies, and what remains after people
 * leave or delete their accounts. Boards, memberships and placements are written straight to the
 * database with the helpers below, and the answers are then read through the endpoint. The tests
 * share one server and mostly one document id, so each signs up new people to stay independent,
 * and board ids must not repeat.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { deleteAccounts } from '../accountDeletion/index.ts';
import { findOnBoard } from '../assets/boards.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
/**
 * Counts sign-ups over the whole run. It keeps the email addresses unique, and some tests also put
 * it into their board ids.
 */
let people = 0;

beforeAll(async () => {
  server = await startTestCloud(family);
});
afterAll(() => server.stop());

/**
 * Asset ids have 64 hex digits. Each new account gets its own row for these two, so one id can
 * have several owners, and tests check `owner_user_id` to see whose picture was found.
 */
const PREVIEW = 'a'.repeat(64);
const TILE = 'b'.repeat(64);
/**
 * Different people can create a document with this id independently, which is why tests can reuse
 * it.
 */
const DOC = 'document-one';

/**
 * Runs without a user, unlike `asUser`, so that tests can prepare and inspect the rows of
 * everybody.
 */
const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql<Record<string, unknown>>(text, values);

/**
 * Writes only the database rows. No file exists under the random key, so tests that look at files
 * must write them themselves.
 */
async function store(owner: { user?: string; organization?: string }, ...assetIds: string[]) {
  for (const assetId of assetIds) {
    await sql(
      `insert into api.asset_objects (asset_id, owner_user_id, owner_organization_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $3, $4, 'png', 'image/png', 1)`,
      [assetId, owner.user ?? null, owner.organization ?? null, randomUUID()],
    );
  }
}

async function signUp(): Promise<TestUser> {
  people += 1;
  const user = await server.signUp(`editor${people}@example.com`);
  // Without these rows the default document of `save` would be refused because of missing
  // pictures.
  await store({ user: user.id }, PREVIEW, TILE);
  return user;
}

/**
 * The smallest useful document: one raster layer of 100 by 80 pixels, which fits into a single
 * tile of 512, so `assetId` is the only picture it needs. The id is repeated inside the document
 * and has to match the one of the request.
 */
const docOf = (docId: string, assetId = TILE) => ({
  docId,
  width: 100,
  height: 80,
  layers: [
    {
      id: 'layer',
      type: 'raster',
      name: '배경',
      visible: true,
      opacity: 1,
      blend: 'normal',
      x: 0,
      y: 0,
      width: 100,
      height: 80,
      pixels: { width: 100, height: 80, tile: 512, tiles: [{ col: 0, row: 0, assetId, sha256: 'c'.repeat(43) }] },
    },
  ],
  activeLayerId: 'layer',
  foreground: '#000000',
  background: '#ffffff',
});

/**
 * Every operation goes to the same address and is chosen by `operation`. `result` is undefined
 * when the request was refused, and null when a `get` found nothing, so tests can tell the two
 * apart.
 */
async function ask(user: TestUser, operation: string, body: object = {}) {
  const { status, body: answer } = await user.post('/api/image-docs', { operation, ...body });
  return { status, error: answer.error, details: answer.details, result: answer.result as Record<string, unknown> };
}
/**
 * Serves both `create` and `save`. A `save` also needs `baseSaveId`, the version that the edit
 * started from. `more` is spread last and can replace the document or its id.
 */
const save = (saveId: string, more: object = {}) => ({
  docId: DOC,
  saveId,
  doc: docOf(DOC),
  preview: { assetId: PREVIEW, mimeType: 'image/webp' },
  ...more,
});

/** Creates a private board that shows the document. */
async function createBoard(user: TestUser, boardId: string): Promise<void> {
  // The node names the document whether or not it exists yet; some tests create it only
  // afterwards.
  const node = { id: 'node', type: 'imageDocNode', data: { imageDocRef: { docId: DOC, saveId: 'first' } } };
  const project = `personal_${boardId}`;
  const folder = `proj_${boardId}`;
  await sql(`insert into projects_v2 (id, user_id, scope_type, name) values ($1, $2, 'personal', 'Home')`, [
    project,
    user.id,
  ]);
  await sql(`insert into board_folders (id, project_id, name) values ($1, $2, 'Lobby')`, [folder, project]);
  // Both `project_id` and `board_folder_id` hold the folder's id here. The project itself is in
  // `real_project_id`.
  await sql(
    `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name) values ($1, $2, $3, $3, $4, 'Lobby')`,
    [boardId, user.id, folder, project],
  );
  // Other tests build the canvas id from the board id in the same way, so the `cv_` prefix must
  // stay.
  await sql(`insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, 'One', 0, $3)`, [
    `cv_${boardId}`,
    boardId,
    JSON.stringify([node]),
  ]);
}

/** Shares the board like the collaboration server does, and adds the member. */
async function share(boardId: string, member: TestUser): Promise<void> {
  await sql('select internal.put_own_pictures_on_board($1)', [boardId]);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [boardId]);
  // Despite its name, the role 'reviewer' is enough to save documents, as the tests below show.
  await sql(`select internal.join_board($1, $2, 'reviewer', $3)`, [boardId, member.id, randomUUID()]);
}

/**
 * The membership row stays and only its status changes. A later `join_board` lets the person in
 * again.
 */
const remove = (boardId: string, member: TestUser) =>
  sql(`update board_memberships set status = 'revoked' where board_id = $1 and member_user_id = $2`, [
    boardId,
    member.id,
  ]);

/** Copies the document to the account, like a program does before it cuts the node. */
const keepFiles = (user: TestUser, boardId: string) =>
  server.cloud.database.asUser(user.id, (database) =>
    database.sql('select rpc_board_files_keep($1, $2, $3)', [boardId, [], [DOC]]),
  );

/** Adds the document to the board, like an edit of the user does. */
const place = (boardId: string, user: TestUser) =>
  sql('select internal.place_image_documents($1, $2, $3)', [boardId, user.id, [DOC]]);

/**
 * The project and folder ids are derived from the team, so each test needs a team name of its own.
 * The board has neither a user nor a canvas, and nobody is a member until the test adds them.
 */
async function createTeamBoard(team: string): Promise<string> {
  const boardId = `teamboard_${randomUUID()}`;
  const [project, folder] = [`teamproj_${team}`, `teamfolder_${team}`];
  await sql(`insert into organizations (id, name) values ($1, 'Studio')`, [team]);
  await sql(`insert into projects_v2 (id, org_id, scope_type, name) values ($1, $2, 'team', 'Studio')`, [
    project,
    team,
  ]);
  await sql(`insert into board_folders (id, project_id, name) values ($1, $2, 'Lobby')`, [folder, project]);
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name) values ($1, $2, $2, $3, 'Lobby')`,
    [boardId, folder, project],
  );
  return boardId;
}

test('reports a conflict to the second of two computers that save from the same version', async () => {
  const user = await signUp();
  // A document that does not exist is a successful answer with null, not a 404.
  expect(await ask(user, 'get', { docId: DOC })).toMatchObject({ status: 200, result: null });
  expect((await ask(user, 'create', save('first'))).result).toEqual({ docId: DOC, saveId: 'first', revision: 1 });
  // A request that is repeated because the response was lost.
  expect((await ask(user, 'create', save('first'))).result).toMatchObject({ revision: 1 });

  // Both saves start from 'first' and run at the same time, so either may win. The answers are
  // therefore told apart by status, not by position.
  const answers = await Promise.all(
    ['second', 'third'].map((saveId) => ask(user, 'save', save(saveId, { baseSaveId: 'first' }))),
  );
  const [won] = answers.filter(({ status }) => status === 200);
  const [lost] = answers.filter(({ status }) => status === 409);
  expect(won?.result).toMatchObject({ revision: 2 });
  // The loser learns the winner's save id and revision, so its program knows which version it has
  // to deal with.
  expect(lost).toMatchObject({
    error: 'image_doc_save_conflict',
    details: { revision: 2, saveId: won?.result.saveId },
  });
  expect((await ask(user, 'get', { docId: DOC })).result).toMatchObject({ doc: docOf(DOC), revision: 2 });
});

test('lists the pictures that must be uploaded again', async () => {
  const user = await signUp();
  const missing = 'd'.repeat(64);
  // The preview is stored and therefore not listed; only the unknown tile is.
  expect(await ask(user, 'create', save('first', { doc: docOf(DOC, missing) }))).toMatchObject({
    status: 409,
    error: 'image_doc_asset_unavailable',
    details: { missingAssetIds: [missing] },
  });
});

test('keeps the pictures of a document until the document is deleted with the account', async () => {
  const user = await signUp();
  await ask(user, 'create', save('first'));
  await ask(user, 'copy', { sourceDocId: DOC, docId: 'document-two', saveId: 'copied' });
  const uses = async () => (await sql('select 1 from api.asset_references where user_id = $1', [user.id])).length;
  // Two documents with a tile and a preview each make four references, although only two different
  // pictures are involved.
  expect(await uses()).toBe(4);
  // The copy's content carries the new id too, not just its row.
  expect((await ask(user, 'get', { docId: 'document-two' })).result).toMatchObject({ doc: { docId: 'document-two' } });
  await sql('delete from auth.users where id = $1', [user.id]);
  expect(await uses()).toBe(0);
});

test('copies the documents of a copied board, and deletes them with the board', async () => {
  const user = await signUp();
  await ask(user, 'create', save('first'));
  await createBoard(user, 'board_source');
  // The function takes the whole board row as its first argument, hence the select from `boards`.
  await sql(`select internal.copy_board(b, 'board_copy', 'Copy') from boards b where id = 'board_source'`);
  const documents = async () =>
    (await sql('select id from api.image_documents where user_id = $1 order by updated_at', [user.id])).map(
      ({ id }) => id,
    );
  // Sorted by `updated_at`, the source comes first and its copy second.
  const [first, second] = await documents();
  const [canvas] = await sql(`select nodes_json from board_canvases where board_id = 'board_copy'`);
  // The copied node points to the copied document but keeps the save id. Otherwise edits on the
  // copy would change the original.
  expect(canvas?.nodes_json).toMatchObject([{ data: { imageDocRef: { docId: second, saveId: 'first' } } }]);
  await sql(`delete from boards where id = 'board_copy'`);
  // Only the copy is deleted with its board. The source document stays.
  expect(await documents()).toEqual([first]);
});

test.each([
  ['is also on a project of somebody else', false],
  ['was only added by somebody who knew its id', true],
])('keeps a document when a project is deleted, if it %s', async (_case, isPlanted) => {
  // The array elements are awaited one after the other, so `people` has its final value before the
  // board ids are built from it.
  const [owner, colleague] = [await signUp(), await signUp()];
  await ask(owner, 'create', save('first'));
  const [own, other] = [`board_deleted_${people}`, `board_of_colleague_${people}`];
  await createBoard(owner, own);
  // In this case the colleague, not the owner, puts the document on the board that is about to be
  // deleted. This must not cost the owner the document.
  if (isPlanted) await place(own, colleague);
  else {
    await createBoard(colleague, other);
    await share(other, owner);
    // Existing placements are cleared first, so that the only one left is the owner's own on the
    // colleague's board.
    await sql('delete from api.placed_image_documents where board_id = $1', [other]);
    await place(other, owner);
  }
  await sql('delete from boards where id = $1', [own]);
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
});

test('opens a document on a shared copy of a board that was copied before the document was created', async () => {
  const [owner, member] = [await signUp(), await signUp()];
  await createBoard(owner, 'board_early');
  await createBoard(owner, 'board_together');
  // Empties the shared board, so the document can reach it only through the canvas that is copied
  // below.
  await sql(`update board_canvases set nodes_json = '[]' where board_id = 'board_together'`);
  await share('board_together', member);
  await sql(
    `select internal.add_canvas_copy(b, 'cv_board_early', 'cv_early_copy', 'Copy', '') from boards b where id = 'board_together'`,
  );
  // Created last on purpose: when the canvas was copied, there was no document yet that the copy
  // could have been linked to.
  await ask(owner, 'create', save('first'));
  expect((await ask(member, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
});

test('lets people who share a board edit the same document, and nobody else', async () => {
  const [owner, member, stranger] = [await signUp(), await signUp(), await signUp()];
  await ask(owner, 'create', save('first'));
  await createBoard(owner, 'board_shared');
  // Before the board is shared, the member gets null, although they ask with the right id. The
  // same request succeeds after `share`, so the board is what opens the document.
  expect((await ask(member, 'get', { docId: DOC })).result).toBeNull();
  await share('board_shared', member);
  expect((await ask(member, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
  // Revision 2 shows that the member continued the owner's document. A separate document of their
  // own would start at 1.
  expect((await ask(member, 'save', save('second', { baseSaveId: 'first' }))).result).toMatchObject({ revision: 2 });
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'second' });
  // A board that refers to the document gives no access unless the document's owner is on that board.
  await createBoard(stranger, 'board_stranger');
  expect((await ask(stranger, 'get', { docId: DOC })).result).toBeNull();
});

test('opens the newest version if the node was deleted while a member was editing the document', async () => {
  const [owner, member] = [await signUp(), await signUp()];
  await ask(owner, 'create', save('first'));
  await createBoard(owner, 'board_tidied');
  await share('board_tidied', member);
  // Keeps the nodes so that they can be put back later, like an undo.
  const [canvas] = await sql(`select nodes_json from board_canvases where board_id = 'board_tidied'`);
  const showNodes = (nodes: unknown) =>
    sql(`update board_canvases set nodes_json = $1 where board_id = 'board_tidied'`, [JSON.stringify(nodes)]);
  await showNodes([]);
  // With the node gone, the board no longer connects the member to the document, so the save finds
  // nothing.
  expect((await ask(member, 'save', save('second', { baseSaveId: 'first' }))).status).toBe(404);
  // The editor then creates the document again, and adds it to the board.
  await ask(member, 'create', save('second'));
  await place('board_tidied', member);
  await showNodes(canvas?.nodes_json);
  // The owner still has 'first' under the same id, but the member's later version is the one that
  // opens.
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'second' });
  // Saving on top of 'second' works for the owner too, so both are back on one line of versions.
  expect((await ask(owner, 'save', save('third', { baseSaveId: 'second' }))).status).toBe(200);
  expect((await ask(member, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'third' });

  await server.cloud.database.asUser(owner.id, (user) =>
    user.sql("select rpc_project_duplicate('board_tidied', 'board_tidied_2', 'Copy')"),
  );
  // The duplicated board must get a copy of the newest version, not of the older one that the
  // owner created.
  expect(await sql('select save_id from api.image_documents where user_id = $1 and id <> $2', [owner.id, DOC])).toEqual(
    [{ save_id: 'third' }],
  );
  // Work is handed over before the account is deleted. The owner must still have 'third'
  // afterwards, although it continues a version that the member created.
  await sql('select internal.leave_work_on_projects($1)', [member.id]);
  await sql('delete from auth.users where id = $1', [member.id]);
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'third' });
});

test('keeps the version of the board if a removed member still has the document open', async () => {
  const [owner, removed] = [await signUp(), await signUp()];
  await ask(owner, 'create', save('first'));
  await createBoard(owner, 'board_closed');
  await share('board_closed', removed);
  await remove('board_closed', removed);
  expect((await ask(removed, 'save', save('second', { baseSaveId: 'first' }))).status).toBe(404);
  // The editor then tries to create the document again.
  expect((await ask(removed, 'create', save('second'))).error).toBe('image_doc_save_conflict');
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
  // Under a new id the same work can be saved. The id has to change both in the request and inside
  // the document.
  const copy = { docId: 'own-copy', doc: docOf('own-copy') };
  expect((await ask(removed, 'create', save('second', copy))).status).toBe(200);
});

test('keeps a document on a board after its author has left, and separates it from the author', async () => {
  const [owner, author] = [await signUp(), await signUp()];
  await createBoard(owner, 'board_left');
  await share('board_left', author);
  // Clears the placement so that the author is the one who puts the document on the board.
  await sql(`delete from api.placed_image_documents where board_id = 'board_left'`);
  await place('board_left', author);
  const tile = 'e'.repeat(64);
  // Only the author has this tile, so the owner can see it later only through the board.
  await store({ user: author.id }, tile);
  await ask(author, 'create', save('first', { doc: docOf(DOC, tile) }));
  await remove('board_left', author);

  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
  // The picture is found on the board although its row still belongs to the author who left.
  expect(await findOnBoard(server.cloud, owner, 'board_left', tile)).toMatchObject({ owner_user_id: author.id });
  // The author's editor may still be open.
  expect((await ask(author, 'save', save('late', { baseSaveId: 'first' }))).error).toBe('image_doc_save_conflict');
  await store({ user: owner.id }, tile);
  const next = save('second', { baseSaveId: 'first', doc: docOf(DOC, tile) });
  // The owner continues from the author's version, and the revision counts on from 1 to 2.
  expect((await ask(owner, 'save', next)).result).toMatchObject({ revision: 2 });
  // The author keeps the version they had when they left, and does not see the owner's later
  // changes.
  expect((await ask(author, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
  // After a new invitation, both edit the same version again.
  await sql(`select internal.join_board('board_left', $1, 'reviewer', $2)`, [author.id, randomUUID()]);
  // The base is the owner's 'second', not the author's own 'first'. Revision 3 confirms that they
  // have rejoined the owner's version.
  expect((await ask(author, 'save', save('third', { baseSaveId: 'second' }))).result).toMatchObject({ revision: 3 });
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'third' });
});

/** Where a former member adds a document of the owner whose id they still know. */
const ELSEWHERE: Record<string, (owner: TestUser, thief: TestUser) => Promise<void>> = {
  'on a board that the owner has left': async (owner, thief) => {
    // The thief's own board already shows the document, and the owner was a member of it for a
    // while.
    await createBoard(thief, 'board_trap1');
    await share('board_trap1', owner);
    await remove('board_trap1', owner);
  },
  'on a board that the owner can edit': async (owner, thief) => {
    await createBoard(thief, 'board_trap2');
    await share('board_trap2', owner);
    // The owner deletes the unknown node and restores it with undo.
    await place('board_trap2', owner);
  },
  'on another board of the owner': async (owner, thief) => {
    await createBoard(owner, 'board_trap3');
    // The node is removed first and returns only after the thief has placed the document, so the
    // thief's placement comes before the node.
    await sql(`update board_canvases set nodes_json = '[]' where board_id = 'board_trap3'`);
    await share('board_trap3', thief);
    await place('board_trap3', thief);
    // The canvas id has to repeat this entry's key exactly, because the test names its board after
    // the key. If the key changes, this text must change too, or the subquery finds no canvas.
    await sql(
      `update board_canvases set nodes_json = (select nodes_json from board_canvases where id = $1) where board_id = 'board_trap3'`,
      [`cv_${STOLEN}on another board of the owner`],
    );
    // Sharing ends and starts again.
    await sql(`select internal.write_sharing_mode('board_trap3', 'private')`);
    await share('board_trap3', thief);
  },
  'on another board of the owner, which they leave': async (owner, thief) => {
    await createBoard(owner, 'board_trap6');
    await sql(`update board_canvases set nodes_json = '[]' where board_id = 'board_trap6'`);
    // No placement may remain from the board's creation, so that the thief's is the only one.
    await sql(`delete from api.placed_image_documents where board_id = 'board_trap6'`);
    await share('board_trap6', thief);
    await place('board_trap6', thief);
    await sql(
      `update board_canvases set nodes_json = (select nodes_json from board_canvases where id = $1) where board_id = 'board_trap6'`,
      [`cv_${STOLEN}on another board of the owner, which they leave`],
    );
    // Leaving and joining again must not turn the thief's own placement into access.
    await remove('board_trap6', thief);
    await share('board_trap6', thief);
  },
  'on a board that the owner then copies': async (owner, thief) => {
    await createBoard(owner, 'board_trap4');
    await sql(`delete from api.placed_image_documents where board_id = 'board_trap4'`);
    await place('board_trap4', thief);
    // Only the mode is set here and nobody joins. The thief gets into the copy, not into this
    // board.
    await sql(`select internal.write_sharing_mode('board_trap4', 'shared')`);
    await sql(`select internal.copy_board(b, 'board_trap5', 'Copy') from boards b where id = 'board_trap4'`);
    await share('board_trap5', thief);
  },
};
/**
 * The functions above read this only when a test runs, so it may be declared after them. Together
 * with the case name it gives each case its own board.
 */
const STOLEN = 'board_stolen ';

test.each(Object.entries(ELSEWHERE))('keeps documents closed to former members who add them %s', async (name, add) => {
  const [owner, thief] = [await signUp(), await signUp()];
  await ask(owner, 'create', save('first'));
  await createBoard(owner, STOLEN + name);
  await share(STOLEN + name, thief);
  // Shows that access worked before the removal. Otherwise the null below would prove nothing.
  expect((await ask(thief, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
  await remove(STOLEN + name, thief);
  await add(owner, thief);

  // Reading gives null, while saving and copying give 404. All three must stay closed after the
  // case has placed the document elsewhere.
  expect((await ask(thief, 'get', { docId: DOC })).result).toBeNull();
  expect((await ask(thief, 'save', save('second', { baseSaveId: 'first' }))).status).toBe(404);
  expect((await ask(thief, 'copy', { sourceDocId: DOC, docId: randomUUID(), saveId: 'copy' })).status).toBe(404);
  // Copying a board also copies its documents, so each board that the thief owns is copied as
  // well. None of this may leave the thief with a document.
  await sql(`select internal.copy_board(b, b.id || '_2', 'Copy') from boards b where user_id = $1`, [thief.id]);
  expect(await sql('select id from api.image_documents where user_id = $1', [thief.id])).toEqual([]);
  expect((await ask(owner, 'get', { docId: DOC })).result).toMatchObject({ saveId: 'first' });
});

test('opens no pictures of other people whose ids a member only knows', async () => {
  const [owner, member] = [await signUp(), await signUp()];
  const secret = 'd'.repeat(64);
  // The owner has this picture but uses it in no document, so the member has no way to see it.
  await store({ user: owner.id }, secret);
  await ask(owner, 'create', save('first'));
  await createBoard(owner, 'board_pictures');
  await share('board_pictures', member);
  const stolen = save('second', { baseSaveId: 'first', doc: docOf(DOC, secret) });
  // The answer is the same as for a picture that was never uploaded.
  expect(await ask(member, 'save', stolen)).toMatchObject({
    error: 'image_doc_asset_unavailable',
    details: { missingAssetIds: [secret] },
  });
  // The owner's pictures in the document can be used again.
  await sql('delete from api.asset_objects where owner_user_id = $1 and asset_id = $2', [member.id, TILE]);
  expect((await ask(member, 'save', save('second', { baseSaveId: 'first' }))).status).toBe(200);
  expect(await findOnBoard(server.cloud, member, 'board_pictures', TILE)).toMatchObject({ owner_user_id: owner.id });
  expect(await findOnBoard(server.cloud, member, 'board_pictures', secret)).toBeUndefined();
});

test.each<[string, (board: string, people: { author: TestUser; colleague: TestUser }) => Promise<unknown>]>([
  ['copies the document', (board, { colleague }) => keepFiles(colleague, board)],
  ['removes its author', (board, { author }) => remove(board, author)],
])('opens no picture whose id is only in a text layer when a colleague %s', async (name, act) => {
  const [author, colleague] = [await signUp(), await signUp()];
  // A real hash of the case name, so it looks like any other asset id and differs between the two
  // cases.
  const secret = createHash('sha256').update(name).digest('hex');
  await store({ user: author.id }, secret);
  const board = `board_text_${people}`;
  await createBoard(colleague, board);
  await share(board, author);
  // The author has to be the one who places the document, as it is theirs and the board belongs to
  // the colleague.
  await sql('delete from api.placed_image_documents where board_id = $1', [board]);
  await place(board, author);
  await ask(author, 'create', save('first'));
  const doc = docOf(DOC);
  const look = { size: 12, leading: 120, align: 'left', color: '#000000', font: 'Arial', matrix: [1, 0, 0, 1, 0, 0] };
  const style = { bold: false, italic: false, underline: false, strike: false };
  // Drops the fields that belong to the raster layer and keeps the common ones, such as position
  // and opacity, for the text layer.
  const { pixels: _pixels, width: _width, height: _height, ...layer } = doc.layers[0] ?? {};
  const text = { ...layer, ...look, ...style, id: 'text', type: 'text', text: secret };
  const written = save('second', { baseSaveId: 'first', doc: { ...doc, layers: [...doc.layers, text] } });
  // The save succeeds although the colleague does not have the picture, because text is not
  // treated as a reference to a picture.
  expect(await ask(colleague, 'save', written)).toMatchObject({ status: 200 });
  await act(board, { author, colleague });
  // The tile must still open. This shows that the event kept the real pictures, so the missing
  // secret is not just a side effect of losing all of them.
  expect(await findOnBoard(server.cloud, colleague, board, TILE)).toBeDefined();
  expect(await findOnBoard(server.cloud, colleague, board, secret)).toBeUndefined();
});

test('keeps the documents and pictures of a deleted account on the boards of other people', async () => {
  const [owner, formerOwner, member] = [await signUp(), await signUp(), await signUp()];
  const { objects, buckets } = server.cloud;
  const [picture, comment] = ['e'.repeat(64), 'f'.repeat(64)];
  // Here the keys are predictable, unlike in `store`, because the test checks later which files
  // exist.
  const keyOf = (user: TestUser, assetId: string) => `users/${user.id}/assets/${assetId}.png`;
  const addPicture = async (user: TestUser, assetId: string) => {
    // The size of 7 matches the bytes of 'picture' that are written below, and the last checks
    // compare it.
    await sql(
      `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $3, 'png', 'image/png', 7)`,
      [assetId, user.id, keyOf(user, assetId)],
    );
  };
  for (const assetId of [picture, comment]) {
    await addPicture(member, assetId);
    await objects.write(buckets.assets, keyOf(member, assetId), Buffer.from('picture'), 'image/png');
  }
  // This owner has an entry for the same picture, but its file is missing.
  await addPicture(formerOwner, picture);
  await ask(member, 'create', save('first', { doc: docOf(DOC, picture) }));
  // The member is still on the first board when the account is deleted, but has already left the
  // second. Both owners must keep the document.
  for (const [board, boardOwner] of [
    ['board_of_member', owner],
    ['board_of_former_member', formerOwner],
  ] as const) {
    await createBoard(boardOwner, board);
    await sql(`select internal.write_sharing_mode($1, 'shared')`, [board]);
    await sql(`select internal.join_board($1, $2, 'reviewer', $3)`, [board, member.id, randomUUID()]);
    await place(board, member);
  }
  await remove('board_of_former_member', member);
  const teamBoard = await createTeamBoard('org_left');
  // The comment's picture is in no document. It is held only by the board and by the reference of
  // a review comment, once on a personal board and once on a team board.
  for (const board of ['board_of_member', teamBoard]) {
    await sql('select internal.put_pictures_on_board($1, $2, $3)', [board, member.id, [comment]]);
    await sql(
      `insert into api.asset_references (ref_type, ref_id, asset_id, user_id, board_id)
       values ('board_review_comment', $1, $2, $3, $1)`,
      [board, comment, member.id],
    );
  }

  // The request is dated 1970, so it is long past when `deleteAccounts` runs.
  await sql(
    `insert into api.account_deletions (request_key, user_id, status, requested_at) values ($1, $2, 'accepted', $3)`,
    [randomUUID(), member.id, new Date(0)],
  );
  await deleteAccounts(server.cloud);
  expect(await sql('select id from auth.users where id = $1', [member.id])).toEqual([]);
  // The file under the member's key is gone, so the pictures below must come from copies under
  // other keys.
  expect(await objects.head(buckets.assets, keyOf(member, picture))).toBeNull();
  for (const user of [owner, formerOwner]) {
    expect((await ask(user, 'get', { docId: DOC })).result).toMatchObject({ doc: docOf(DOC, picture) });
  }
  // Looks up the picture on the board and then its file. A row alone is not enough: the result is
  // null if the file is missing, and undefined if the board does not show the picture.
  const shown = async (user: TestUser, board: string, assetId: string) => {
    const asset = await findOnBoard(server.cloud, user, board, assetId);
    return asset && objects.head(buckets.assets, asset.object_key);
  };
  expect(await shown(owner, 'board_of_member', picture)).toMatchObject({ size: 7 });
  expect(await shown(owner, 'board_of_member', comment)).toMatchObject({ size: 7 });
  // The former owner's row had no file before, so a size of 7 proves that the content was really
  // copied.
  expect(await shown(formerOwner, 'board_of_former_member', picture)).toMatchObject({ size: 7 });
  await sql('insert into board_external_editors (board_id, user_id) values ($1, $2)', [teamBoard, owner.id]);
  // Takes away the owner's own rows, so that the team's copy is the only one that can be found.
  await sql('delete from api.asset_objects where owner_user_id = $1', [owner.id]);
  expect(await shown(owner, teamBoard, comment)).toMatchObject({
    key: `organizations/org_left/${comment}.png`,
    size: 7,
  });
});

test('lets everybody who sees a team board open its documents', async () => {
  const [owner, viewer, stranger] = [await signUp(), await signUp(), await signUp()];
  const boardId = await createTeamBoard('org_1');
  await sql(`insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'owner')`, [
    owner.id,
  ]);
  await sql('insert into board_external_editors (board_id, user_id, read_only) values ($1, $2, true)', [
    boardId,
    viewer.id,
  ]);
  // The pictures belong to the team, not to the person who saves the document.
  await store({ organization: 'org_1' }, PREVIEW, TILE);

  expect((await ask(owner, 'create', save('first', { boardId }))).result).toMatchObject({ revision: 1 });
  const access = async (user: TestUser) => (await ask(user, 'access', { boardId })).result.access;
  // Reading and writing are separate: membership of the organization gives 'write', a read-only
  // external editor gets 'read', and anybody else 'none'.
  expect([await access(owner), await access(viewer), await access(stranger)]).toEqual(['write', 'read', 'none']);
  expect((await ask(viewer, 'get', { docId: DOC, boardId })).result).toMatchObject({ saveId: 'first' });
  // The viewer may know that the document exists and gets 403. The stranger below gets 404 even
  // for reading.
  expect(await ask(viewer, 'save', save('second', { boardId, baseSaveId: 'first' }))).toMatchObject({ status: 403 });
  expect(await ask(stranger, 'get', { docId: DOC, boardId })).toMatchObject({ status: 404 });
  await sql('update boards set deleted_at = now() where id = $1', [boardId]);
  // A board that is only marked as deleted is closed at once, even for the owner of the
  // organization.
  expect(await access(owner)).toBe('none');
});

test('lets external editors use only those files of the team that are on the board', async () => {
  const editor = await signUp();
  const boardId = await createTeamBoard('org_external');
  await sql('insert into board_external_editors (board_id, user_id) values ($1, $2)', [boardId, editor.id]);
  await store({ organization: 'org_external' }, PREVIEW, TILE);
  // The team owns both pictures, but only the preview is listed for this board. The tile is
  // therefore reported as missing, although the editor has a picture with the same id in their own
  // account.
  await sql('insert into api.team_board_assets (board_id, asset_id) values ($1, $2)', [boardId, PREVIEW]);
  expect(await ask(editor, 'create', save('first', { boardId }))).toMatchObject({
    error: 'image_doc_asset_unavailable',
    details: { missingAssetIds: [TILE] },
  });
  await sql('insert into api.team_board_assets (board_id, asset_id) values ($1, $2)', [boardId, TILE]);
  expect((await ask(editor, 'create', save('first', { boardId }))).result).toMatchObject({ revision: 1 });
});

test('rejects a program that sends too many requests', async () => {
  const user = await signUp();
  // The test clock does not move by itself, so all 245 requests fall into the same minute: 240 are
  // answered and 5 are refused.
  const answers = await Promise.all(Array.from({ length: 245 }, () => ask(user, 'get', { docId: DOC })));
  expect(answers.filter(({ status }) => status === 429)).toHaveLength(5);
  // One minute later the same user is let through again.
  server.clock.time += 60_000;
  expect((await ask(user, 'get', { docId: DOC })).status).toBe(200);
});
