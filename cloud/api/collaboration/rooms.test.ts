/*
 * Runs the collaboration server against a test database, mostly with real Hocuspocus connections
 * over local WebSockets. A typical test adds the project with `addHouse`, sets its sharing mode,
 * connects through `openServer`, and then polls what the provider or the database shows, because
 * edits and disconnections arrive asynchronously. To force a certain timing, a test passes its own
 * `sql` and holds back one query with promises. `close` must come before `stop`, since closing the
 * rooms still stores open documents in the database.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { HocuspocusProvider, HocuspocusProviderWebsocket } from '@hocuspocus/provider';
import { encode, writeVarString, writeVarUint } from 'lib0/encoding';
import { expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { writeChangeSet } from '../../../src/shared/board/collaboration/documentWriting.ts';
import type { Cloud } from '../../contract.ts';
import { addProject, startTestCloud } from '../testCloud.ts';
import { family, flushAccountEdits } from './index.ts';
import { documentNameOf } from './places.ts';
import { openRooms } from './rooms.ts';
import { seedDocuments } from './storedDocuments.ts';

const BOARD = 'board_house';

// The real limit of 16 MB would make the test slow.
vi.mock('../../../src/shared/board/collaboration/documentLayout.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  BOARD_COLLABORATION_MAX_STATE_BYTES: 100_000,
}));

/**
 * Creates the project with a single board, `cv_lobby`, but doesn't share it. Tests that need a
 * second board insert it at position 1.
 */
async function addHouse(database: Cloud['database'], ownerId: string): Promise<void> {
  await addProject(database, { id: BOARD, ownerId, name: 'House' });
  await database.sql(`insert into board_canvases (id, board_id, name, position) values ('cv_lobby', $1, 'Lobby', 0)`, [
    BOARD,
  ]);
}

test('refuses to share a board that is too large for the programs to open', async () => {
  // `family` is passed because this test calls the HTTP route for sharing. Most of the others talk
  // to the rooms directly.
  const { cloud, signUp, stop } = await startTestCloud(family);
  const { sql } = cloud.database;
  const owner = await signUp('owner@example.com');
  await addHouse(cloud.database, owner.id);
  // The text alone decides the size: 100,000 characters already fill the mocked limit of 100,000
  // bytes before the rest of the node is added, while 100 characters stay far below it.
  const setText = (length: number) =>
    sql(
      `update board_canvases set nodes_json = json_build_array(json_build_object('id', 'note', 'type', 'noteNode',
         'position', json_build_object('x', 0, 'y', 0), 'data', json_build_object('textHtml', repeat('x', $1::integer))))`,
      [length],
    );
  const share = async () => {
    // Read again for each attempt, so that the second request doesn't depend on the revision from
    // before the text was changed.
    const [row] = await sql<{ revision: number }>('select revision from boards where id = $1', [BOARD]);
    const request = { boardId: BOARD, projectId: 'proj_1', boardRevision: row?.revision };
    return owner.post('/api/collaboration/share/prepare', request);
  };
  await setText(100_000);
  expect(await share()).toMatchObject({ status: 413, body: { error: 'board_collaboration_state_size_invalid' } });
  // Nothing of the refused attempt may be left.
  await setText(100);
  expect(await share()).toMatchObject({ status: 200, body: { phase: 'complete' } });
  await stop();
});

test('disconnects a person whose board is still loading when the project becomes private', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id: token } = await signUp('owner@example.com');
  const { sql } = cloud.database;
  await addHouse(cloud.database, token);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);

  // `loading` resolves when the server has admitted the connection and starts to read the
  // document. `isPrivate` then holds that query until the project is private.
  const loading = Promise.withResolvers<void>();
  const isPrivate = Promise.withResolvers<void>();
  const slowSql: Cloud['database']['sql'] = async (query, parameters) => {
    if (query.includes('read_collaboration_receipt')) {
      loading.resolve();
      await isPrivate.promise;
    }
    return sql(query, parameters);
  };
  const { rooms, connect, close } = await openServer(cloud, slowSql);
  const { onSynced, onAuthenticationFailed } = connect('cv_lobby', token);

  await loading.promise;
  // At this point the board isn't among the open documents yet, so `whileEmpty` can find the
  // connection only through the projects to which it was admitted. The change uses the plain
  // `sql`, which is not held back.
  await rooms.whileEmpty(BOARD, () => sql(`select internal.write_sharing_mode($1, 'private')`, [BOARD]));
  isPrivate.resolve();
  // The provider reconnects after its socket was terminated, and is refused because the project is
  // now private.
  await vi.waitFor(() => expect(onAuthenticationFailed).toHaveBeenCalled());
  expect(onSynced).not.toHaveBeenCalled();

  await close();
  await stop();
});

test('keeps the document of an open board when another new board is opened at the same time', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id: token } = await signUp('owner@example.com');
  const { sql } = cloud.database;
  await addHouse(cloud.database, token);
  await sql(`insert into board_canvases (id, board_id, name, position) values ('cv_garden', $1, 'Garden', 1)`, [BOARD]);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);

  // The first connection is slow: it stores its new documents only after the other board is open.
  const storing = Promise.withResolvers<void>();
  const isLobbyOpen = Promise.withResolvers<void>();
  // Only the first matching query waits. If the query of the second board waited too,
  // `isLobbyOpen` would never resolve.
  let isFirst = true;
  const slowSql: Cloud['database']['sql'] = async (query, parameters) => {
    if (isFirst && query.includes('store_collaboration_document')) {
      isFirst = false;
      storing.resolve();
      await isLobbyOpen.promise;
    }
    return sql(query, parameters);
  };
  const { connect, close } = await openServer(cloud, slowSql);
  const garden = connect('cv_garden', token);
  // Goes on when the first board is held at its query or is already open. The second case is
  // needed because `openServer` replaces only `sql`: queries inside a `transaction` don't pass
  // through `slowSql`, and `storing` might never resolve.
  await Promise.race([storing.promise, vi.waitFor(() => expect(garden.onSynced).toHaveBeenCalled())]);
  const lobby = connect('cv_lobby', token);
  await vi.waitFor(() => expect(lobby.onSynced).toHaveBeenCalled());
  isLobbyOpen.resolve();
  await vi.waitFor(() => expect(garden.onSynced).toHaveBeenCalled());

  // Opening a board without a document seeds the documents of the whole project. If the second
  // seeding replaced the row of a board that is already open, the id in the row would differ from
  // the one in people's copies.
  for (const { name, document } of [garden.provider, lobby.provider].map(({ configuration }) => configuration)) {
    const [stored] = await sql('select document_id from board_collaboration_documents where name = $1', [name]);
    expect(stored, name).toEqual({ document_id: document.getMap('boardMetadata').get('documentId') });
  }
  await close();
  await stop();
});

test('disconnects a person whose session has ended', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id } = await signUp('owner@example.com');
  await addHouse(cloud.database, id);
  await cloud.database.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  // Two sessions of the same person. The test cloud accepts a user id as token, so the suffix only
  // tells the sessions apart, and `verifyToken` leaves it out when it asks the real function.
  const sessions = new Set([`${id} here`, `${id} elsewhere`]);
  const verifyToken: Cloud['verifyToken'] = async (token) => (sessions.has(token) ? cloud.verifyToken(id) : null);
  const { connect, close } = await openServer({ ...cloud, verifyToken });
  const [here, elsewhere] = [connect('cv_lobby', `${id} here`), connect('cv_lobby', `${id} elsewhere`)];
  await vi.waitFor(() => expect([here, elsewhere].map(({ provider }) => provider.isSynced)).toEqual([true, true]));
  // Nothing notifies the server. Its periodic review verifies the tokens of open connections again
  // and closes those that are no longer valid.
  sessions.delete(`${id} here`);
  // The program tries to reconnect.
  await vi.waitFor(() => expect(here.onAuthenticationFailed).toHaveBeenCalled());
  // The review goes by token, not by user, so the person's other window stays connected.
  expect(elsewhere.provider.isSynced).toBe(true);
  await close();
  await stop();
});

test('sends the list of boards after each connection, because the window can have missed a new board', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id } = await signUp('owner@example.com');
  await addHouse(cloud.database, id);
  await cloud.database.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  const { connect, close } = await openServer(cloud);
  const { provider, socket } = connect('cv_lobby', id);
  // The authentication message of the desktop program names the messages that it understands.
  provider.sendToken = async () => {
    // The order of the fields matters: document name, two numbers for the kind of message, token,
    // and last the text that the server sees as `providerVersion`. It searches that text for the
    // name of the message including its quotation marks.
    const message = encode((encoder) => {
      writeVarString(encoder, provider.effectiveName);
      for (const type of [2, 0]) writeVarUint(encoder, type);
      for (const text of [id, '["canvas-list/1"]']) writeVarString(encoder, text);
    });
    socket.send(message);
  };
  const notices: string[] = [];
  provider.on('stateless', ({ payload }: { payload: string }) => notices.push(payload));
  // The server sends the list only after it knows the session id, which arrives with the presence.
  // The state must carry the user's own id and a UUID, or the connection is closed.
  provider.awareness?.setLocalState({ actorUserId: id, sessionId: crypto.randomUUID() });
  await vi.waitFor(() => expect(notices.join()).toContain('"name":"Lobby"'));
  await close();
  await stop();
});

test('records who has placed an image document', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { sql } = cloud.database;
  // The member makes the edit, so that a server that recorded the owner of the project instead
  // would fail the test.
  const [owner, member] = [await signUp('owner@example.com'), await signUp('member@example.com')];
  await addHouse(cloud.database, owner.id);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  await sql(`select internal.join_board($1, $2, 'reviewer', gen_random_uuid())`, [BOARD, member.id]);
  const { connect, close } = await openServer(cloud);
  const { provider } = connect('cv_lobby', member.id);
  await vi.waitFor(() => expect(provider.isSynced).toBe(true));
  const data = { imageDocRef: { docId: 'doc', saveId: 's' } };
  const node = { id: 'a', type: 'imageDocNode', position: { x: 0, y: 0 }, data };
  const { collections } = documentTypes(provider.document);
  provider.document.transact(() => writeChangeSet(collections.nodes, { upsert: [node], patches: [], deleteIds: [] }));
  await vi.waitFor(async () =>
    expect(await sql('select doc_id, user_id from api.placed_image_documents')).toEqual([
      { doc_id: 'doc', user_id: member.id },
    ]),
  );
  await close();
  await stop();
});

test('stores the edits of all boards that can be stored if one is damaged', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { sql, transaction } = cloud.database;
  const { id: ownerId } = await signUp('owner@example.com');
  await addHouse(cloud.database, ownerId);
  await sql(`insert into board_canvases (id, board_id, name, position) values ('cv_roof', $1, 'Roof', 1)`, [BOARD]);
  await sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  // Nobody opens a board in this test, so the documents to which the logged edits belong must be
  // created here.
  await transaction((database) => seedDocuments(database, BOARD));
  const empty = Buffer.from(Y.encodeStateAsUpdate(new Y.Doc()));
  // The first value is not a Yjs update and can't be applied. The second is a valid update without
  // content.
  const edits = { cv_lobby: Buffer.from('damaged'), cv_roof: empty };
  for (const [canvasId, bytes] of Object.entries(edits)) {
    const name = documentNameOf({ boardId: BOARD, canvasId });
    await sql('insert into api.collaboration_updates (name, bytes) values ($1, $2)', [name, bytes]);
  }
  await expect(flushAccountEdits(cloud, ownerId)).rejects.toThrow();
  // Storing a document empties its log, so the one row left is the damaged edit. Two rows would
  // mean that the error had kept the other board from being stored.
  expect(await sql('select bytes from api.collaboration_updates')).toHaveLength(1);
  await stop();
});

const PICTURE = 'a'.repeat(64);
/** Data of nodes in which the server would not find an id, although the stored board contains it. */
const HIDDEN_IDS: Record<string, () => [field: string, value: unknown][]> = {
  'in parts of a text'() {
    // The second half is written first and the first half is then inserted before it. The text
    // reads as the complete id, but the update holds two separate pieces, so a search through its
    // bytes doesn't find the id.
    const id = new Y.Text(PICTURE.slice(32));
    id.insert(0, PICTURE.slice(0, 32));
    return [['assetId', id]];
  },
  'with a null character': () => [['assetId', `a\0${PICTURE.slice(1)}`]],
  'in a field with a null character': () => [['imageDoc\0Ref', { docId: 'doc', saveId: 's' }]],
  'in an inner field with a null character': () => [['imageDocRef', { 'doc\0Id': 'doc', saveId: 's' }]],
};

test('rejects edits that hide the id of a picture or document', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id: token } = await signUp('owner@example.com');
  await addHouse(cloud.database, token);
  await cloud.database.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  const { connect, close } = await openServer(cloud);
  // The server logs a warning for each edit that it refuses, which is expected here.
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const [name, fields] of Object.entries(HIDDEN_IDS)) {
    const { provider, socket } = connect('cv_lobby', token);
    await vi.waitFor(() => expect(provider.isSynced).toBe(true));
    const { nodes } = documentTypes(provider.document).collections;
    const node = { id: 'a', type: 'mediaNode', position: { x: 0, y: 0 }, data: {} };
    // One transaction makes one update. Otherwise, the valid empty node would be sent and logged
    // as an edit of its own, and the log would not be empty below.
    provider.document.transact(() => {
      writeChangeSet(nodes, { upsert: [node], patches: [], deleteIds: [] });
      // Calling `fields` here creates new Yjs values for this document, because a shared type can
      // belong to one document only.
      nodes.records.get('a')?.set('data', new Y.Map(fields()));
    });
    await vi.waitFor(() => expect(provider.isSynced, name).toBe(false));
    expect(await cloud.database.sql('select from api.collaboration_updates'), name).toEqual([]);
    // The provider's copy still contains the refused edit. Without this, it would reconnect and
    // send the edit again while the next case runs.
    socket.destroy();
  }
  warned.mockRestore();
  await close();
  await stop();
});

test('only fields for pictures add a picture to the board', async () => {
  const { cloud, signUp, stop } = await startTestCloud();
  const { id: token } = await signUp('owner@example.com');
  await addHouse(cloud.database, token);
  await cloud.database.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  // The ids sort in this order, which the expected lists rely on.
  const [photo, other] = [PICTURE, 'b'.repeat(64)] as const;
  await cloud.database.sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     select id, $1, id, 'png', 'image/png', 3 from unnest($2::text[]) as id`,
    [token, [photo, other]],
  );
  const { connect, close } = await openServer(cloud);
  const { provider } = connect('cv_lobby', token);
  await vi.waitFor(() => expect(provider.isSynced).toBe(true));
  const { nodes } = documentTypes(provider.document).collections;
  const add = async (id: string, data: Record<string, string>) => {
    const node = { id, type: 'referenceNode', position: { x: 0, y: 0 }, data };
    provider.document.transact(() => writeChangeSet(nodes, { upsert: [node], patches: [], deleteIds: [] }));
    // The server logs an edit before it acknowledges it, so the rows can be read as soon as no
    // change is unsynced.
    await vi.waitFor(() => expect(provider.hasUnsyncedChanges).toBe(false));
    const added = await cloud.database.sql<{ asset_id: string }>('select asset_id from api.board_pictures order by 1');
    return added.map(({ asset_id }) => asset_id);
  };
  // The label contains the id of the other picture as plain text. The server keeps ids found
  // anywhere in an edit apart from those in picture fields, so `other` still counts as new when
  // the second node has it as `assetId`.
  expect(await add('first', { assetId: photo, label: `${other}.png` })).toEqual([photo]);
  // The text must not prevent the owner from adding the picture later.
  expect(await add('second', { assetId: other })).toEqual([photo, other]);
  await close();
  await stop();
});

/** Opens a collaboration server that sends its queries through `sql`. */
async function openServer(cloud: Cloud, sql = cloud.database.sql) {
  // Replaces `sql` only for the rooms. The queries of the test itself still go to the database
  // directly.
  const rooms = openRooms({ ...cloud, database: { ...cloud.database, sql } });
  const server = createServer().on('upgrade', rooms.accept);
  // Port 0 lets the system choose a free port, which is read from the server's address afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const sockets: HocuspocusProviderWebsocket[] = [];
  return {
    rooms,
    connect(canvasId: string, token: string) {
      // Each call opens a socket of its own, like a separate window, so that one connection can be
      // closed without the others.
      const websocketProvider = new HocuspocusProviderWebsocket({ url });
      sockets.push(websocketProvider);
      const name = `board:${BOARD}:canvas:${canvasId}`;
      const [onSynced, onAuthenticationFailed] = [vi.fn(), vi.fn()];
      const provider = new HocuspocusProvider({ name, token, websocketProvider, onSynced, onAuthenticationFailed });
      // A provider that is given a socket doesn't attach itself to it, and would never send its
      // token.
      provider.attach();
      return { provider, socket: websocketProvider, onSynced, onAuthenticationFailed };
    },
    async close(): Promise<void> {
      // The clients go first, because they would reconnect when `rooms.close` terminates their
      // connections. `rooms.close` then waits until the documents are stored and closed.
      for (const socket of sockets) socket.destroy();
      await rooms.close();
      server.close();
    },
  };
}
