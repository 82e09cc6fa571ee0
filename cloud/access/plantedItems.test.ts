/**
 * Somebody who knows the ids of an owner's private items adds them to a project that both use. Whatever the owner then does
 * with these nodes, the items must stay private.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { assetIdKeys, assetIdListKeys } from '../../src/shared/board/assets/boardAssetReferenceKeys.ts';
import type { AddedImageDocument } from '../../src/shared/board/collaboration/documentTrial.ts';
import type { PageBlock } from '../../src/shared/pages/pageBlocks.ts';
import { sanitizePageContent } from '../../src/shared/pages/pageContentSanitizer.ts';
import { findOnBoard } from '../api/assets/boards.ts';
import { logUpdate, picturesInFields, seedDocuments } from '../api/collaboration/storedDocuments.ts';
import { family as imageDocuments } from '../api/imageDocuments/index.ts';
import { startTestCloud, type TestUser } from '../api/testCloud.ts';
import { family as waitingItems } from '../api/waitingItems/index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
/**
 * Part of the ids and addresses in each world, so that the tests can share one database. Helpers
 * such as createPage read the current number, so a world must be used before the next one is made,
 * and the tests can't run concurrently.
 */
let worlds = 0;

beforeAll(async () => {
  server = await startTestCloud(imageDocuments, waitingItems);
});
afterAll(() => server.stop());

/**
 * Runs directly on the database and not in the name of a user, for setup and for looking at
 * results. `call` below runs a procedure as the given user instead, so that the procedure's own
 * access checks apply.
 */
const sql = <Row>(text: string, values: unknown[] = []) => server.cloud.database.sql<Row>(text, values);
const call = async (user: TestUser, procedure: string, ...values: unknown[]) => {
  // Numbers the placeholders: three values give `$1,$2,$3`. The name of the procedure becomes part
  // of the SQL text, so it has to be a constant of the tests.
  const places = values.map((_, index) => `$${index + 1}`).join();
  const rows = await server.cloud.database.asUser(user.id, (database) =>
    database.sql<{ answer: Record<string, unknown> }>(`select ${procedure}(${places}) as answer`, values),
  );
  // Without a row the answer is an empty object, on which a check for `success: true` fails.
  return rows[0]?.answer ?? {};
};

/** The owner has a private project with an item of each kind, and three projects together with the thief. */
async function makeWorld() {
  worlds += 1;
  const owner = await server.signUp(`owner${worlds}@example.com`);
  const thief = await server.signUp(`thief${worlds}@example.com`);
  const folder = `proj_${worlds}`;
  // The start of the last id matters: paste recognizes boards of a team by the prefix `team`.
  const [safe, shared, other, team] = [
    ...[`board_safe_${worlds}`, `board_shared_${worlds}`, `board_other_${worlds}`],
    `teamboard_${worlds}`,
  ] as const;
  await call(owner, 'create_project_catalog_entry', owner.id, folder, 'Work');
  for (const id of [safe, shared, other]) {
    const row = { id, canvas_id: `cv1_${id}`, nodes_json: [] };
    await call(owner, 'create_private_board_snapshot', owner.id, folder, row);
  }
  // The hash of the board's id gives each world a different picture id of 64 hexadecimal digits,
  // the form that addNodes searches for in the text of nodes.
  const picture = createHash('sha256').update(safe).digest('hex');
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, $1, 'png', 'image/png', 3)`,
    [picture, owner.id],
  );
  // The keys are the names of the fields in which a node refers to such an item. plantedNodes
  // makes one node of each entry, and paste sends the values as the list of documents to copy. The
  // number in the office file's id is padded to 24 digits: world 7 gets 23 zeros and a 7.
  const documents = {
    pageId: `page_planted-${worlds}`,
    sheetId: `sheet_planted_${worlds}`,
    documentId: `drawing_planted_${worlds}`,
    officeFileId: `office_${String(worlds).padStart(24, '0')}`,
    libraryItemId: randomUUID(),
  };
  const { pageId, sheetId, documentId, officeFileId, libraryItemId } = documents;
  await sql(
    `insert into pages (id, board_id, user_id, title, content, sort_order) values ($1, $2, $3, 'Notes', '[]', 0)`,
    [...[pageId, safe, owner.id]],
  );
  await sql(`select internal.insert_sheet($1, $2, 'Costs', '{}')`, [sheetId, safe]);
  const manifest = { id: documentId, title: 'Plan', pages: [] };
  await sql('insert into api.drawing_documents (id, board_id, manifest) values ($1, $2, $3)', [
    ...[documentId, safe, manifest],
  ]);
  await sql(`insert into api.office_files (id, board_id, kind, title) values ($1, $2, 'docx', 'Offer')`, [
    officeFileId,
    safe,
  ]);
  await sql(
    `insert into api.file_library_files (id, object_id, board_id, name, size_bytes, checksum_sha256)
     values ($1, $1, $2, 'secret.csv', 3, 'x')`,
    [libraryItemId, safe],
  );
  // An image document belongs to an account and not to a board, so access to it has to be derived
  // from the boards that show it. Its preview refers to the private picture as well.
  const docId = `image-doc-${worlds}`;
  const preview = { assetId: picture, mimeType: 'image/webp' };
  await sql(`insert into api.image_documents (id, user_id, save_id, doc, preview) values ($1, $2, 's', $3, $4)`, [
    ...[docId, owner.id, { docId, layers: [] }, preview],
  ]);
  // The thief joins these two boards but not the safe one, on which the items lie. Anything of it
  // that they can read later has therefore come through another board.
  for (const board of [shared, other]) {
    await sql(`select internal.write_sharing_mode($1, 'shared')`, [board]);
    await sql(`select internal.join_board($1, $2, 'reviewer', gen_random_uuid())`, [board, thief.id]);
  }
  // The following rows build on each other: the organization, its members, the project, the
  // folder, the board and its canvas. Each insert names the ids of earlier ones, so the order has
  // to stay.
  const organization = `org_${worlds}`;
  await sql(`insert into organizations (id, name) values ($1, 'Studio')`, [organization]);
  await sql(`insert into organization_members values ($1, $2, 'owner'), ($1, $3, 'editor')`, [
    ...[organization, owner.id, thief.id],
  ]);
  await sql(`insert into projects_v2 (id, org_id, scope_type, name) values ($1, $2, 'team', 'Work')`, [
    ...[`teamproj_${worlds}`, organization],
  ]);
  await sql(`insert into board_folders (id, project_id, name) values ($1, $2, 'Main')`, [
    ...[`teamfolder_${worlds}`, `teamproj_${worlds}`],
  ]);
  // The folder's id is used for both `project_id` and `board_folder_id`, while `real_project_id`
  // holds the project. In world 1 these are `teamfolder_1` twice and `teamproj_1`.
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name) values ($1, $2, $2, $3, 'Lobby')`,
    [team, `teamfolder_${worlds}`, `teamproj_${worlds}`],
  );
  // addNodes and saveNodes assume this form of the id, `cv1_` and the board, if they get no
  // canvas.
  await sql(`insert into board_canvases (id, board_id, name, position) values ($1, $2, 'Lobby', 0)`, [
    `cv1_${team}`,
    team,
  ]);
  // `copy` is just an id here. The board is created by those actions that duplicate the project or
  // save a new one.
  return { owner, thief, folder, safe, shared, copy: `${shared}_copy`, other, team, picture, documents, docId };
}
type World = Awaited<ReturnType<typeof makeWorld>>;

interface TestNode {
  id: string;
  type: string;
  data: Record<string, unknown> & { imageDocRef?: object; imageDocSource?: ImageDocSource };
}
interface ImageDocSource {
  docId: string;
  userId: string;
  boardId: string;
}

/** Stores the nodes of a board like the collaboration server does after an edit of the user. */
async function addNodes(user: TestUser, boardId: string, nodes: readonly TestNode[], canvasId = `cv1_${boardId}`) {
  await seedDocuments(server.cloud.database, boardId);
  const text = JSON.stringify(nodes);
  // Lists the image documents of the nodes. The source is added just for nodes that claim to be a
  // copy, so a planted node without this claim appears with its bare id.
  const added = nodes.flatMap(({ data: { imageDocRef, imageDocSource } }): AddedImageDocument[] => {
    const source = imageDocSource && { sourceId: imageDocSource.docId, sourceBoardId: imageDocSource.boardId };
    return imageDocRef ? [{ id: (imageDocRef as ImageDocSource).docId, ...source }] : [];
  });
  // The log entry records who added what. `newPictures` holds ids from fields that are meant for
  // pictures, while `newPictureIds` holds any 64 hexadecimal digits in the text, even in a title.
  // The bytes of the update don't depend on the nodes, which saveNodes writes afterwards.
  await logUpdate(
    server.cloud.database,
    { boardId, canvasId },
    {
      update: new Uint8Array([0, 0]),
      userId: user.id,
      newPictures: [...picturesInFields(nodes)],
      newPictureIds: text.match(/[0-9a-f]{64}/g) ?? [],
      imageDocuments: added,
    },
  );
  await saveNodes(boardId, nodes, canvasId);
}

async function saveNodes(boardId: string, nodes: readonly TestNode[], canvasId = `cv1_${boardId}`) {
  // Replaces all nodes of the canvas instead of adding to them. No log entry is written here, so a
  // direct call suits boards that the owner edits alone.
  await sql('update board_canvases set nodes_json = $2 where id = $1', [canvasId, JSON.stringify(nodes)]);
  // Cleared with each write, so that the board doesn't count as settled for nodes that it no
  // longer has.
  await sql('update boards set references_synced_revision = null where id = $1', [boardId]);
}

/**
 * Called after the nodes are in place, because the owner's pictures are put on the board at the
 * moment of sharing. The thief joins last, as it happens when an existing project is shared.
 */
async function shareWithThief({ thief }: World, boardId: string) {
  await sql(`select internal.put_own_pictures_on_board($1), internal.write_sharing_mode($1, 'shared')`, [boardId]);
  await sql(`select internal.join_board($1, $2, 'reviewer', gen_random_uuid())`, [boardId, thief.id]);
}

/**
 * The node takes the id of its document. With a source it looks like a pasted copy; without one,
 * like a node that refers to the document directly.
 */
const imageNode = (docId: string, imageDocSource?: ImageDocSource): TestNode => ({
  id: docId,
  type: 'imageDocNode',
  data: { imageDocRef: { docId, saveId: 's' }, ...(imageDocSource && { imageDocSource }) },
});

/**
 * Makes one node for each kind of item. In world 1, the page becomes a card with the id `pageId`
 * and the data `{ pageId: 'page_planted-1' }`.
 */
const plantedNodes = ({ picture, documents, docId }: World): TestNode[] => [
  { id: 'picture', type: 'mediaNode', data: { assetId: picture } },
  imageNode(docId),
  ...Object.entries(documents).map(([field, id]) => ({ id: field, type: 'card', data: { [field]: id } })),
];

/** Pastes the planted nodes like the program does. Returns the id of the copied image document. */
async function paste(
  { owner, documents, docId: plantedId, copy: ownProject }: World,
  source: string,
  target: string,
  { canvasId, docId = plantedId }: { canvasId?: string; docId?: string } = {},
): Promise<string> {
  // Pasting on the same board creates no copies of the documents, so this step is left out there.
  // The answer isn't checked: whether the server refuses or copies, stolenItems judges the result.
  if (source !== target) {
    await call(owner, 'rpc_board_documents_copy', Object.values(documents), target, `from ${source}`, source);
  }
  const copy = `copy-in-${target}`;
  // For the board of a team the request must name the board; for a personal project the field is
  // left out.
  const boardId = target.startsWith('team') ? { boardId: target } : {};
  await owner.post('/api/image-docs', { operation: 'copy', sourceDocId: docId, docId: copy, saveId: 's', ...boardId });
  // The node names the document and the board from which it was pasted. The server can thus trace
  // the copy back to its source.
  const node = imageNode(copy, { docId, userId: owner.id, boardId: source });
  // The owner's own project isn't shared yet when something is pasted there, so its nodes are
  // saved without a log entry. On the other boards the entry names the owner as the person who
  // added them.
  await (target === ownProject ? saveNodes(target, [node]) : addNodes(owner, target, [node], canvasId));
  return copy;
}

/** Returns everything of the private project that the thief can read now. */
async function stolenItems({ thief, shared, copy, other, team, picture }: World): Promise<string[]> {
  // The safe board is missing on purpose, because the question is what has reached the others. A
  // copy that doesn't exist yet adds nothing.
  const boards = [shared, other, team, copy];
  const found = await sql<{ kind: string; board_id: string }>(
    'select kind, board_id from internal.documents() where board_id = any($1)',
    [boards],
  );
  const stolen = found.map(({ kind, board_id }) => `${kind} on ${board_id}`);
  for (const board of boards) {
    if (await findOnBoard(server.cloud, thief, board, picture)) stolen.push(`picture on ${board}`);
    // Collects the image documents that the nodes show and requests each one as the thief. An
    // answer with a result counts as stolen, even if the document is a copy under a new id.
    const shown = await sql<{ id: string }>(
      'select distinct internal.image_documents_on(nodes_json) as id from board_canvases where board_id = $1',
      [board],
    );
    const boardId = board === team ? { boardId: team } : {};
    for (const { id: docId } of shown) {
      const { body } = await thief.post('/api/image-docs', { operation: 'get', docId, ...boardId });
      if (body.result) stolen.push(`image document on ${board}`);
    }
  }
  return stolen;
}

/**
 * Each key completes the title of the test below. The actions run after the thief has planted the
 * nodes on the shared board and on the team's board.
 */
const ACTIONS: Record<string, (world: World) => Promise<unknown>> = {
  'pastes them in another project': (world) => paste(world, world.shared, world.other),
  'pastes them in the project of a team': (world) => paste(world, world.shared, world.team),
  'pastes items of a team in another project': (world) => paste(world, world.team, world.other),
  'pastes items of a team on the same board': (world) => paste(world, world.team, world.team),
  async 'pastes them on another board of the project'(world) {
    // The second canvas has to be named when pasting. Otherwise addNodes would replace the planted
    // nodes on the first one.
    const canvasId = `cv_second_${worlds}`;
    await call(world.owner, 'rpc_board_canvas_create', world.shared, canvasId, 'Second');
    await paste(world, world.shared, world.shared, { canvasId });
  },
  async 'copies the board'({ owner, shared }) {
    const canvas = [shared, `cv1_${shared}`, shared, `cv_copied_${worlds}`, 'Copy'];
    // Success is checked because a refused copy would leave nothing to steal, and the test would
    // pass without having tried anything.
    expect(await call(owner, 'rpc_board_canvas_copy', ...canvas)).toMatchObject({ success: true });
  },
  async 'duplicates the project and shares the copy'(world) {
    const { owner, shared, copy } = world;
    expect(await call(owner, 'rpc_project_duplicate', shared, copy, 'Copy')).toMatchObject({ success: true });
    // Shared after the duplication, so that the planted nodes are already in the copy when the
    // owner's pictures are put on it.
    await shareWithThief(world, copy);
  },
  async 'duplicates the project, and pastes them from there in another one'(world) {
    await call(world.owner, 'rpc_project_duplicate', world.shared, world.copy, 'Copy');
    // Here the source is a project that the thief never joined, though its nodes come from them.
    // Being the owner's own project must not make the items count as chosen by the owner.
    await paste(world, world.copy, world.other);
  },
  async 'pastes them in an own project, and from there in another one'(world) {
    const { owner, folder, shared, copy, other } = world;
    const row = { id: copy, canvas_id: `cv1_${copy}`, nodes_json: [] };
    await call(owner, 'create_private_board_snapshot', owner.id, folder, row);
    // The id of the first copy is the source of the second paste, so the chain leads from the
    // shared project through the owner's own one to the other. The own project is shared last, so
    // that both ends are examined.
    const docId = await paste(world, shared, copy);
    await paste(world, copy, other, { docId });
    await shareWithThief(world, copy);
  },
  async 'saves their version as a new project after a conflict, and shares it'(world) {
    const { owner, folder, shared, copy } = world;
    // The owner sends the planted nodes as their own version. Just `copied_from` still tells that
    // they come from a shared project.
    const row = { id: copy, canvas_id: `cv1_${copy}`, nodes_json: plantedNodes(world), copied_from: shared };
    await call(owner, 'create_private_board_recovery_snapshot', owner.id, folder, row);
    await shareWithThief(world, copy);
  },
  async 'deletes their project for good'({ safe }) {
    // The items lose the board to which they belonged, while the nodes that name them stay on the
    // shared boards.
    await sql('delete from boards where id = $1', [safe]);
  },
  async 'opens a board whose nodes claim to be their copies'({ owner, thief, shared, team, docId }) {
    for (const board of [shared, team]) {
      const planted = `planted-on-${board}`;
      const boardId = board === team ? { boardId: team } : {};
      // The thief's node claims to be a copy of the private document and gives the current board
      // as its source, although the document was just planted there.
      await addNodes(thief, board, [imageNode(planted, { docId, userId: owner.id, boardId: board })]);
      // The program copies the documents of such nodes by itself.
      const copy = { operation: 'copy', sourceDocId: docId, docId: planted, saveId: 's', ...boardId };
      expect((await owner.post('/api/image-docs', copy)).body.error).toBe('image_doc_save_conflict');
    }
  },
};

test.each(Object.keys(ACTIONS))('private items stay private if their owner %s', async (action) => {
  const world = await makeWorld();
  for (const board of [world.shared, world.team]) await addNodes(world.thief, board, plantedNodes(world));
  // Planting alone must not open anything. This also makes sure that whatever is found after the
  // action was caused by it.
  expect(await stolenItems(world)).toEqual([]);
  await ACTIONS[action]?.(world);
  expect(await stolenItems(world)).toEqual([]);
});

test("copying a member's image document doesn't replace a private one with the same id", async () => {
  const world = await makeWorld();
  const { owner, thief, shared, docId, picture } = world;
  // The ids of image documents are unique per account, so the thief can have one with the same id.
  // The save ids tell them apart: `new` is the thief's, `s` the owner's.
  await sql(`insert into api.image_documents (id, user_id, save_id, doc, preview) values ($1, $2, 'new', $3, $4)`, [
    ...[docId, thief.id, { docId, layers: [] }, { assetId: picture, mimeType: 'image/webp' }],
  ]);
  await addNodes(thief, shared, [imageNode(docId)]);
  expect(await call(owner, 'rpc_board_files_keep', shared, [], [docId])).toEqual({ success: true });
  // Still `s`, so the owner's document wasn't overwritten, although the procedure reported
  // success.
  const kept = await sql('select save_id from api.image_documents where user_id = $1 and id = $2', [owner.id, docId]);
  expect(kept).toEqual([{ save_id: 's' }]);
});

test('a copied project keeps its content if a member has created items whose ids are names of its fields', async () => {
  const world = await makeWorld();
  const { owner, thief, shared, copy, picture } = world;
  const sheet = await call(thief, 'rpc_sheet_create_with_lease', 'sheet_thief', shared, 'Costs', '{}', randomUUID());
  expect(sheet).toMatchObject({ success: true });
  // Earlier versions of the server accepted this id.
  await sql(`update api.sheets set id = 'position' where id = 'sheet_thief'`);
  await sql(`insert into api.image_documents (id, user_id, save_id, doc, preview) values ('type', $1, 's', $2, '{}')`, [
    ...[thief.id, { docId: 'type', layers: [{ type: 'text' }] }],
  ]);
  // The node has the fields `type` and `position`, which are also the ids of the thief's items.
  // Replacing ids wherever the text occurs would rename these fields and destroy the node.
  const photo = { id: 'photo', type: 'referenceNode', position: { x: 1, y: 2 }, data: { assetId: picture } };
  await addNodes(thief, shared, [
    { id: 'sheet', type: 'sheetNode', data: { sheetId: 'position' } },
    imageNode('type'),
    photo,
  ]);
  expect(await call(owner, 'rpc_project_duplicate', shared, copy, 'Copy')).toMatchObject({ success: true });
  const [canvas] = await sql<{ nodes_json: TestNode[] }>('select nodes_json from board_canvases where board_id = $1', [
    copy,
  ]);
  // Needs at least 36 characters, the length of a UUID. The old ids `position` and `type` have 8
  // and 4, so they can't pass as new ones.
  const newId = expect.stringMatching(/.{36}$/);
  // The sheet and the image document get new ids, while the photo has to be the same as before,
  // with its field names and its picture.
  expect(canvas?.nodes_json).toMatchObject([
    { type: 'sheetNode', data: { sheetId: newId } },
    { type: 'imageDocNode', data: { imageDocRef: { docId: newId } } },
    photo,
  ]);
  const docs = await sql('select doc from api.image_documents where user_id = $1 and id <> $2', [
    owner.id,
    world.docId,
  ]);
  // Exactly one copy was added for the owner. Its `docId` is new, but the field `type` of the
  // layer has kept its name.
  expect(docs).toEqual([{ doc: { docId: newId, layers: [{ type: 'text' }] } }]);
});

/** Each creates a page on the shared project and returns its id. */
const PAGES_WITH_PICTURE: Record<string, (world: World) => Promise<string>> = {
  'with escapes': (world) =>
    createPage(world, `tarvexbrd-asset:\\u00${world.picture.charCodeAt(0).toString(16)}${world.picture.slice(1)}`),
  'after a form feed': (world) => createPage(world, `tarvexbrd-asset:\\f${world.picture}`),
  'between spaces': (world) => createPage(world, `\\u000btarvexbrd-asset:\\u000b${world.picture}\u00a0`),
  // The server creates this page itself from the text of the note, so the id comes from its answer
  // and not from createPage.
  async 'in a note from an AI program'({ thief, shared, picture }) {
    const { body } = await thief.post('/api/board-items/waiting', {
      ...{ kind: 'note', boardId: shared, title: 'Notes', text: `tarvexbrd-asset:${picture}` },
    });
    return String(body.id);
  },
};

async function createPage({ thief, shared }: World, url: string): Promise<string> {
  const pageId = `page_hidden-${worlds}`;
  const session = randomUUID();
  const content = `[{"type": "image", "props": {"url": "${url}"}}]`;
  const { lease } = await call(thief, 'rpc_page_create_with_lease', pageId, shared, 'Notes', content, session);
  // Releases the page, because the owner then edits it in a session of their own.
  await call(thief, 'rpc_page_edit_release', pageId, session, (lease as { leaseToken: string }).leaseToken);
  return pageId;
}

/** Saves the page as the program does after an edit: it writes the ids of pictures in their usual form. */
async function savePage(user: TestUser, pageId: string, picture: string): Promise<void> {
  const session = randomUUID();
  const taken = await call(user, 'rpc_page_edit_acquire', pageId, session);
  const [page] = await sql<{ content: PageBlock[]; revision: number }>('select * from pages where id = $1', [pageId]);
  const saved = JSON.stringify(sanitizePageContent(page?.content).blocks);
  // The hidden id must have turned into the usual form. Otherwise the saved page wouldn't contain
  // it visibly, and the test would prove nothing.
  expect(saved).toContain(`"tarvexbrd-asset:${picture}"`);
  // The save needs the lease taken above and the revision that was read under it.
  const change = [pageId, session, taken.leaseToken, 'content', saved, page?.revision];
  expect(await call(user, 'rpc_page_mutate_locked', ...change)).toMatchObject({ success: true });
}

test.each(Object.keys(PAGES_WITH_PICTURE))(
  'editing a page or its copy keeps a private picture closed if a member has hidden its id %s',
  async (way) => {
    const world = await makeWorld();
    const { owner, thief, shared, other, picture } = world;
    const pageId = (await PAGES_WITH_PICTURE[way]?.(world)) ?? '';
    // Copied before the first edit, so the copy still contains the id in its hidden form and is
    // then edited on its own.
    const copied = await call(owner, 'rpc_board_documents_copy', [pageId], other, 'copy', shared);
    const copyId = (copied.newIds as Record<string, string>)[pageId] ?? '';
    for (const [id, board] of [
      [pageId, shared],
      [copyId, other],
    ] as const) {
      await savePage(owner, id, picture);
      // The owner may use the picture and has saved the page, but the thief wrote the id. Saving
      // must not count as the owner's consent to show it.
      expect(await findOnBoard(server.cloud, thief, board, picture), board).toBeUndefined();
    }
  },
);

/** Ways in which the owner's program stores a text that somebody else has written, such as the title of a link. */
const SAVED_TEXTS: Record<string, (world: World, card: TestNode) => Promise<unknown>> = {
  'on a shared board': ({ owner, shared }, card) => addNodes(owner, shared, [card]),
  // The safe board is private while the card is saved, so no log entry is written. What opens or
  // doesn't is decided by the sharing that follows.
  async 'on a private board, and then shares it'(world, card) {
    await saveNodes(world.safe, [card]);
    await shareWithThief(world, world.safe);
  },
  async 'on a private board, and then copies it to a shared project'({ owner, safe, shared }, card) {
    await saveNodes(safe, [card]);
    const canvas = [safe, `cv1_${safe}`, shared, `cv_with_texts_${worlds}`, 'Copy'];
    expect(await call(owner, 'rpc_board_canvas_copy', ...canvas)).toMatchObject({ success: true });
  },
  // Ignores the card and puts the id into the name of a link on a page instead, in the form of a
  // complete picture address.
  async 'on a page, and then copies the page'({ owner, shared, other, picture }) {
    const link = { type: 'officeFileLink', props: { name: `tarvexbrd-asset:${picture}` } };
    const page = [`page_with-texts-${worlds}`, shared, 'Notes', JSON.stringify([link]), randomUUID()];
    expect(await call(owner, 'rpc_page_create_with_lease', ...page)).toMatchObject({ success: true });
    const copied = await call(owner, 'rpc_board_documents_copy', [page[0]], other, 'copy', shared);
    expect(copied).toMatchObject({ success: true });
  },
};

test.each(Object.keys(SAVED_TEXTS))(
  'a private picture stays private if its owner saves a text with its id %s',
  async (way) => {
    const world = await makeWorld();
    const { owner, thief, safe, shared, other, picture } = world;
    // Both fields hold text and not a picture. The title shows that the id may also be a part of a
    // longer text.
    await SAVED_TEXTS[way]?.(world, {
      id: 'link',
      type: 'linkNode',
      data: { label: picture, title: `${picture}.png` },
    });
    for (const board of [safe, shared, other]) {
      expect(await findOnBoard(server.cloud, thief, board, picture), board).toBeUndefined();
    }
    // The same picture in a field for pictures, added by its owner, does become visible. This
    // shows that findOnBoard can find it here, so the results above mean something.
    await addNodes(owner, shared, [{ id: 'photo', type: 'referenceNode', data: { assetId: picture } }]);
    expect(await findOnBoard(server.cloud, thief, shared, picture)).toBeDefined();
  },
);

test('recognizes the pictures in all fields that contain them, also those of older boards', async () => {
  // Each field gets an id of its own, so a field that is overlooked shows up as a missing value in
  // the comparison.
  const idOf = (field: string) => createHash('sha256').update(field).digest('hex');
  const single = [...assetIdKeys, 'left', 'back', 'right'];
  const lists = [...assetIdListKeys, 'references'];
  // The first node has fields with one id, the second has lists inside a nested object, each with
  // an empty entry that must be skipped. The ids in the third must not be found: they stand in a
  // label, in text that looks like a field, and in an object within a list.
  const content = [
    { data: Object.fromEntries(single.map((field) => [field, idOf(field)])) },
    { data: { settings: Object.fromEntries(lists.map((field) => [field, ['', idOf(field)]])) } },
    { data: { label: idOf('label'), text: `"assetId": "${idOf('text')}"`, assetIds: [{ label: idOf('inner') }] } },
  ];
  const expected = [...single, ...lists].map(idOf).sort();
  expect([...picturesInFields(content)].sort()).toEqual(expected);
  // The database has a function of its own for the same question. Both must give the same ids, or
  // the server and the database would disagree about which pictures a board shows.
  const found = await sql<{ id: string }>('select internal.pictures_in_fields($1::json) as id', [
    JSON.stringify(content),
  ]);
  expect(found.map(({ id }) => id).sort()).toEqual(expected);
});
