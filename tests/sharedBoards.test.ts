/** Boards that several people edit at once: connections of the main process to the real collaboration server. */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import type { AuthSession } from '../src/main/supabase/auth/authSessionProvider.ts';
import { createLiveBody } from '../src/renderer/project/live/liveBody.ts';
import { createTestDisk } from '../src/renderer/project/live/testDisk.ts';
import { createWindow, openLiveBoard, openLiveWindow } from './support/liveBoard.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'shared-boards-'));
/**
 * Most tests use this one board and leave their nodes on it. That is why many checks ask whether a
 * list contains a node instead of comparing the whole list.
 */
const BOARD = 'board_house';
const CANVAS = `cv1_${BOARD}`;
/**
 * Checks repeat every 20 milliseconds and stop at the first success, so the long limit matters
 * only for failures.
 */
const PATIENCE = { timeout: 240_000, interval: 20 };
/**
 * Everything that has to be closed after a test. `join` and `openWindow` add their results here,
 * and tests that open a window directly add it themselves.
 */
const people: { leave(): Promise<unknown> }[] = [];
let cloud: CloudControl;
let mina: AuthSession;
let jun: AuthSession;

// The order matters: the accounts need the running cloud, the board needs Mina's project, and
// Jun's membership needs the board.
beforeAll(async () => {
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  connectToCloud(cloud, path.join(folder, 'data'));
  mina = await signInAs(cloud, 'mina@example.com');
  jun = await signInAs(cloud, 'jun@example.com');
  const user = { p_expected_user_id: mina.user.id, p_project_id: 'proj_a', p_name: '__default__' };
  await call(mina, '/rest/v1/rpc/create_default_project_catalog_entry', user);
  await shareNewBoard(BOARD);
  await share('active');
});
afterEach(async () => {
  // The faults end first so that leaving can reach the server. `splice` empties the list while
  // returning its entries, so the next test starts with nobody in it.
  await cloud.clearFaults();
  await Promise.all(people.splice(0).map(({ leave }) => leave()));
});
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

/**
 * The smallest node that the tests need. `nodes()` shows it as its id and x position, for example
 * `lamp@5` for `node('lamp', 5)`.
 */
function node(id: string, x = 0) {
  return { id, type: 'noteNode', position: { x, y: 0 }, data: {} };
}

/**
 * Sends a request as the signed-in person. The body is read before the status is checked because
 * the error contains the answer, which lets tests look for a code such as `asset_read_not_found`.
 */
async function call(session: AuthSession, route: string, body: object): Promise<Record<string, unknown>> {
  const { SUPABASE_URL, SUPABASE_ANON_KEY } = cloud.environment;
  const response = await fetch(SUPABASE_URL + route, {
    method: 'POST',
    headers: {
      apikey: SUPABASE_ANON_KEY,
      authorization: `Bearer ${session.access_token}`,
      'content-type': 'application/json',
    },
    body: JSON.stringify(body),
  });
  const answer = (await response.json()) as Record<string, unknown>;
  if (!response.ok) throw new Error(JSON.stringify(answer));
  return answer;
}

/**
 * Creates a private row with one node and then has the server turn it into a shared board.
 * Revision 0 belongs to a board that was just created, so sharing must follow directly.
 */
async function shareNewBoard(boardId: string): Promise<void> {
  await call(mina, '/rest/v1/rpc/create_private_board_snapshot', {
    p_user_id: mina.user.id,
    p_project_id: 'proj_a',
    p_row: { id: boardId, name: 'House', canvas_id: `cv1_${boardId}`, nodes_json: [node('sofa')] },
  });
  const scope = { operationId: randomUUID(), boardId, projectId: 'proj_a', boardRevision: 0 };
  const opened = await call(mina, '/api/collaboration/share/prepare', scope);
  expect(opened).toMatchObject({ phase: 'complete', sharingMode: 'shared' });
}

/**
 * Sets Jun's membership directly in the database, without an invitation. If a row exists, only its
 * status changes and the first invitation id remains, so tests can switch between the two states
 * repeatedly.
 */
function share(status: 'active' | 'revoked') {
  return cloud.sql(
    `insert into board_memberships (board_id, member_user_id, source_invite_id, status) values ($1, $2, $3, $4)
     on conflict (board_id, member_user_id) do update set status = $4`,
    [BOARD, jun.user.id, randomUUID(), status],
  );
}

/**
 * Opens the board as a separate program of this person and has it closed after the test. If
 * opening fails, nothing is added to the list.
 */
async function join(session: AuthSession, boardId = BOARD) {
  const person = await openLiveBoard(session, boardId);
  people.push(person);
  return person;
}

/**
 * Asks for one more connection from the same window. The fresh `connectionId` makes it a separate
 * one instead of a repetition.
 */
function connectTo({ service, identity, window }: Awaited<ReturnType<typeof join>>, boardId: string) {
  return service.connect({ ...identity, boardId, connectionId: randomUUID(), sessionKey: 'k' }, window);
}

/**
 * Adds a window with its own controller to a running program. A test that passes the same disk
 * again gets a window that finds what the previous one has saved.
 */
async function openWindow(program: Awaited<ReturnType<typeof join>>, id: number, disk = createTestDisk()) {
  const window = await openLiveWindow(program, id, disk);
  people.push({ leave: window.controller.dispose });
  return window;
}

/** Makes writes to the table fail, as with a full disk. Returns a function that allows them again. */
async function refuseWrites(table: string): Promise<() => Promise<void>> {
  // The refused writes are expected to log errors, so these are hidden until the test ends.
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  // `not valid` leaves existing rows unchecked, so the constraint can be added to a filled table.
  // New and changed rows are checked and therefore fail.
  await cloud.sql(`alter table ${table} add constraint refused check (false) not valid`);
  // `if exists` allows a second call: the test may lift the block itself, and the cleanup after
  // the test does it again.
  const allow = async () => void (await cloud.sql(`alter table ${table} drop constraint if exists refused`));
  onTestFinished(() => allow().finally(() => logged.mockRestore()));
  return allow;
}

/** Holds back all messages, except those of `others`. Returns a function that delivers them, like a network that is back. */
function loseNetwork(others: ReadonlySet<unknown>): () => void {
  // The original method is kept before it is replaced, because held messages are delivered through
  // it later.
  const { send } = WebSocket.prototype;
  // Messages wait here in the order in which they were sent. Each checks its socket again at
  // delivery, so messages for a socket that has closed meanwhile are dropped.
  const held: (() => void)[] = [];
  // This must be a `function`, because `this` is the socket that sends.
  const sending = vi.spyOn(WebSocket.prototype, 'send').mockImplementation(function (this: WebSocket, ...message) {
    const deliver = () => Reflect.apply(send, this, message);
    if (others.has(this)) deliver();
    else held.push(() => this.readyState === WebSocket.OPEN && deliver());
  });
  onTestFinished(() => sending.mockRestore());
  return () => {
    // Sending is restored first, so new messages are no longer added to the list while the held
    // ones are delivered.
    sending.mockRestore();
    for (const deliver of held) deliver();
  };
}

/**
 * Returns the ids of the stored nodes in sorted order, so a comparison does not depend on their
 * order in the row. The result is undefined if the canvas has no row.
 */
const rowOf = async (canvas = CANVAS) => {
  const [row] = await cloud.sql<{ nodes: { id: string }[] }>(
    'select nodes_json as nodes from board_canvases where id = $1',
    [canvas],
  );
  return row?.nodes.map(({ id }) => id).sort();
};

it("shows two people each other's edits and writes all of them to the row", async () => {
  const [here, there] = await Promise.all([join(mina), join(jun)]);
  expect([here.nodes(), here.connected]).toMatchObject([['sofa@0'], { source: 'server', scope: 'read-write' }]);
  // The two edits touch different nodes, so neither may overwrite the other: both people must end
  // with `lamp@5` and `sofa@9`.
  here.edit({ type: 'nodes.add', nodes: [node('lamp', 5)] });
  there.edit({ type: 'nodes.patch', patches: [{ id: 'sofa', set: { position: { x: 9, y: 0 } } }] });
  const both = ['lamp@5', 'sofa@9'];
  await vi.waitFor(() => expect([here.nodes(), there.nodes()]).toEqual([both, both]), PATIENCE);
  // Mina has sent one edit in this connection, so her sequence is 1. Jun's edit does not count
  // towards it.
  await vi.waitFor(
    () =>
      expect(here.last('sync')).toMatchObject({ status: 'saved', durableSequence: 1, snapshotStatus: 'materialized' }),
    PATIENCE,
  );
  await vi.waitFor(async () => expect(await rowOf()).toEqual(['lamp', 'sofa']), PATIENCE);
  expect([here.service.hasUnconfirmedCollaborationChanges(), here.service.hasPendingWork()]).toEqual([false, false]);

  const presence = { ...there.identity, cursor: { x: 3, y: 4 }, selection: ['sofa'] };
  expect(there.service.setAwareness(presence, there.window)).toMatchObject({ status: 'published' });
  const seen = { actorUserId: jun.user.id, cursor: { x: 3, y: 4 }, selection: ['sofa'] };
  // Lists must have the same length to match, so this also checks that Mina does not appear among
  // the participants herself.
  await vi.waitFor(() => expect(here.last('awareness')).toMatchObject({ participants: [seen] }), PATIENCE);
});

it('merges offline edits of two people after the connection is back', async () => {
  const windows = await Promise.all([mina, jun].map(async (person) => openWindow(await join(person), 2)));
  const states = () => windows.map(({ controller }) => controller.state.getState());
  const words = () => windows.map(({ wordsIn }) => wordsIn('sofa'));
  windows[0]?.write('sofa', 'oak');
  await vi.waitFor(() => expect(words()).toEqual(['oak', 'oak']), PATIENCE);
  await cloud.fault({ path: '/api/collaboration', effect: 'cut' });
  // Both windows must have noticed the cut before they edit. Otherwise the changes could still be
  // sent over the old connection.
  await vi.waitFor(() => expect(states().map(({ status }) => status)).not.toContain('connected'), PATIENCE);
  for (const [index, window] of windows.entries()) {
    // The first window adds `rug` and appends ` legs`, the second adds `vase` and puts `dark ` in
    // front. Both start from `oak`, so the merged text is `dark oak legs`.
    window.add(index ? 'vase' : 'rug');
    window.write('sofa', index ? 'dark oak' : 'oak legs');
  }
  await Promise.all(windows.map(({ controller }) => controller.saveLocally()));
  // Saving on the own disk does not count as saved: the edits stay unsaved until the server has
  // them.
  expect(states()).toMatchObject([{ isUnsaved: true }, { isUnsaved: true }]);
  await cloud.clearFaults();
  const both = expect.arrayContaining(['rug', 'vase']);
  await vi.waitFor(() => expect(windows.map(({ texts }) => texts())).toEqual([both, both]), PATIENCE);
  await vi.waitFor(() => expect(states()).toMatchObject([{ isUnsaved: false }, { isUnsaved: false }]), PATIENCE);
  await vi.waitFor(async () => expect(await rowOf()).toEqual(both), PATIENCE);
  await vi.waitFor(() => expect(words()).toEqual(['dark oak legs', 'dark oak legs']), PATIENCE);
});

it.each([
  ['the socket has closed meanwhile', 'closed'],
  ['the network returns before the socket closes', 'offline'],
  ['the session is renewed before the socket closes', 'renewed'],
])('keeps new words in a text that was deleted during a short interruption, if %s', async (_, event) => {
  const sending = vi.spyOn(WebSocket.prototype, 'send');
  const there = await join(jun);
  // The spy has recorded every socket that sent something while Jun joined. Mina joins later, so
  // her sockets are not in this set and only Jun's side keeps its network.
  const others = new Set(sending.mock.contexts);
  sending.mockRestore();
  // Replaces the source of the browser's online and offline events, so the test decides when the
  // window hears about them.
  const network = new EventTarget();
  const program = await join(mina);
  const here = await openLiveWindow(program, 2, createTestDisk(), network);
  people.push({ leave: here.controller.dispose });
  // All three cases use the same board, so each needs a note of its own.
  const id = `note-${event}`;
  here.add(id);
  here.write(id, 'oak');
  await vi.waitFor(() => expect(there.nodes()).toContain(`${id}@0`), PATIENCE);
  // The note and its text are on the server before the network is lost. The deletion is then the
  // only edit that is held back.
  await here.controller.saveNow();

  // From here on, Jun's new words and Mina's deletion happen without knowledge of each other. Her
  // messages have to be held before either edit is made.
  const returnNetwork = loseNetwork(others);
  if (event === 'offline') network.dispatchEvent(new Event('offline'));
  there.edit({ type: 'nodes.patch', patches: [{ id, set: { data: { textHtml: 'dark oak' } } }] });
  here.remove(id);
  await here.controller.saveLocally();
  await vi.waitFor(() => expect(there.last('sync')).toMatchObject({ status: 'saved', durableSequence: 1 }), PATIENCE);
  // The cut happens once, so the attempt to reconnect afterwards succeeds.
  if (event === 'closed') await cloud.fault({ path: '/api/collaboration', effect: 'cut', times: 1 });
  if (event === 'renewed') {
    // The server usually answers edits within this time.
    await setTimeout(2_500);
    // A new token in the session makes the program renew its connection. The wait below ensures
    // that the window has noticed before the held messages are delivered.
    program.held.access_token = (await signInAs(cloud, 'mina@example.com')).access_token;
    await vi.waitFor(() => expect(here.controller.state.getState().status).not.toBe('connected'), PATIENCE);
  }
  returnNetwork();
  if (event === 'offline') network.dispatchEvent(new Event('online'));
  // Mina deleted the note without having seen Jun's words, so it must come back on her screen with
  // his text.
  await vi.waitFor(() => expect(here.wordsIn(id)).toBe('dark oak'), PATIENCE);
  await vi.waitFor(() => expect(here.controller.state.getState()).toMatchObject({ isUnsaved: false }), PATIENCE);
  expect(there.nodes()).toContain(`${id}@0`);
});

it('reconnects when the main process has given up waiting for a connection', async () => {
  const { controller, hear } = await openWindow(await join(mina), 2);
  const connectionId = controller.ownSession();
  // `hear` gives the window an event as if the main process had sent it. The server knows nothing
  // about this disconnection.
  hear({ connectionId, type: 'status', status: 'disconnected', reason: 'collaboration-connection-pending' });
  await vi.waitFor(() => expect(controller.state.getState().status).toBe('connected'), PATIENCE);
  // A different id shows that the window has opened a new connection instead of returning to the
  // old one.
  expect(controller.ownSession()).not.toBe(connectionId);
});

it("reports that the owner's storage is full until the edits are saved", async () => {
  const { controller, hear, add } = await openWindow(await join(mina), 2);
  const { state } = createLiveBody(controller, false);
  add('heavy');
  const [type, status, reason] = ['status', 'closed', 'collaboration-reconnect-required'];
  hear({ connectionId: controller.ownSession(), type, status, reason, detail: 'owner-storage-full' });
  // This is read directly after the event, before the window can reconnect. The server itself has
  // room, so the next connection saves `heavy` and the notice disappears.
  expect(state.getState()).toEqual({ status: 'waiting', reason: 'storage-full' });
  await vi.waitFor(() => expect(state.getState()).toEqual({ status: 'saved' }), PATIENCE);
});

it('acknowledges an edit only after it was written to the database', async () => {
  const here = await openWindow(await join(mina), 2);
  // The server cannot store the edit while this table refuses it, so it must not confirm it
  // either.
  const allow = await refuseWrites('api.collaboration_updates');
  const reasons = new Set<string | null>();
  // A reason may last for less time than the pause between two checks. The subscription collects
  // every reason that is reported.
  here.controller.state.subscribe(({ reason }) => reasons.add(reason));
  here.add('shelf');
  await vi.waitFor(() => expect(reasons).toContain('collaboration-reconnect-required'), PATIENCE);
  expect(here.controller.state.getState().isUnsaved).toBe(true);
  await allow();
  // The test does not add `shelf` again, so the window has kept the edit and sent it once more by
  // itself.
  await vi.waitFor(async () => expect(await rowOf()).toContain('shelf'), PATIENCE);
});

// Each case names a request that depends on the row, its body and the canvas that must contain the
// edit afterwards. For the copy, this is the canvas of the new board.
it.for([
  ['settled', '/api/collaboration/solo/settle', { boardId: BOARD }, CANVAS],
  [
    'searched for a picture that may be replaced',
    '/api/assets/reference-usage',
    { assetId: 'a'.repeat(64), boardId: BOARD, nodeId: 'sofa' },
    CANVAS,
  ],
  [
    'copied',
    '/rest/v1/rpc/rpc_project_duplicate',
    { p_source_board_id: BOARD, p_new_board_id: 'board_copy', p_title: 'Copy' },
    'cv1_board_copy',
  ],
] as const)('includes all acknowledged edits when a row is %s, or fails', async ([name, route, body, canvas]) => {
  const here = await join(mina);
  const allow = await refuseWrites('board_collaboration_documents');
  here.edit({ type: 'nodes.add', nodes: [node(name)] });
  // The edit is acknowledged although the other table refuses writes. From here on it may not be
  // lost, even if the row does not contain it yet.
  await vi.waitFor(() => expect(here.last('sync')).toMatchObject({ durableSequence: 1 }), PATIENCE);
  await here.leave();
  // With the edit missing from the row, the request has to fail. An answer based on the old row
  // would silently leave the edit out.
  await expect(call(mina, route, body)).rejects.toThrow();
  const next = await join(jun);
  expect(next.nodes()).toContain(`${name}@0`);
  // Nobody has the board open when writes are allowed again. The second request must therefore
  // include the edit without help from a connected program.
  await next.leave();
  await allow();
  await call(mina, route, body);
  expect(await rowOf(canvas)).toContain(name);
});

it('lets the owner move a project while a member edits it', async () => {
  const there = await join(jun);
  // Names the node of each attempt and is also the expected sequence, because every attempt makes
  // one edit in the same connection. A second attempt adds `edited2` and waits for 2.
  let count = 0;
  // The row may be stored between the two reads, so try again like the program.
  await vi.waitFor(async () => {
    // The revision is read before the edit and used after it, so the edit alone must not make the
    // move fail.
    const [row] = await cloud.sql('select project_id, revision from boards where id = $1', [BOARD]);
    count += 1;
    there.edit({ type: 'nodes.add', nodes: [node(`edited${count}`)] });
    await vi.waitFor(() => expect(there.last('sync')).toMatchObject({ durableSequence: count }), PATIENCE);
    // Source and target are the same project, so the board stays where the other tests expect it.
    const folders = { p_from_project_id: row?.project_id, p_target_project_id: row?.project_id };
    const move = { p_user_id: mina.user.id, p_board_id: BOARD, ...folders, p_expected_revision: row?.revision };
    expect(await call(mina, '/rest/v1/rpc/move_board_cas', move)).toMatchObject({ status: 'saved' });
  }, PATIENCE);
});

it('keeps an image document that a member has added right before being removed', async () => {
  const there = await join(jun);
  await cloud.sql(
    `insert into api.image_documents (id, user_id, save_id, doc, preview) values ('new', $1, 's', $2, $2)`,
    [...[jun.user.id, {}]],
  );
  const data = { imageDocRef: { docId: 'new', saveId: 's' } };
  there.edit({ type: 'nodes.add', nodes: [{ ...node('image'), type: 'imageDocNode', data }] });
  // Only the confirmation of the edit is awaited, not the row. The removal can therefore come
  // before the row mentions the image.
  await vi.waitFor(() => expect(there.last('sync')).toMatchObject({ durableSequence: 1 }), PATIENCE);
  // The request to remove a member must name the membership it expects, so its current version and
  // invitation are read first.
  const [member] = await cloud.sql<{ state_version: number; source_invite_id: string }>(
    'select state_version, source_invite_id from board_memberships where board_id = $1',
    [BOARD],
  );
  const removal = { p_board_id: BOARD, p_target_user_id: jun.user.id };
  const expected = {
    p_expected_state_version: member?.state_version,
    p_expected_source_invite_id: member?.source_invite_id,
  };
  await call(mina, '/rest/v1/rpc/revoke_board_access', { ...removal, ...expected });
  // Jun owned the document. After his removal, the board must still find it, now under Mina's
  // account.
  const kept = await cloud.sql(`select user_id from internal.image_document_on($1, 'new')`, [BOARD]);
  expect(kept).toEqual([{ user_id: mina.user.id }]);
  await share('active');
});

it('stays connected with a renewed token, and disconnects when the account changes', async () => {
  const here = await join(mina);
  const renewed = await signInAs(cloud, 'mina@example.com');
  // The program reads its session from `held`, so replacing the token there acts like a renewal
  // while the board is open.
  here.held.access_token = renewed.access_token;
  await vi.waitFor(
    () => expect(here.events).toContainEqual(expect.objectContaining({ reason: 'token_refreshed' })),
    PATIENCE,
  );
  // An edit after the renewal shows that the connection still works and not just that the event
  // was reported.
  here.edit({ type: 'nodes.add', nodes: [node('desk')] });
  await vi.waitFor(() => expect(here.last('sync')).toMatchObject({ status: 'saved', durableSequence: 1 }), PATIENCE);
  here.account.usable = false;
  const paused = { status: 'closed', reason: 'board_collaboration_session_unavailable' };
  await vi.waitFor(() => expect(here.last('status')).toMatchObject(paused), PATIENCE);
  // The connection has already closed by itself. Leaving still succeeds and says so.
  expect(await here.leave()).toMatchObject({ success: true, status: 'already_closed' });
});

it('tells the window to reconnect later if the user has to sign in again', async () => {
  const here = await join(mina);
  // A required sign-in closes the connection with the same reason as a changed account.
  here.account.mustSignInAgain = true;
  const paused = { status: 'closed', reason: 'board_collaboration_session_unavailable' };
  await vi.waitFor(() => expect(here.last('status')).toMatchObject(paused), PATIENCE);
});

it('disconnects a person whose access was revoked, and refuses a new connection', async () => {
  const there = await join(jun);
  await share('revoked');
  const closed = { status: 'closed', reason: 'collaboration-access-changed' };
  await vi.waitFor(() => expect(there.last('status')).toMatchObject(closed), PATIENCE);
  // A removed member is refused when opening the board, with a different reason than the one that
  // closed the existing connection.
  await expect(join(jun)).rejects.toThrow('collaboration-access-denied');
  await share('active');
});

it('opens eight shared boards in one window, and sends every edit to the server', async () => {
  const boards = Array.from({ length: 8 }, (_, index) => `board_tab_${index}`);
  for (const id of boards) await shareNewBoard(id);
  const window = createWindow(await join(mina), 2);
  const tabs = [];
  for (const id of boards) {
    // All earlier boards are hidden before the next one opens, as with tabs of which one is
    // visible.
    for (const { controller } of tabs) controller.setShown(false);
    const tab = await window.open(id, createTestDisk());
    people.push({ leave: tab.controller.dispose });
    expect(tab.controller.state.getState()).toMatchObject({ status: 'connected' });
    tab.add('shown');
    tabs.push(tab);
  }
  // Seven of the eight boards are hidden at this point. Their edits must reach the rows as well.
  for (const tab of tabs) tab.add('hidden');
  for (const id of boards) {
    // These boards are used by this test alone, so the whole list can be compared.
    await vi.waitFor(async () => expect(await rowOf(`cv1_${id}`)).toEqual(['hidden', 'shown', 'sofa']), PATIENCE);
  }
  const [first, second] = tabs;
  // The first board has been hidden for longest and gives up its connection. The edit below is
  // made elsewhere while it rests, and showing the board again has to fetch it.
  await vi.waitFor(() => expect(first?.controller.state.getState().status).toBe('resting'), PATIENCE);
  const there = await join(mina, boards[0]);
  there.edit({ type: 'nodes.add', nodes: [node('meanwhile')] });
  first?.controller.setShown(true);
  await vi.waitFor(() => expect(first?.texts()).toContain('meanwhile'), PATIENCE);
  expect(second?.controller.state.getState()).toMatchObject({ isUnsaved: false });
});

it('reports no unsaved edits during a reconnect if nothing was edited', async () => {
  const here = await join(mina);
  await vi.waitFor(() => expect(here.service.hasUnconfirmedCollaborationChanges()).toBe(false), PATIENCE);
  await cloud.fault({ path: '/api/collaboration', effect: 'cut', times: 1 });
  const reports = new Set<boolean>();
  // The loop asks in every turn of the event loop, because a wrong report might last only briefly.
  // `setImmediate` lets the sockets work in between; without it, the reconnection would never
  // arrive.
  while (!here.events.some((event) => 'reason' in event && event.reason === 'reconnected')) {
    reports.add(here.service.hasUnconfirmedCollaborationChanges());
    await setImmediate();
  }
  expect([...reports]).toEqual([false]);
});

it('limits a window to three connections, and notifies it when the list of canvases changes', async () => {
  const here = await join(mina);
  // Mina's open board is the first connection. `b` and `c` fill the other two places and fail
  // because these boards do not exist, while `d` is turned away by the limit.
  const others = ['b', 'c', 'd'].map((boardId) => connectTo(here, boardId));
  expect((await Promise.all(others)).map(({ status }) => status)).toEqual([
    'connection_failed',
    'connection_failed',
    'limit_reached',
  ]);
  await call(mina, '/rest/v1/rpc/rpc_board_canvas_create', {
    p_board_id: BOARD,
    p_canvas_id: 'cv_kitchen_1',
    p_name: 'Kitchen',
  });
  // The list is also sent after the connection, which can be before the new board.
  const names = () => {
    // Other events have no `canvases`, so they are left out. The last list is the current one, and
    // before the first there is an empty list.
    const lists = here.events.flatMap((event) => ('canvases' in event ? [event.canvases as { name: string }[]] : []));
    return lists.at(-1) ?? [];
  };
  await vi.waitFor(() => expect(names().map(({ name }) => name)).toEqual(['House', 'Kitchen']), PATIENCE);
});

it('frees the connections of a page that was reloaded', async () => {
  const here = await join(mina);
  here.reload();
  // With the old connection still counted, the third of these would exceed the limit of three.
  const others = ['b', 'c', 'd'].map((boardId) => connectTo(here, boardId));
  expect((await Promise.all(others)).map(({ status }) => status)).not.toContain('limit_reached');
});

it('repairs the board for everybody when edits conflict only in combination', async () => {
  const [here, there] = await Promise.all([join(mina), join(jun)]);
  here.edit({ type: 'nodes.add', nodes: [node('a'), node('b')] });
  // Both must know `a` and `b` before the conflict, or Jun could not connect them.
  await vi.waitFor(() => expect(there.nodes()).toEqual(here.nodes()), PATIENCE);
  here.edit({ type: 'nodes.remove', ids: ['a'] });
  // Each edit is valid by itself: Mina removes `a` while Jun ties `a` to `b`. Together they leave
  // an edge without its source, which has to disappear for both people and in the row.
  there.edit({ type: 'edges.add', edges: [{ id: 'tie', source: 'a', target: 'b' }] });
  there.edit({ type: 'nodes.add', nodes: [node('after')] });
  // Jun added `after` behind his edge, so once Mina sees it, his edge has been processed too.
  await vi.waitFor(() => expect(here.nodes()).toContain('after@0'), PATIENCE);
  await vi.waitFor(() => expect(there.nodes()).not.toContain('a@0'), PATIENCE);
  await vi.waitFor(
    async () => expect(await rowOf()).toEqual(here.nodes().map((shown) => shown.split('@')[0])),
    PATIENCE,
  );
  const [row] = await cloud.sql('select edges_json as edges from board_canvases where id = $1', [CANVAS]);
  expect([here.edges(), there.edges(), row?.edges]).toEqual([[], [], []]);
  // The repair must happen within the open connections, so nobody may have been disconnected.
  expect([...here.events, ...there.events]).not.toContainEqual(expect.objectContaining({ status: 'closed' }));
});

it('restores unsent edits after a window was killed, even offline', async () => {
  const [program, there] = await Promise.all([join(mina), join(jun)]);
  const disk = createTestDisk();
  const first = await openWindow(program, 2, disk);
  first.add('before');
  await vi.waitFor(() => expect(there.nodes()).toContain('before@0'), PATIENCE);
  // This fault stays until it is cleared, so the next window cannot reach the server and has only
  // the disk.
  await cloud.fault({ path: '/api/collaboration', effect: 'refuse' });
  await first.controller.dispose();
  // The same disk is opened with a new window id. `before` is shown while the window is still
  // connecting, so it comes from the disk.
  const offline = await openWindow(program, 3, disk);
  expect([offline.texts(), offline.controller.state.getState().status]).toEqual([
    expect.arrayContaining(['before']),
    'connecting',
  ]);
  offline.add('alone');
  await offline.controller.saveLocally();
  // Killing skips the orderly end, so `alone` survives only because it was saved locally just
  // before.
  offline.kill();
  there.edit({ type: 'nodes.add', nodes: [node('meanwhile')] });
  await cloud.clearFaults();
  // The third window on this disk has to bring both sides together: `alone` from the disk and
  // `meanwhile` from the server.
  const again = await openWindow(program, 4, disk);
  await vi.waitFor(() => expect(again.texts()).toEqual(expect.arrayContaining(['alone', 'meanwhile'])), PATIENCE);
  await vi.waitFor(() => expect(there.nodes()).toContain('alone@0'), PATIENCE);
});

it('writes the row even if a text contains characters that the database does not support', async () => {
  const member = await join(jun);
  // PostgreSQL cannot store a null character in JSON text. Only this character is left out, so the
  // two spaces around it end up next to each other.
  const data = { label: 'a null \0 character' };
  member.edit({ type: 'nodes.add', nodes: [{ ...node('odd'), data }] });
  const labels = async () => {
    const [row] = await cloud.sql<{ nodes: { data: object }[] }>(
      'select nodes_json as nodes from board_canvases where id = $1',
      [CANVAS],
    );
    return row?.nodes.map((stored) => stored.data);
  };
  await vi.waitFor(async () => expect(await labels()).toContainEqual({ label: 'a null  character' }), PATIENCE);
});

it('shares the images that a member has added to a board, but not images that others only refer to', async () => {
  // Jun owns both images. He adds `shown` to the board himself, while Mina only names the id of
  // `kept` in a node of her own.
  const [shown, kept] = ['a'.repeat(64), 'b'.repeat(64)];
  for (const id of [shown, kept])
    await cloud.sql(
      `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $1, 'png', 'image/png', 1)`,
      [id, jun.user.id],
    );
  const [owner, member] = await Promise.all([join(mina), join(jun)]);
  const pictureNode = (id: string, assetId: string) => ({ ...node(id), type: 'mediaNode', data: { assetId } });
  member.edit({ type: 'nodes.add', nodes: [pictureNode('shown', shown)] });
  owner.edit({ type: 'nodes.add', nodes: [pictureNode('named', kept)] });
  await vi.waitFor(() => expect(member.nodes()).toEqual(expect.arrayContaining(['shown@0', 'named@0'])), PATIENCE);
  // Jun notices no difference and continues to edit both nodes.
  const data = { assetId: kept, label: 'What is this?' };
  // The patch replaces the data and so repeats the id of `kept`. Editing Mina's node must not
  // count as Jun sharing this image.
  member.edit({ type: 'nodes.patch', patches: [{ id: 'named', set: { data, position: { x: 7, y: 0 } } }] });
  await vi.waitFor(() => expect(owner.nodes()).toContain('named@7'), PATIENCE);
  await vi.waitFor(async () => expect(await rowOf()).toEqual(expect.arrayContaining(['named', 'shown'])), PATIENCE);

  const read = (assetId: string) => call(mina, '/api/assets/read-presign', { assetId, boardId: BOARD });
  // The result must not depend on whether Jun is still a member: `shown` stays readable for Mina
  // after his removal, and `kept` stays refused in both states.
  for (const status of ['active', 'revoked'] as const) {
    await share(status);
    expect(await read(shown)).toMatchObject({ assetOwnerUserId: jun.user.id });
    await expect(read(kept)).rejects.toThrow('asset_read_not_found');
  }
  await share('active');
});

it('continues a board that was open when the person was removed and invited again', async () => {
  const [owner, window] = [await join(mina), await openWindow(await join(jun), 2)];
  const { controller } = window;
  const body = createLiveBody(controller, false);
  await share('revoked');
  await vi.waitFor(() => expect(controller.state.getState().reason).toBe('collaboration-access-denied'), PATIENCE);
  // The window is closed but still accepts the edit, which is kept as unsaved.
  window.add('too-late');
  // Following the row while access is still revoked must neither reconnect nor drop the edit.
  await body.followRow();
  expect(controller.state.getState()).toMatchObject({ status: 'closed', isUnsaved: true });

  await share('active');
  // The same call reconnects once the membership is active again. The edit from the time without
  // access then reaches Mina.
  await body.followRow();
  expect(controller.state.getState()).toMatchObject({ status: 'connected', reason: null });
  await vi.waitFor(() => expect(owner.nodes()).toContain('too-late@0'), PATIENCE);
});
