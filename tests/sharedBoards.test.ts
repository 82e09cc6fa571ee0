/** Boards that several people edit at once: the main process's connections against the real collaboration server. */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import * as Y from 'yjs';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import type { AuthSession } from '../src/main/supabase/auth/authSessionProvider.ts';
import { createBoardCollaborationController } from '../src/renderer/project/live/boardCollaborationController.ts';
import { createLiveBackEnd } from '../src/renderer/project/live/liveBackEnd.ts';
import type { LiveDocument, UnsentEdit, UnsentEdits } from '../src/renderer/project/live/unsentEdits.ts';
import { openLiveBoard } from './support/liveBoard.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'shared-boards-'));
const BOARD = 'board_house';
const CANVAS = `cv1_${BOARD}`;
const PATIENCE = { timeout: 240_000, interval: 20 };
const people: { leave(): Promise<unknown> }[] = [];
let cloud: CloudControl;
let mina: AuthSession;
let jun: AuthSession;

beforeAll(async () => {
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  cloud = await startCloud({ folder: path.join(folder, 'cloud') });
  connectToCloud(cloud, path.join(folder, 'data'));
  mina = await signInAs(cloud, 'mina@example.com');
  jun = await signInAs(cloud, 'jun@example.com');
  const user = { p_expected_user_id: mina.user.id, p_project_id: 'proj_a', p_name: '__default__' };
  await call(mina, '/rest/v1/rpc/create_default_project_catalog_entry', user);
  const row = { id: BOARD, name: 'House', canvas_id: CANVAS, nodes_json: [node('sofa')] };
  await call(mina, '/rest/v1/rpc/create_private_board_snapshot', {
    p_user_id: mina.user.id,
    p_project_id: 'proj_a',
    p_row: row,
  });
  const opened = await call(mina, '/api/collaboration/share/prepare', {
    operationId: randomUUID(),
    boardId: BOARD,
    projectId: 'proj_a',
    boardRevision: 0,
  });
  expect(opened).toMatchObject({ phase: 'complete', sharingMode: 'shared' });
  await share('active');
});
afterEach(async () => {
  await Promise.all(people.splice(0).map(({ leave }) => leave()));
});
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

function node(id: string, x = 0) {
  return { id, type: 'noteNode', position: { x, y: 0 }, data: {} };
}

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

function share(status: 'active' | 'revoked') {
  return cloud.sql(
    `insert into board_memberships (board_id, member_user_id, source_invite_id, status) values ($1, $2, $3, $4)
     on conflict (board_id, member_user_id) do update set status = $4`,
    [BOARD, jun.user.id, randomUUID(), status],
  );
}

async function join(session: AuthSession, boardId = BOARD) {
  const person = await openLiveBoard(session, boardId);
  people.push(person);
  return person;
}

const rowOf = async (canvas = CANVAS) => {
  const [row] = await cloud.sql<{ nodes: { id: string }[] }>(
    'select nodes_json as nodes from board_canvases where id = $1',
    [canvas],
  );
  return row?.nodes.map(({ id }) => id).sort();
};

it('two people see each other work, and all of it ends in the row', async () => {
  const [here, there] = await Promise.all([join(mina), join(jun)]);
  expect([here.nodes(), here.connected]).toMatchObject([['sofa@0'], { source: 'server', scope: 'read-write' }]);
  here.edit({ type: 'nodes.add', nodes: [node('lamp', 5)] });
  there.edit({ type: 'nodes.patch', patches: [{ id: 'sofa', set: { position: { x: 9, y: 0 } } }] });
  const both = ['lamp@5', 'sofa@9'];
  await vi.waitFor(() => expect([here.nodes(), there.nodes()]).toEqual([both, both]), PATIENCE);
  await vi.waitFor(
    () =>
      expect(here.last('sync')).toMatchObject({ status: 'saved', durableSequence: 1, snapshotStatus: 'materialized' }),
    PATIENCE,
  );
  expect(await rowOf()).toEqual(['lamp', 'sofa']);
  expect([here.service.hasUnconfirmedCollaborationChanges(), here.service.hasPendingWork()]).toEqual([false, false]);

  const presence = { ...there.identity, cursor: { x: 3, y: 4 }, selection: ['sofa'] };
  expect(there.service.setAwareness(presence, there.window)).toMatchObject({ status: 'published' });
  const seen = { actorUserId: jun.user.id, cursor: { x: 3, y: 4 }, selection: ['sofa'] };
  await vi.waitFor(() => expect(here.last('awareness')).toMatchObject({ participants: [seen] }), PATIENCE);
});

it('what was done without a connection comes after it, beside what others did meanwhile', async () => {
  const [here, there] = await Promise.all([join(mina), join(jun)]);
  await cloud.fault({ path: '/api/collaboration', effect: 'refuse' });
  here.edit({ type: 'nodes.add', nodes: [node('rug')] });
  there.edit({ type: 'nodes.add', nodes: [node('vase')] });
  await cloud.clearFaults();
  await vi.waitFor(() => expect(here.nodes()).toEqual(there.nodes()), PATIENCE);
  expect(here.nodes()).toEqual(expect.arrayContaining(['rug@0', 'vase@0']));
});

it('a renewed token goes on with the same board, and another account ends it', async () => {
  const here = await join(mina);
  const renewed = await signInAs(cloud, 'mina@example.com');
  here.held.access_token = renewed.access_token;
  await vi.waitFor(
    () => expect(here.events).toContainEqual(expect.objectContaining({ reason: 'token_refreshed' })),
    PATIENCE,
  );
  here.edit({ type: 'nodes.add', nodes: [node('desk')] });
  await vi.waitFor(() => expect(here.last('sync')).toMatchObject({ status: 'saved', durableSequence: 1 }), PATIENCE);
  here.account.usable = false;
  const paused = { status: 'closed', reason: 'board_collaboration_session_unavailable' };
  await vi.waitFor(() => expect(here.last('status')).toMatchObject(paused), PATIENCE);
  expect(await here.leave()).toMatchObject({ success: true, status: 'already_closed' });
});

it('whoever loses the right to a board is shown out, and does not come in again', async () => {
  const there = await join(jun);
  await share('revoked');
  const closed = { status: 'closed', reason: 'collaboration-access-changed' };
  await vi.waitFor(() => expect(there.last('status')).toMatchObject(closed), PATIENCE);
  await expect(join(jun)).rejects.toThrow('collaboration-access-denied');
  await share('active');
});

it('a window holds three boards at most, and hears of a new list of boards', async () => {
  const here = await join(mina);
  const others = ['b', 'c', 'd'].map((boardId) =>
    here.service.connect({ ...here.identity, boardId, connectionId: randomUUID(), sessionKey: 'k' }, here.window),
  );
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
  const names = () =>
    here.events.flatMap((event) => ('canvases' in event ? (event.canvases as { name: string }[]) : []));
  await vi.waitFor(() => expect(names().map(({ name }) => name)).toEqual(['House', 'Kitchen']), PATIENCE);
});

it('edits that only break together are mended for everybody', async () => {
  const [here, there] = await Promise.all([join(mina), join(jun)]);
  here.edit({ type: 'nodes.add', nodes: [node('a'), node('b')] });
  await vi.waitFor(() => expect(there.nodes()).toEqual(here.nodes()), PATIENCE);
  here.edit({ type: 'nodes.remove', ids: ['a'] });
  there.edit({ type: 'edges.add', edges: [{ id: 'tie', source: 'a', target: 'b' }] });
  await vi.waitFor(() => expect(here.nodes()).toEqual(there.nodes()), PATIENCE);
  here.edit({ type: 'nodes.add', nodes: [node('after')] });
  await vi.waitFor(() => expect(there.nodes()).toContain('after@0'), PATIENCE);
  expect(Y.encodeStateAsUpdate(new Y.Doc())).toHaveLength(2);
});

/** What a window keeps on its computer, which outlives it. */
function createDisk(): UnsentEdits {
  const edits = new Map<string, UnsentEdit>();
  let document: LiveDocument | null = null;
  return {
    stage: async (edit) => void edits.set(edit.operationId, edit),
    pending: async () => [...edits.values()],
    async confirm(ids) {
      for (const id of ids) edits.delete(id);
    },
    async keepDocument(next) {
      document = next;
    },
    readDocument: async () => document,
  };
}

/** A window of Mina's program, with the page's own side of the board. */
async function openWindow({ service }: Awaited<ReturnType<typeof join>>, id: number, unsent: UnsentEdits) {
  const hear: ((event: object, payload: never) => void)[] = [];
  const window = {
    id,
    destroyed: false,
    once: () => () => {},
    send: (_channel: string, payload: never) => {
      for (const listener of hear) queueMicrotask(() => window.destroyed || listener({}, payload));
    },
  };
  const operations: Record<string, (input: unknown, sender: never) => unknown> = {
    'board-collaboration:connect': service.connect,
    'board-collaboration:apply-update': service.applyUpdate,
    'board-collaboration:disconnect': service.disconnect,
  };
  const controller = createBoardCollaborationController({
    place: { userId: mina.user.id, boardId: BOARD, canvasId: CANVAS },
    unsent,
    invoke: (async (channel: string, input: unknown) => operations[channel]?.(input, window as never)) as never,
    onEvent: ((_channel: string, listener: (typeof hear)[number]) => {
      hear.push(listener);
      return () => hear.splice(0);
    }) as never,
    send: () => {},
  });
  await controller.open();
  const backEnd = createLiveBackEnd(controller);
  return {
    controller,
    texts: () => backEnd.content.nodes.map((held) => held.id),
    add: (name: string) =>
      backEnd.commit({
        boardId: BOARD,
        commands: [{ commandId: name, type: 'nodes.add', nodes: [node(name)] }],
      } as never),
    kill() {
      window.destroyed = true;
    },
  };
}

it('a window that was killed with edits on their way has them again, without a connection too', async () => {
  const [program, there] = await Promise.all([join(mina), join(jun)]);
  const disk = createDisk();
  const first = await openWindow(program, 2, disk);
  first.add('before');
  await vi.waitFor(() => expect(there.nodes()).toContain('before@0'), PATIENCE);
  await cloud.fault({ path: '/api/collaboration', effect: 'refuse' });
  await first.controller.dispose();
  const offline = await openWindow(program, 3, disk);
  expect(offline.texts()).toContain('before');
  offline.add('alone');
  await offline.controller.keepHere();
  offline.kill();
  there.edit({ type: 'nodes.add', nodes: [node('meanwhile')] });
  await cloud.clearFaults();
  const again = await openWindow(program, 4, disk);
  await vi.waitFor(() => expect(again.texts()).toEqual(expect.arrayContaining(['alone', 'meanwhile'])), PATIENCE);
  await vi.waitFor(() => expect(there.nodes()).toContain('alone@0'), PATIENCE);
  await again.controller.dispose();
});
