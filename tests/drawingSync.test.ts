/**
 * Edits slides on two computers, with kills, lost responses and offline periods. No edit is lost, and images are
 * synchronized too.
 */
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import type { DrawingDocumentCalls } from '../src/shared/channels/drawingDocument.ts';
import type { DrawingServerStatus } from '../src/shared/drawing/serverStatus.ts';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import { openCloud, openProgram } from './support/screens.ts';

const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const BOARD = 'board_lobby';

let cloud: LocalCloud;
let first: Program;
let second: Program;
let userId: string;

beforeAll(async () => {
  cloud = await openCloud();
  [first] = await openProgram({ cloud });
  ({ userId } = await signUp(first, ACCOUNT));
  await first.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_work', name: 'Work' });
  await cloud.sql(
    `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name)
     values ($1, $2, 'proj_work', 'proj_work', $3, 'Lobby')`,
    [BOARD, userId, `personal_${userId}`],
  );
  [second] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
});

type Channel = keyof DrawingDocumentCalls;
type Success<Name extends Channel> = Extract<DrawingDocumentCalls[Name]['answer'], { ok: true }>;

/** Throws if the call is refused. */
async function call<Name extends Channel>(program: Program, name: Name, payload: object = {}): Promise<Success<Name>> {
  const space = { documentSpace: { kind: 'personal' }, expectedAccountUserId: userId };
  const answer = await program.invoke(name, { ...space, ...payload });
  if (!answer.ok) throw new Error(`${name}: ${answer.error}`);
  return answer as Success<Name>;
}

const drawn = (text: string, ...objects: object[]) => ({
  schemaVersion: 1,
  objects: [{ type: 'i-text', id: 'words', text }, ...objects],
});

async function create(program: Program, title: string, text: string, more: object = {}): Promise<string> {
  const page = { title, boardId: BOARD, overlayJson: drawn(text), ...more };
  return (await call(program, 'drawing-document:create', page)).document.id;
}

/** Adds an image to the document and returns its id. */
async function addPicture(program: Program, id: string, background: string, more: object = {}): Promise<string> {
  const buffer = await sharp({ create: { width: 300, height: 200, channels: 3, background } })
    .png()
    .toBuffer();
  const { document } = await call(program, 'drawing-document:load', { id, ...more });
  const picture = { id, expectedRevision: document.revision, buffer: new Uint8Array(buffer), ...more };
  const imported = await call(program, 'drawing-document:import-overlay-media', picture);
  return 'media' in imported ? imported.media.id : '';
}

/** Opens the document as a window does, and saves its first page. */
async function write(program: Program, id: string, text: string, ...objects: object[]): Promise<void> {
  const { document } = await call(program, 'drawing-document:load', { id });
  await call(program, 'drawing-document:save', {
    id,
    operation: 'save-page',
    pageId: document.activePageId,
    expectedPageRevision: document.pageRevision,
    overlayJson: drawn(text, ...objects),
  });
}

async function textOf(program: Program, id: string): Promise<unknown> {
  const { document } = await call(program, 'drawing-document:load', { id });
  return (document.overlayJson.objects as { text: string }[])[0]?.text;
}

const statusOf = async (program: Program, id: string): Promise<DrawingServerStatus> =>
  (await call(program, 'drawing-document:server-status', { id })).status;
const settled = (program: Program, id: string) =>
  expect.poll(() => statusOf(program, id), { interval: 300 }).toMatchObject({ state: 'synced' });

/** Returns the text of each document by its title, as the list of slides shows it. */
async function documents(program: Program): Promise<Record<string, unknown>> {
  const { documents } = await call(program, 'drawing-document:list', { boardId: BOARD });
  const texts = documents.map(async ({ id, title }) => [title, await textOf(program, id)]);
  return Object.fromEntries(await Promise.all(texts));
}

test('synchronizes a document with its images, and shows who is editing it', async () => {
  // The image of the board on which the document is drawn. Drawing on it again opens the same document everywhere.
  const source = { sourceAssetId: 'a'.repeat(64), sourceNodeId: 'node_1' };
  const id = await create(first, 'Plan', 'first words', source);
  await call(first, 'drawing-document:claim-edit', { id });
  const mediaId = await addPicture(first, id, '#a9794b');
  await write(first, id, 'with a picture', { type: 'sorn-drawing-image', sornDrawingMediaId: mediaId });
  await settled(first, id);

  const { documents: listed } = await call(second, 'drawing-document:list');
  expect(listed).toMatchObject([{ id, title: 'Plan', serverOnly: true, ...source }]);
  expect(await textOf(second, id)).toBe('with a picture');
  const { media } = await call(second, 'drawing-document:read-overlay-media', { id, mediaId });
  expect(media).toMatchObject({ id: mediaId, width: 300 });
  await call(second, 'drawing-document:claim-edit', { id });
  await expect
    .poll(() => statusOf(second, id))
    .toMatchObject({ state: 'locked', holder: { email: ACCOUNT.email, displayName: expect.any(String) } });
  await call(first, 'drawing-document:release-edit');
  await settled(second, id);
  // The second program has the document open for editing, but nothing to save, so others can edit.
  await write(first, id, 'with a picture');
  await settled(first, id);
  await call(second, 'drawing-document:release-edit');
  await call(second, 'drawing-document:delete', { id, trash: true });
  // The deletion is sent to the server through an outbox.
  await expect
    .poll(() => first.invoke('item-trash:list', { boardIds: [BOARD] }))
    .toMatchObject({ items: [{ kind: 'slides', id }] });

  const item = { kind: 'slides', itemId: id, documentSpace: { kind: 'personal' }, expectedAccountUserId: userId };
  expect(await second.invoke('item-trash:restore', item)).toEqual({ success: true });
  const copy = { ...item, targetBoardId: BOARD, title: 'Second plan' };
  expect(await second.invoke('item-copy:copy', copy)).toMatchObject({ success: true, item: { title: 'Second plan' } });
  const restored = { Plan: 'with a picture', 'Second plan': 'with a picture' };
  expect(await documents(second)).toEqual(restored);
});

test('stores the documents and images of a team board for the team', async () => {
  await cloud.sql("insert into organizations (id, name) values ('org_studio', 'Studio')");
  await cloud.sql("insert into organization_members values ('org_studio', $1, 'editor')", [userId]);
  await cloud.sql(
    "insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_studio', 'team', 'House')",
  );
  await cloud.sql("insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'House')");
  await cloud.sql(`insert into boards (id, project_id, board_folder_id, real_project_id, name)
    values ('teamboard_1', 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Kitchen')`);
  const team = { documentSpace: { kind: 'team', boardId: 'teamboard_1' } };
  const id = await create(first, 'Team plan', 'ours', team);
  const mediaId = await addPicture(first, id, '#445566', team);
  const status = async () => (await call(first, 'drawing-document:server-status', { id, ...team })).status;
  await expect.poll(status, { interval: 300 }).toEqual({ documentId: id, state: 'synced' });

  expect((await call(second, 'drawing-document:list', team)).documents).toMatchObject([{ id, boardId: null }]);
  expect((await call(second, 'drawing-document:load', { id, ...team })).document.title).toBe('Team plan');
  const read = () => call(second, 'drawing-document:read-overlay-media', { id, mediaId, ...team });
  await expect.poll(() => read().catch(() => null)).toMatchObject({ media: { id: mediaId } });
  expect(await documents(second)).not.toHaveProperty('Team plan');
  const left = await cloud.sql("select 1 from api.asset_references where ref_type = 'pre_submit_prepared_reference'");
  expect(left).toEqual([]);
});

test('creates a conflict copy on both computers after offline edits, even if the program was killed', async () => {
  const id = await create(first, 'Lobby', 'agreed');
  await settled(first, id);
  expect(await textOf(second, id)).toBe('agreed');

  await cloud.fault({ path: '/rest/v1/rpc/rpc_markup', effect: 'refuse' });
  await write(first, id, 'from the first');
  await write(second, id, 'from the second');
  await expect.poll(() => statusOf(second, id)).toMatchObject({ state: 'offline' });
  await second.kill();
  await cloud.clearFaults();
  await settled(first, id);

  [second] = await openProgram({ cloud, profile: second.profile });
  const copy = 'Lobby (충돌 사본)';
  const both = { Lobby: 'from the first', [copy]: 'from the second' };
  expect(await textOf(second, id)).toBe('from the first');
  const status = await statusOf(second, id);
  expect(status).toMatchObject({ conflictCopyTitle: copy });
  await settled(second, String(status.conflictCopyId));
  expect(await documents(second)).toMatchObject(both);
  // Lists from the server are cached for half a minute.
  await expect.poll(() => documents(first), { interval: 5_000 }).toMatchObject(both);
});

test('saves the last edit when the program quits', async () => {
  const id = await create(first, 'Hall', 'before');
  await settled(first, id);
  await write(first, id, 'right before the end');
  expect(await first.quit()).toBe(0);
  expect(await textOf(second, id)).toBe('right before the end');
  [first] = await openProgram({ cloud, profile: first.profile });
});

test('neither loses nor duplicates edits after lost responses and kills', async () => {
  const id = await create(first, 'Stairs', 'start');
  await settled(first, id);
  const edits: string[] = [];
  const edit = async (program: Program) => {
    edits.push(`edit-${edits.length}`);
    await write(program, id, `${await textOf(program, id)} ${edits.at(-1)}`);
  };
  for (const procedure of ['document_save', 'edit_acquire', 'document_save', 'document_read', 'pages_read']) {
    await cloud.fault({ path: `/rest/v1/rpc/rpc_markup_${procedure}`, effect: 'drop-answer', times: 2 });
    await edit(first);
    await expect.poll(() => statusOf(first, id)).not.toMatchObject({ state: 'pending' });
    // This edit is based on a version that may not have reached the server.
    await edit(first);
    if (procedure === 'edit_acquire') {
      await first.kill();
      [first] = await openProgram({ cloud, profile: first.profile });
    }
    await call(first, 'drawing-document:list');
  }
  await cloud.clearFaults();
  await settled(first, id);
  expect(await textOf(first, id)).toBe(['start', ...edits].join(' '));
  expect(await textOf(second, id)).toBe(['start', ...edits].join(' '));
  const made = await cloud.sql("select title from api.drawing_documents where title like 'Stairs%'");
  expect(made).toEqual([{ title: 'Stairs' }]);
});

test('copies a project with the newest slides, or not at all', async () => {
  const source = 'board_source';
  const board = { id: source, name: 'Source', nodes: [] } as never;
  const made = await first.invoke('board:create', { expectedUserId: userId, projectId: 'proj_work', board });
  expect(made).toMatchObject({ success: true });
  const id = await create(first, 'Copied', 'old', { boardId: source });
  await settled(first, id);
  const duplicate = (newBoardId: string) =>
    first.invoke('project:duplicate', {
      expectedUserId: userId,
      sourceBoardId: source,
      title: newBoardId,
      newBoardId,
      requestId: crypto.randomUUID(),
      sourceSharingMode: 'private',
      team: false,
    });
  const path = '/rest/v1/rpc/rpc_markup_document_save';
  await cloud.fault({ path, effect: 'refuse' });
  await write(first, id, 'new');
  expect(await duplicate('board_unreachable')).toMatchObject({ success: false, error: expect.stringMatching(/\S/) });
  await cloud.clearFaults();

  // Longer than the program waits when it closes.
  await cloud.fault({ path, effect: 'delay', ms: 7_000 });
  expect(await duplicate('board_slow')).toMatchObject({ success: true });
  await cloud.clearFaults();
  const copies = await cloud.sql(
    `select d.board_id, p.body::text like '%new%' as "isNew" from api.drawing_documents d
     join api.drawing_pages p on p.document_id = d.id
     where d.title = 'Copied' and d.board_id <> $1 and p.id <> 'master'`,
    [source],
  );
  expect(copies).toEqual([{ board_id: 'board_slow', isNew: true }]);
});
