import * as fc from 'fast-check';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../../../../shared/board/collaboration/collaborationBinding.ts';
import { commitPlanningChange } from '../../../../../shared/board/collaboration/collaborationCommits.ts';
import { createBoardCollaborationDocument } from '../../../../../shared/board/collaboration/documentWriting.ts';
import { toBoardContent } from '../../../../../shared/board/content/storedForm.ts';
import type { PlainRecord } from '../../../../../shared/board/model.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, createConnectionRecord, ORIGINS } from '../connectionRecord.ts';
import { createProjectLinks } from './projectLink.ts';

const BOARD_ID = 'board_1';
const TASKS = ['demolition', 'painting'] as const;
const SHARED_TASK = 'floor';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A document on the server, which passes every update on to the other computers. */
function createServer(number: number) {
  const content = toBoardContent({ planning: { ganttTasks: [...TASKS, SHARED_TASK].map((id) => ({ id, days: 0 })) } });
  const documentId = `board_collab_3f2c8a52-8d5e-4b1a-9c3d-00000000000${number}`;
  const document = createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content });
  const inboxes = new Set<Uint8Array[]>();
  function join(record: ConnectionRecord) {
    const outbox: Uint8Array[] = [];
    const inbox: Uint8Array[] = [];
    inboxes.add(inbox);
    const origin = {};
    Object.assign(record, { authorizedScope: 'read-write', ready: true, readyGeneration: 0, transportReady: true });
    record.providerRemoteOrigin = origin;
    Y.applyUpdate(record.doc, Y.encodeStateAsUpdate(document), origin);
    record.doc.on('update', (update: Uint8Array, from: unknown) => from !== origin && outbox.push(update));
    const send = (update: Uint8Array) => {
      Y.applyUpdate(document, update);
      for (const other of inboxes) if (other !== inbox) other.push(update);
    };
    return {
      exchange(): boolean {
        if (!record.transportReady) return false;
        const [sent, received] = [outbox.shift(), inbox.shift()];
        if (sent) send(sent);
        if (received) Y.applyUpdate(record.doc, received, origin);
        return Boolean(sent ?? received);
      },
      isBusy: () => outbox.length > 0,
      reconnect(): boolean {
        if (record.transportReady) return false;
        inbox.length = 0;
        Y.applyUpdate(record.doc, Y.encodeStateAsUpdate(document, Y.encodeStateVector(record.doc)), origin);
        outbox.length = 0;
        send(Y.encodeStateAsUpdate(record.doc, Y.encodeStateVector(document)));
        record.transportReady = true;
        return true;
      },
      leave: () => inboxes.delete(inbox),
    };
  }
  return { document, join };
}

type Server = ReturnType<typeof createServer>;

/** Yjs decides by these ids which of two simultaneous values it keeps. Fixed ids make failures repeatable. */
type NextClientId = () => number;

function createClientIds(seed: number): NextClientId {
  let last = seed;
  return () => {
    last = (Math.imul(last, 1_664_525) + 1_013_904_223) >>> 0;
    return last;
  };
}

/** The connection of the main process to both documents. */
async function connect(board: Server, project: Server, nextClientId: NextClientId) {
  const origin = { boardId: BOARD_ID, kind: 'board', projectLinkState: 'pending', documentName: '' };
  const record = createConnectionRecord(origin as unknown as ConnectionRecord);
  record.doc.clientID = nextClientId();
  const boardLine = board.join(record);
  let link = record;
  let projectLine = boardLine;
  const links = createProjectLinks({
    emitDurableSyncIfReady: () => false,
    scheduleRevalidation() {},
    isAccountContextCurrent: () => true,
    sendEvent: () => true,
    async startProvider(opened: ConnectionRecord) {
      link = opened;
      link.doc.clientID = nextClientId();
      projectLine = project.join(link);
    },
  } as unknown as ConnectionParts);
  await links.connectProjectLink(record);
  const toWindow: Uint8Array[] = [];
  record.doc.on('update', (update: Uint8Array, from: unknown) => {
    if (from !== ORIGINS.window && record.transportReady) toWindow.push(update);
  });
  return {
    record,
    toWindow,
    boardLine,
    projectLine,
    isBusy: () => boardLine.isBusy() || projectLine.isBusy() || record.pendingPlanningKeys.size > 0,
    lose: () => void Object.assign(record, { transportReady: false }),
    loseProject: () => void Object.assign(link, { transportReady: false }),
    restore: () => boardLine.reconnect(),
    restoreProject(): void {
      if (projectLine.reconnect()) links.handleLinkEvent(link, { type: 'status', status: 'connected' });
    },
    close(): void {
      record.closed = true;
      for (const release of record.releases) release();
      for (const line of [boardLine, projectLine]) line.leave();
    },
  };
}

/** Does what the window and the main process of one person do, step by step. */
async function openComputer(board: Server, project: Server, name: string, nextClientId: NextClientId) {
  let main: Awaited<ReturnType<typeof connect>> | null = await connect(board, project, nextClientId);
  let toMain: Uint8Array[] = [];
  const binding = createCollaborationBinding({ boardId: BOARD_ID, state: Y.encodeStateAsUpdate(main.record.doc) });
  binding.doc.on('update', (update: Uint8Array, from: unknown) => from !== REMOTE_ORIGIN && toMain.push(update));
  binding.doc.clientID = nextClientId();
  binding.validationDoc.clientID = nextClientId();
  let addedCount = 0;
  let added: string[] = [];
  const tasks = () => binding.snapshot.planning.ganttTasks as PlainRecord[];
  const own = { id: name, days: 0 };
  const plan = (ganttTasks: PlainRecord[]) => void commitPlanningChange(binding, { ganttTasks });
  const change = (id: string, fields: PlainRecord) =>
    plan(tasks().map((task) => (task.id === id ? { ...task, ...fields } : task)));

  function installState(state: Uint8Array): void {
    applyRemoteUpdate(binding, Y.diffUpdate(state, Y.encodeStateVector(binding.doc)), { isReconnected: true });
  }

  const computer = {
    tasks,
    own,
    added: () => added,
    add(): void {
      addedCount += 1;
      const id = `${name}-${addedCount}`;
      // Also add tasks between others, as subtasks are.
      plan(tasks().toSpliced(addedCount % (tasks().length + 1), 0, { id, days: 0 }));
      added.push(id);
    },
    remove(): void {
      const [id] = added;
      added = added.slice(1);
      plan(tasks().filter((task) => task.id !== id));
    },
    edit(): void {
      own.days += 1;
      change(name, own);
      change(SHARED_TASK, { [name]: own.days });
    },
    reorder: () => plan([...tasks().slice(1), ...tasks().slice(0, 1)]),
    exchangeWindow(): boolean {
      if (!main?.record.transportReady) return false;
      const [received, sent] = [main.toWindow.shift(), toMain.shift()];
      if (received) applyRemoteUpdate(binding, received);
      if (sent) Y.applyUpdate(main.record.doc, sent, ORIGINS.window);
      return Boolean(received ?? sent);
    },
    exchangeBoard: () => main?.boardLine.exchange() ?? false,
    exchangeProject: () => main?.projectLine.exchange() ?? false,
    /** Returns true if there was something to exchange. */
    exchange: () => [computer.exchangeWindow(), computer.exchangeBoard(), computer.exchangeProject()].includes(true),
    /** Lets the delayed copies between the two documents happen. */
    wait: () => void vi.advanceTimersByTime(400),
    lose: () => main?.lose(),
    loseProject: () => main?.loseProject(),
    restoreProject: () => main?.restoreProject(),
    restore(): void {
      if (main?.restore()) installState(Y.encodeStateAsUpdate(main.record.doc));
    },
    /** Without an outage, the last edits are sent first. */
    close(): void {
      let isExchanging = main?.record.transportReady;
      while (isExchanging && (toMain.length > 0 || main?.isBusy())) isExchanging = computer.exchange();
      main?.close();
      main = null;
    },
    async open(): Promise<void> {
      if (main) return;
      main = await connect(board, project, nextClientId);
      const state = Y.encodeStateAsUpdate(main.record.doc);
      installState(state);
      toMain = [Y.encodeStateAsUpdate(binding.doc, Y.encodeStateVectorFromUpdate(state))];
    },
  };
  return computer;
}

type Computer = Awaited<ReturnType<typeof openComputer>>;
type Step = readonly [person: number, action: Exclude<keyof Computer, 'tasks' | 'own' | 'added'>];

const PLACES = [
  ['the same board', 1],
  ['two boards', 2],
] as const;

/** Both people must see all their tasks in the end, and the project must have them. */
async function expectAllKept(boardCount: number, steps: readonly Step[], seed: number): Promise<void> {
  const nextClientId = createClientIds(seed);
  const [project, ...boards] = [createServer(1), createServer(2), createServer(3)];
  const computers = await Promise.all(
    TASKS.map((id, index) => openComputer(boards[index % boardCount]!, project, id, nextClientId)),
  );
  for (const [index, name] of steps) {
    await computers[index]![name]();
  }
  for (const computer of computers) {
    computer.restore();
    computer.restoreProject();
    await computer.open();
  }
  // Let everything arrive. This must come to an end.
  for (let round = 0, isBusy = true; isBusy; round += 1) {
    expect(round).toBeLessThan(500);
    isBusy = computers.map((computer) => computer.exchange()).includes(true) || vi.getTimerCount() > 0;
    vi.advanceTimersByTime(50);
  }
  const tasks = project.document.getMap('boardPlanning').get('ganttTasks') as PlainRecord[];
  const added = computers.flatMap((computer) => computer.added()).map((id) => ({ id, days: 0 }));
  const edited = computers.filter(({ own }) => own.days > 0).map(({ own }) => [own.id, own.days]);
  const shared = { id: SHARED_TASK, days: 0, ...Object.fromEntries(edited) };
  const byId = (list: readonly PlainRecord[]) => new Map(list.map((task) => [task.id, task]));
  expect(byId(tasks)).toEqual(byId([...computers.map(({ own }) => own), shared, ...added]));
  for (const computer of computers) expect(computer.tasks()).toEqual(tasks);
}

test.each(PLACES)('keeps what two people plan at the same time on %s', async (_place, boardCount) => {
  const edits = ['add', 'remove', 'edit', 'reorder'] as const;
  const outages = ['lose', 'restore', 'loseProject', 'restoreProject', 'close', 'open'] as const;
  const exchanges = ['exchange', 'exchangeWindow', 'exchangeBoard', 'exchangeProject', 'wait'] as const;
  const action = fc.oneof(fc.constantFrom(...edits), fc.constantFrom(...outages), fc.constantFrom(...exchanges));
  const steps = fc.array(fc.tuple(fc.nat(1), action), { minLength: 10, maxLength: 60 });
  await fc.assert(
    fc.asyncProperty(steps, fc.nat(), (each, seed) => expectAllKept(boardCount, each, seed)),
    { numRuns: 100, seed: 1 },
  );
});

test.each<[string, Step[]]>([
  [
    'while a task has reached the board, but not the project',
    [
      ...([
        [1, 'add'],
        [1, 'exchangeWindow'],
        [1, 'exchangeBoard'],
      ] as const),
      ...([
        [0, 'add'],
        [0, 'add'],
        [1, 'add'],
        [1, 'add'],
        [0, 'close'],
        [1, 'lose'],
      ] as const),
    ],
  ],
  [
    'and one of them leaves',
    [
      [0, 'add'],
      [0, 'exchange'],
      [1, 'add'],
      [0, 'add'],
      [0, 'close'],
    ],
  ],
  [
    'and one edits a task again before the board has the first edit',
    [
      [0, 'edit'],
      [0, 'exchangeWindow'],
      [0, 'exchangeProject'],
      [0, 'edit'],
      [0, 'lose'],
      [0, 'close'],
    ],
  ],
  [
    'and one returns with a new task while the other edits',
    [
      [1, 'lose'],
      [0, 'edit'],
      [0, 'exchange'],
      [1, 'add'],
      [0, 'edit'],
    ],
  ],
])('keeps everything if two people plan at the same time, %s', async (_case, steps) => {
  for (let seed = 0; seed < 10; seed += 1) {
    for (const [, boardCount] of PLACES) await expectAllKept(boardCount, steps, seed);
  }
});
