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

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A document on the server, which passes every update on to the other computers. */
function createServer(number: number) {
  const content = toBoardContent({ planning: { ganttTasks: TASKS.map((id) => ({ id, days: 0 })) } });
  const documentId = `board_collab_3f2c8a52-8d5e-4b1a-9c3d-00000000000${number}`;
  const document = createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content });
  const inboxes: Uint8Array[][] = [];
  function join(record: ConnectionRecord): () => boolean {
    const outbox: Uint8Array[] = [];
    const inbox: Uint8Array[] = [];
    inboxes.push(inbox);
    const origin = {};
    Object.assign(record, { authorizedScope: 'read-write', ready: true, readyGeneration: 0, transportReady: true });
    record.providerRemoteOrigin = origin;
    Y.applyUpdate(record.doc, Y.encodeStateAsUpdate(document), origin);
    record.doc.on('update', (update: Uint8Array, from: unknown) => from !== origin && outbox.push(update));
    return () => {
      const [sent, received] = [outbox.shift(), inbox.shift()];
      if (sent) {
        Y.applyUpdate(document, sent);
        for (const other of inboxes) if (other !== inbox) other.push(sent);
      }
      if (received) Y.applyUpdate(record.doc, received, origin);
      return Boolean(sent ?? received);
    };
  }
  return { document, join };
}

type Server = ReturnType<typeof createServer>;

async function openComputer(board: Server, project: Server, taskId: string) {
  const origin = { boardId: BOARD_ID, kind: 'board', projectLinkState: 'pending', documentName: '' };
  const record = createConnectionRecord(origin as unknown as ConnectionRecord);
  const exchangeBoard = board.join(record);
  let exchangeProject = () => false;
  const links = createProjectLinks({
    emitDurableSyncIfReady: () => false,
    scheduleRevalidation() {},
    isAccountContextCurrent: () => true,
    sendEvent: () => true,
    async startProvider(link: ConnectionRecord) {
      exchangeProject = project.join(link);
    },
  } as unknown as ConnectionParts);
  const isPlanningReplaced = await links.connectProjectLink(record);

  const binding = createCollaborationBinding({ boardId: BOARD_ID, state: Y.encodeStateAsUpdate(record.doc) });
  const toWindow: Uint8Array[] = [];
  const toMain: Uint8Array[] = [];
  record.doc.on('update', (update: Uint8Array, from: unknown) => from !== ORIGINS.window && toWindow.push(update));
  binding.doc.on('update', (update: Uint8Array, from: unknown) => from !== REMOTE_ORIGIN && toMain.push(update));
  const tasks = () => binding.snapshot.planning.ganttTasks as PlainRecord[];
  let days = 0;
  return {
    isPlanningReplaced,
    tasks,
    ownTask: () => ({ id: taskId, days }),
    edit() {
      days += 1;
      const ganttTasks = tasks().map((task) => (task.id === taskId ? { ...task, days } : task));
      commitPlanningChange(binding, { ganttTasks });
      return true;
    },
    exchangeBoard,
    exchangeProject: () => exchangeProject(),
    exchangeWindow() {
      const [received, sent] = [toWindow.shift(), toMain.shift()];
      if (received) applyRemoteUpdate(binding, received);
      if (sent) Y.applyUpdate(record.doc, sent, ORIGINS.window);
      return Boolean(received ?? sent);
    },
  };
}

test('reports that the planning of the project has replaced an edit that never reached it', async () => {
  const [board, project] = [createServer(1), createServer(3)];
  const first = await openComputer(board, project, 'painting');
  first.edit();
  first.exchangeWindow();
  // The program ends while only the connection of the project is lost.
  first.exchangeBoard();
  const restarted = await openComputer(board, project, 'painting');
  expect([first.isPlanningReplaced, restarted.isPlanningReplaced]).toEqual([false, true]);
});

test.each(['the same board', 'two boards'])('keeps what two people plan at the same time on %s', async (place) => {
  const steps = fc.constantFrom('edit', 'exchangeWindow', 'exchangeBoard', 'exchangeProject');
  const schedule = fc.array(fc.tuple(fc.nat(1), steps), { minLength: 10, maxLength: 80 });
  await fc.assert(
    fc.asyncProperty(schedule, async (actions) => {
      const [first, second, project] = [createServer(1), createServer(2), createServer(3)];
      const boards = [first, place === 'two boards' ? second : first];
      const computers = await Promise.all(TASKS.map((id, index) => openComputer(boards[index]!, project, id)));
      for (const [index, step] of actions) computers[index]![step]();
      // Let everything arrive. This must come to an end.
      for (let round = 0, isBusy = true; isBusy; round += 1) {
        expect(round).toBeLessThan(500);
        const exchanged = computers.flatMap((computer) =>
          (['exchangeWindow', 'exchangeBoard', 'exchangeProject'] as const).map((step) => computer[step]()),
        );
        isBusy = exchanged.includes(true) || vi.getTimerCount() > 0;
        vi.advanceTimersByTime(50);
      }
      const expected = computers.map((computer) => computer.ownTask());
      for (const computer of computers) expect(computer.tasks()).toEqual(expected);
      expect(project.document.getMap('boardPlanning').get('ganttTasks')).toEqual(expected);
    }),
    { numRuns: 60 },
  );
});
