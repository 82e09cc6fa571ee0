/*
 * Drives the controller against a Yjs document, `stored`, that plays the server's copy, and a fake
 * `invoke` that answers the connect channel with its state and other channels with an acceptance
 * or a refusal. Edits enter through the controller's binding, go out on timers, and are then
 * looked for in `stored`, on the test disk or in the controller's state. Where a test opens two
 * windows, they share one test disk, as two runs of the program on one computer would. The clock
 * is mostly faked, so retries and delays run only when a test advances it.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import * as Y from 'yjs';
import { createCollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import {
  commitCollaborationEnvelope,
  commitPlanningChange,
  mergeRowEdits,
} from '../../../shared/board/collaboration/collaborationCommits.ts';
import { documentTypes } from '../../../shared/board/collaboration/documentLayout.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { readPlanningLists, writePlanningLists } from '../../../shared/board/collaboration/planningDocument.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { board, node } from '../../../shared/board/testBoards.ts';
import { createBoardCollaborationController } from './boardCollaborationController.ts';
import { createConnectionSlots } from './connectionSlots.ts';
import { createLiveBody } from './liveBody.ts';
import { createTestDisk } from './testDisk.ts';

// For a full board, `onRefused` publishes the refusal and returns before `reconnectSoon`, so the
// connection stays installed and the edit stays pending.
it('does not reconnect when a board is full, and sends the refused edit again with the next one', async () => {
  vi.useFakeTimers();
  // Registered right away, so that a failed expectation can't leave the fake clock to the next
  // test.
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const stored = createBoardCollaborationDocument({ boardId: 'house', documentId, content: toBoardContent({}) });
  const state = Y.encodeStateAsUpdate(stored);
  const connected = { success: true, status: 'connected', documentId, state, scope: 'read-write', participants: [] };
  const refused = { success: false, status: 'invalid', error: 'board_collaboration_state_size_invalid' };
  // The second parameter is unused here, but its type lets the test read `update` from the
  // recorded calls.
  const invoke = vi.fn(async (channel: string, _input: { update: Uint8Array }) =>
    channel === 'board-collaboration:connect' ? connected : refused,
  );
  const controller = createBoardCollaborationController({
    place: { userId: 'mina', boardId: 'house', canvasId: 'cv1_house' },
    unsent: createTestDisk(),
    slots: createConnectionSlots(),
    invoke: invoke as never,
    onEvent: (() => () => {}) as never,
    send: () => {},
  });
  await controller.open();
  const body = createLiveBody(controller, true);
  const add = async (id: string) => {
    const node = { id, type: 'noteNode', position: { x: 0, y: 0 }, data: {} };
    const commands = [{ commandId: id, type: 'nodes.add' as const, nodes: [node] }];
    expect(commitCollaborationEnvelope(controller.binding, { boardId: 'house', commands })).toMatchObject({ ok: true });
    // A minute is longer than the longest reconnect delay of 10 seconds, so a reconnect that was
    // planned by mistake would show up among the calls.
    await vi.advanceTimersByTimeAsync(60_000);
  };
  await add('sofa');
  expect(body.state.getState()).toEqual({ status: 'refused', code: 'board_collaboration_state_size_invalid' });
  // Drops the calls of the opening and of the first edit, so that the checks below see only what
  // the second edit caused.
  invoke.mockClear();
  await add('lamp');
  expect(invoke.mock.calls.map(([channel]) => channel)).not.toContain('board-collaboration:connect');
  // `stored` has never received the sofa, because its update was refused. Yjs holds back changes
  // whose predecessors are missing, so both ids appear only if this one update carries both edits.
  Y.applyUpdate(stored, invoke.mock.calls[0]?.[1].update ?? new Uint8Array());
  expect(documentTypes(stored).collections.nodes.order.toArray()).toEqual(['sofa', 'lamp']);
});

// The edit goes from 1 day to 3, reaches the server, and is then overwritten there with 1. The
// second window has to find the edit on the shared disk and write it again.
it('writes edits of the schedule again that an outdated copy has replaced', async () => {
  const planned = (days: number) => ({ ganttTasks: [{ id: 'painting', days }] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const content = toBoardContent({ planning: planned(1) });
  const stored = createBoardCollaborationDocument({ boardId: 'house', documentId, content });
  const planning = documentTypes(stored).planning;
  // Read before any window opens, so it holds 1 day.
  const outdated = readPlanningLists(planning);
  const connected = { success: true, status: 'connected', documentId, scope: 'read-write', participants: [] };
  const unsent = createTestDisk();
  const openWindow = async () => {
    const controller = createBoardCollaborationController({
      place: { userId: 'mina', boardId: 'house', canvasId: 'cv1_house' },
      unsent,
      slots: createConnectionSlots(),
      invoke: (async (channel: string, { update }: { update: Uint8Array }) => {
        if (channel === 'board-collaboration:connect') return { ...connected, state: Y.encodeStateAsUpdate(stored) };
        // Closing also calls `invoke`, with an identity but no update.
        if (update) Y.applyUpdate(stored, update);
        // Accepted up to 1 but durable only up to 0, and `onEvent` never delivers a `sync` event,
        // so nothing confirms the edit as saved.
        return { success: true, status: 'accepted', acceptedSequence: 1, durableSequence: 0, pendingChanges: 1 };
      }) as never,
      onEvent: (() => () => {}) as never,
      send: () => {},
    });
    await controller.open();
    return controller;
  };
  const first = await openWindow();
  commitPlanningChange(first.binding, planned(3));
  // Faked only now, because the opening above ran in real time, while closing may wait 3 seconds
  // for a confirmation that never comes.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Not awaited here: the fake clock stands still until the next line advances it, so the wait in
  // `drain` could not end.
  const closing = first.dispose();
  await vi.advanceTimersByTimeAsync(10_000);
  await closing;
  vi.useRealTimers();
  expect(planning.toJSON()).toMatchObject(planned(3));
  // This is a newer change in Yjs terms. Applying the first window's update once more would change
  // nothing, since `stored` already contains it, so the edit has to be written anew.
  writePlanningLists(planning, outdated);

  const second = await openWindow();
  await second.saveLocally();
  expect([second.binding.snapshot.planning, planning.toJSON()]).toMatchObject([planned(3), planned(3)]);
});

// A lost connection is only a `status` event here: the controller keeps its identity and goes on
// sending, so the presence has to be repeated once the status is `connected` again.
it('hides the others while the connection is lost, and shows them the current presence afterwards', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const stored = createBoardCollaborationDocument({ boardId: 'house', documentId, content: toBoardContent({}) });
  const jun = { sessionId: 'jun', actorUserId: 'jun', cursor: { x: 1, y: 1 }, selection: [] };
  const answer = { success: true, documentId, state: Y.encodeStateAsUpdate(stored), scope: 'read-write' };
  const accepted = { success: true, status: 'unchanged', acceptedSequence: 0, durableSequence: 0, pendingChanges: 0 };
  // Replaced when the controller is created, since it subscribes before `open` is called.
  let hear: (event: object, payload: object) => void = () => {};
  let isOnline = true;
  let shown: unknown = null;
  const controller = createBoardCollaborationController({
    place: { userId: 'mina', boardId: 'house', canvasId: 'cv1_house' },
    unsent: createTestDisk(),
    slots: createConnectionSlots(),
    invoke: (async (channel: string) =>
      channel === 'board-collaboration:connect' ? { ...answer, participants: [jun] } : accepted) as never,
    onEvent: ((_channel: string, listener: typeof hear) => {
      hear = listener;
      return () => {};
    }) as never,
    send: ((_channel: string, { cursor }: { cursor: unknown }) => {
      // What is sent offline is lost, so `shown` keeps the last cursor that got through.
      if (isOnline) shown = cursor;
    }) as never,
  });
  await controller.open();
  // The session is read at each call, because the controller ignores events with another
  // connection id.
  const tell = (status: string) => hear({}, { connectionId: controller.ownSession(), type: 'status', status });
  expect(controller.state.getState().participants).toEqual([jun]);

  isOnline = false;
  tell('reconnecting');
  expect(controller.state.getState().participants).toEqual([]);
  // This cursor is dropped by `send` above. Nothing moves it again, so it can reach the others
  // only through `presence.repeat`.
  controller.showPresence({ cursor: { x: 7, y: 7 }, selection: [] });
  await vi.advanceTimersByTimeAsync(1_000);
  isOnline = true;
  tell('connected');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(shown).toEqual({ x: 7, y: 7 });
});

// After each second, the test rebuilds the board from the disk alone, as if the program had ended
// at that moment.
it('has every edit on this computer at any time, also while the copy of the board waits for a pause', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const stored = createBoardCollaborationDocument({ boardId: 'house', documentId, content: toBoardContent({}) });
  const connected = { success: true, documentId, state: Y.encodeStateAsUpdate(stored), scope: 'read-write' };
  const unsent = createTestDisk();
  let sequence = 0;
  const controller = createBoardCollaborationController({
    place: { userId: 'mina', boardId: 'house', canvasId: 'cv1_house' },
    unsent,
    slots: createConnectionSlots(),
    invoke: (async (channel: string) => {
      if (channel === 'board-collaboration:connect') return { ...connected, participants: [] };
      sequence += 1;
      // Each update is durable at once, so edits don't stay pending for want of a confirmation.
      const sequences = { acceptedSequence: sequence, durableSequence: sequence };
      return { success: true, status: 'unchanged', pendingChanges: 0, ...sequences };
    }) as never,
    onEvent: (() => () => {}) as never,
    send: () => {},
  });
  await controller.open();
  await vi.advanceTimersByTimeAsync(5_000);
  // Seconds 0 to 59 each bring an edit; the remaining 30 bring none, and the planning keeps 59.
  for (let second = 0; second < 90; second += 1) {
    // First without a pause, then with one.
    if (second < 60) commitPlanningChange(controller.binding, { second });
    await vi.advanceTimersByTimeAsync(1_000);
    const kept = await unsent.readDocument();
    const reopened = new Y.Doc();
    Y.applyUpdate(reopened, kept?.state ?? new Uint8Array());
    // The copy may already contain some of these updates. That does no harm, because applying a
    // Yjs update twice has no further effect.
    for (const { update } of await unsent.pending()) Y.applyUpdate(reopened, update);
    expect(documentTypes(reopened).planning.toJSON()).toMatchObject(controller.binding.snapshot.planning);
  }
  // The last comparison in the loop held as well, so the copy now contains every edit by itself.
  expect(await unsent.pending()).toEqual([]);
});

it('does not return a text that a colleague deleted after the program was closed right after the last edit', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
  const stored = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa') });
  const unsent = createTestDisk();
  // Shared by both windows, so the numbers continue to rise after the program is opened again.
  let sequence = 0;
  // Each window gets its own slots. The first one is never disposed and would otherwise keep its
  // slot.
  const openWindow = async () => {
    const controller = createBoardCollaborationController({
      place: { userId: 'mina', boardId: 'house', canvasId: 'cv1_house' },
      unsent,
      slots: createConnectionSlots(),
      invoke: (async (channel: string, { update }: { update?: Uint8Array }) => {
        const state = Y.encodeStateAsUpdate(stored);
        if (channel === 'board-collaboration:connect')
          return { success: true, documentId, scope: 'read-write', participants: [], state };
        if (update) Y.applyUpdate(stored, update);
        sequence += 1;
        const sequences = { acceptedSequence: sequence, durableSequence: sequence };
        return { success: true, status: 'unchanged', pendingChanges: 0, ...sequences };
      }) as never,
      onEvent: (() => () => {}) as never,
      send: () => {},
    });
    await controller.open();
    await vi.advanceTimersByTimeAsync(5_000);
    return controller;
  };
  const { binding } = await openWindow();
  mergeRowEdits(binding, { base: binding.snapshot, mine: written('red sofa') });
  await vi.advanceTimersByTimeAsync(5_000);
  // Ends the first window without `dispose`: whatever it had still planned, such as a later write
  // to the disk, no longer happens.
  vi.clearAllTimers();
  // Starts from a state that already contains "red sofa", so the deletion below is made with
  // knowledge of the last edit.
  const colleague = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(stored) });
  mergeRowEdits(colleague, { base: written('red sofa'), mine: board({}) });
  Y.applyUpdate(stored, Y.encodeStateAsUpdate(colleague.doc));

  // The disk is the one the first window left behind. Its content must not count as an edit newer
  // than the deletion, or the note would return.
  const reopened = await openWindow();
  expect(reopened.binding.snapshot.nodes).toEqual([]);
});
