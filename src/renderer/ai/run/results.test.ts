// @vitest-environment node
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BoardContent, BoardNode } from '../../../shared/board/model.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { cancelAddition, startAddition } from '../../board/clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { createJobs } from './jobs.ts';
import { createResults, type WaitingBoard } from './results.ts';
import { completedJobOf, newWaitingNode } from './waitingNode.ts';

const IDS = { jobId: 'job', tempTaskId: 'task_1' };
const generation = { tool: 'create', settings: { prompt: 'a red chair' }, source: null };
const rect = { x: 100, y: 100, width: 360, height: 360 };
/**
 * The placeholder is a square of 360 at (100, 100). The sizes and positions expected below follow
 * from it.
 */
const waiting = newWaitingNode({ ...IDS, ownerUserId: 'u', generation, rect });
const wall = { id: 'wall', type: 'textNode', position: { x: 0, y: 0 }, data: {} };
/**
 * Ends at the placeholder, to show that an edge moves to the result when the node it points to is
 * replaced.
 */
const tied = { id: 'edge', source: 'wall', target: waiting.id, type: 'dashed' };

beforeEach(() => setCurrentAccount({ userId: 'u', sessionIncarnation: 1 }));
afterEach(() => setCurrentAccount({ userId: null, sessionIncarnation: 0 }));

const boardWith = (body: Partial<BoardContent>) =>
  createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body }) });

/**
 * A board that stays open and counts as saved at once, for tests that don't reopen it.
 * `openWindow` builds targets that can become outdated.
 */
function targetOn(board: ReturnType<typeof boardWith>, { isShared }: Pick<WaitingBoard, 'isShared'>): WaitingBoard {
  const target: WaitingBoard = {
    board,
    isShared,
    edit: (edits, undo) => board.edit(edits, undo).ok,
    isOpen: () => true,
    current: () => target,
    saved: async () => true,
  };
  return target;
}

/**
 * Simulates a window with an open board, and a main process with these jobs. The board can be reopened at one of the
 * steps.
 */
async function openWindow(
  body: Partial<BoardContent>,
  listed: Partial<RendererJob>[],
  reopenedWhile = '',
  ackFailures: string[] = [],
) {
  // Used up by the first request that neither lists nor acknowledges jobs. A proof is thus refused
  // once before it is given, so a result that is acknowledged with a proof has also got past a
  // refusal.
  const refusals = [{ success: false, reason: 'materialization_main_durable_authority_missing' }];
  const invoke = vi.fn(async (channel: string, _argument?: unknown) => {
    if (channel === 'job:list') return listed;
    if (channel === 'job:update-lifecycle') {
      // Taken from the end of the list. Once it is empty, acknowledgements succeed.
      const reason = ackFailures.pop();
      return reason ? { success: false, reason } : { success: true };
    }
    return refusals.pop() ?? { success: true, materializationProofToken: 'proof' };
  });
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
  let board = boardWith(body);
  const first = board;
  const reach = (step: string) => {
    // The board is reopened once at most: after that, `board` is no longer `first`, and later
    // steps pass through.
    if (step !== reopenedWhile || board !== first) return;
    // The new board starts with what the old one contains at this step. Later edits of the old
    // board don't reach it.
    board = boardWith(first.store.getState().content);
    board.store.subscribe(settle);
    // Reopening changes neither store, so nothing else would start the handling on the new board.
    // `settle` is declared further down, but this function first runs after that.
    settle();
  };
  const targetOf = (shown: typeof board): WaitingBoard => ({
    board: shown,
    isShared: false,
    edit: (edits, undo) => shown.edit(edits, undo).ok,
    // A target keeps the board it was made for. After a reopening, the old target reports that it
    // is closed, and its `current` leads to the new board.
    isOpen: () => shown === board,
    current: () => targetOf(board),
    // Reopens the board before answering, so the old target resolves with false, like
    // `waitUntilSaved` does for a closed session that was not saved.
    async saved() {
      reach('saving');
      return shown === board;
    },
  });
  const measure = async () => {
    reach('measuring');
    return { width: 1536, height: 1024 };
  };
  const results = createResults({ jobs, measure, invoke: invoke as unknown as InvokeMain, wait: async () => {} });
  const settle = () => results.settle(targetOf(board));
  board.store.subscribe(settle);
  // Subscribed before the list is read, so that the arrival of the jobs starts their handling.
  jobs.store.subscribe(settle);
  await jobs.readList();
  // A job leaves the store when it is forgotten, so an empty store means that all listed jobs have
  // been dealt with.
  await vi.waitFor(() => expect(jobs.store.getState().jobs.size).toBe(0));
  // Contains the refused acknowledgements too, so its length is the number of attempts.
  const acknowledged = invoke.mock.calls.flatMap(([channel, argument]) =>
    channel === 'job:update-lifecycle' ? [argument] : [],
  );
  return { board, content: () => board.store.getState().content, acknowledged };
}

const job = { id: 'job', ownerUserId: 'u', resultAssetId: 'chair', meta: { taskId: 'task' } };
const success = { ...job, status: 'success' };

// The picture is 1536 × 1024, which is 3:2, so a width of 360 gives a height of 240. After nine
// failures the result is expected in the square of the placeholder: it must not wait for a tenth
// try.
test.each([
  [1, { width: 360, height: 240 }],
  [9, { width: 360, height: 360 }],
])('gives the result its shape although its picture can’t be read %i times', async (count, style) => {
  const board = boardWith({ nodes: [waiting] });
  const invoke = vi.fn(async (channel: string) => (channel === 'job:list' ? [success] : { success: true }));
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
  await jobs.readList();
  const measure = vi.fn(async () => ({ width: 1536, height: 1024 }));
  // Queues the failures. Once they are used up, `measure` returns the real size again.
  for (let failure = 0; failure < count; failure += 1) measure.mockRejectedValueOnce(new Error('offline'));
  const results = createResults({ jobs, measure, invoke: invoke as unknown as InvokeMain, wait: async () => {} });
  results.settle(targetOn(board, { isShared: false }));
  await vi.waitFor(() => expect(board.store.getState().content.nodes).toMatchObject([{ id: 'media_job', style }]));
});

test('replaces the placeholder with the result once, as one undo step', async () => {
  const first = await openWindow({ nodes: [wall, waiting], edges: [tied] }, [success]);
  // The result takes the position of the placeholder in the list, behind the wall.
  const [, picture] = first.content().nodes as [BoardNode, BoardNode];
  // The height shrinks from 360 to 240 and the result is centred in the old square, so y moves
  // from 100 by half of the difference, 60, to 160.
  expect(picture).toMatchObject({ id: 'media_job', style: { width: 360, height: 240 }, position: { x: 100, y: 160 } });
  expect(picture.data).toMatchObject({ isGhost: false, assetId: 'chair', width: 1536, generation: { tool: 'create' } });
  expect(first.content().edges).toMatchObject([{ source: 'wall', target: 'media_job', type: 'dashed' }]);
  expect(first.acknowledged).toEqual([
    { expectedUserId: 'u', jobId: 'job', ack: true, materializationProofToken: 'proof' },
  ]);

  // The window has crashed before the main process could remove the job.
  const second = await openWindow(first.content(), [success]);
  // The board already contains the result of the listed job, so the job is only acknowledged again
  // and no second node is added.
  expect(second.content()).toEqual(first.content());
  expect(second.acknowledged).toHaveLength(1);

  first.board.undo();
  // One undo removes the result and must not bring back the placeholder, whose job has ended.
  expect(first.content().nodes.map(({ id }) => id)).toEqual(['wall']);
  first.board.redo();
  // The restored node still names its job, so it is recognised as the result after a redo as well.
  expect(completedJobOf(first.content().nodes[1] as BoardNode)).toBe('job');
});

test('lets the user redo what was undone before the result arrived, and cancel a newer run after it', async () => {
  const board = boardWith({ nodes: [wall, waiting] });
  startAddition(board, { merge: 'job' });
  const newer = startAddition(board);
  // Edited and undone before the result arrives, so that there is a step to redo.
  board.edit([{ type: 'nodes.patch', patches: [{ id: 'wall', set: { data: { textHtml: 'Oak' } } }] }]);
  board.undo();
  const invoke = (async (channel: string) => (channel === 'job:list' ? [success] : { success: true })) as InvokeMain;
  const jobs = createJobs({ invoke, onEvent: () => () => {} });
  await jobs.readList();
  createResults({ jobs, measure: async () => null, invoke }).settle(targetOn(board, { isShared: false }));
  const nodes = () => board.store.getState().content.nodes;
  await vi.waitFor(() => expect(nodes()[1]?.id).toBe('media_job'));
  // Cancelling affects the newer addition. Both nodes remain, so the result that has arrived is
  // not removed with it.
  expect([cancelAddition(board), newer.isCanceled(), nodes().length]).toEqual([true, true, 2]);
  // Adding the result must not have cleared the step that was undone earlier.
  board.redo();
  expect(nodes()[0]?.data).toEqual({ textHtml: 'Oak' });
});

test('fits a result with another aspect ratio into its placeholder', async () => {
  // The placeholder is 360 × 120, so the height is the limit: 120 × 1.5 gives a width of 180.
  // Centred, x moves from 100 by (360 − 180) / 2 to 190, and y stays at 100.
  const flat = newWaitingNode({ ...IDS, ownerUserId: 'u', generation, rect: { ...rect, height: 120 } });
  const { content } = await openWindow({ nodes: [flat] }, [success]);
  expect(content().nodes).toMatchObject([{ style: { width: 180, height: 120 }, position: { x: 190, y: 100 } }]);
});

test.each(['measuring', 'saving'])('places the result on a board that was reopened while %s', async (step) => {
  const { content, acknowledged } = await openWindow({ nodes: [waiting] }, [success], step);
  expect(content().nodes).toMatchObject([{ id: 'media_job' }]);
  expect(acknowledged).toMatchObject([{ materializationProofToken: 'proof' }]);
});

test('acknowledges a result again if the server could not be reached', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const failures = ['paid_ai_server_timeout', 'paid_ai_server_timeout'];
  const { content, acknowledged } = await openWindow({ nodes: [waiting] }, [success], '', failures);
  expect(content().nodes).toMatchObject([{ id: 'media_job' }]);
  // Two attempts that time out and a third that succeeds.
  expect(acknowledged).toHaveLength(3);
});

test('acknowledges a result after a long time without a connection', async () => {
  // The spy of an earlier test may still be in place with its calls. They would spoil the count of
  // warnings below.
  const warn = vi.spyOn(console, 'warn').mockReset();
  warn.mockImplementation(() => {});
  // Read again at each request, so that a new value restores the connection for the same jobs and
  // results.
  let answer: object = { success: false, reason: 'network_unavailable' };
  const invoke = (async (channel: string) => (channel === 'job:list' ? [success] : answer)) as InvokeMain;
  const jobs = createJobs({ invoke, onEvent: () => () => {} });
  await jobs.readList();
  const target = targetOn(boardWith({ nodes: [waiting] }), { isShared: false });
  const results = createResults({ jobs, measure: async () => null, invoke, wait: async () => {} });
  results.settle(target);
  // The connection must stay down until the attempts have ended. Otherwise a normal retry would
  // succeed, and `allowRetries` would not be tested.
  await vi.waitFor(() => expect(warn).toHaveBeenCalledTimes(5));
  answer = { success: true, materializationProofToken: 'proof' };
  results.allowRetries();
  results.settle(target);
  await vi.waitFor(() => expect(jobs.store.getState().jobs.size).toBe(0));
});

// A failed job keeps its placeholder, which gets the error as `failure`. A cancelled job removes
// it.
test.each([
  ['failed', { error: 'no credit left' }, [{ ...waiting, data: { ...waiting.data, failure: 'no credit left' } }]],
  ['cancelled', {}, []],
])('saves the end of a %s job on the board and acknowledges it', async (status, facts, nodes) => {
  const { content, acknowledged } = await openWindow({ nodes: [waiting] }, [{ ...job, ...facts, status }]);
  expect(content().nodes).toEqual(nodes);
  // There is no result, so neither a proof nor `discarded` is sent.
  expect(acknowledged).toEqual([{ expectedUserId: 'u', jobId: 'job', ack: true }]);
});

test('acknowledges a result whose placeholder was deleted', async () => {
  // The job names this board and the task of the placeholder, but the board has no such node. This
  // is how a deletion looks.
  const deleted = { ...success, boardId: 'b', tempTaskId: waiting.data.taskId as string };
  const { acknowledged, content } = await openWindow({ nodes: [wall] }, [deleted]);
  // Without a node there is nothing to prove, so the result is given up with `discarded`.
  expect(acknowledged).toEqual([{ expectedUserId: 'u', jobId: 'job', ack: true, discarded: true }]);
  expect(content().nodes).toEqual([wall]);
});

// The answer to the acknowledgement tells the cases apart. If the server accepts it, the loss is
// reported. If it still expects the result, the board may return, and a report would be wrong.
test.each([
  ['that the account can’t open any more', { success: true }, 1],
  ['in the trash, from which it can return', { success: false, reason: 'materialization_still_expected' }, 0],
])('reports a result whose board is one %s', async (_case, answer, reports) => {
  const lost = { ...success, boardId: 'b', tempTaskId: waiting.data.taskId };
  const invoke = vi.fn(async (channel: string) => (channel === 'job:list' ? [lost] : answer));
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
  const onBoardLost = vi.fn();
  const options = { jobs, measure: async () => null, invoke: invoke as unknown as InvokeMain, onBoardLost };
  const results = createResults(options);
  // The page still shows the last version, with the placeholder.
  const board = boardWith({ nodes: [waiting] });
  board.freeze();
  // Settles and discards after each change of the jobs, so repeated calls must not acknowledge or
  // report a job twice.
  jobs.store.subscribe(({ jobs: known }) => {
    results.settle(targetOn(board, { isShared: true }));
    for (const each of known.values()) results.discard(each);
  });
  await jobs.readList();
  // The test checks that nothing more happens, which can't be awaited. A few turns of the event
  // loop let the pending promises finish.
  for (let turn = 0; turn < 5; turn += 1) await new Promise(setImmediate);
  // Exactly one acknowledgement and no request for a proof, although the frozen board still shows
  // the placeholder.
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual(['job:list', 'job:update-lifecycle']);
  expect(onBoardLost).toHaveBeenCalledTimes(reports);
});

test('does not treat a result as placed if the main process refuses its completion', () => {
  const completion = { version: 1, jobId: 'job', tempTaskId: 'task', resultAssetId: 'asset' };
  const jobOf = (changes: object) =>
    completedJobOf({
      id: 'media_job',
      type: 'mediaNode',
      position: { x: 0, y: 0 },
      data: { isGhost: false, assetId: 'asset', materializationCompletion: { ...completion, ...changes } },
    });
  // Each change breaks the completion in one way, such as another version, an asset that differs
  // from the one of the node, or a field that doesn't belong there.
  const refused = [{ version: 2 }, { resultAssetId: 'other' }, { tempTaskId: '' }, { attempt: 1 }];
  expect([{}, ...refused].map(jobOf)).toEqual(['job', null, null, null, null]);
});

test('ends the progress of a team job when the user loses access, but keeps expecting its result', async () => {
  const boardId = 'teamboard_1';
  const invoke = vi.fn(async (channel: string) => (channel === 'job:list' ? [{ ...job, boardId }] : { success: true }));
  const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
  await jobs.readList();
  const results = createResults({ jobs, measure: async () => null, invoke: invoke as unknown as InvokeMain });
  // The second round discards a job that is already marked as failed, and must leave it like that.
  for (const _repeated of [1, 2]) {
    for (const known of jobs.store.getState().jobs.values()) results.discard(known);
    expect(jobs.get(job.id)).toMatchObject({ status: 'failed', error: 'team_ai_job_unavailable' });
  }
  // An acknowledgement would end the job on the server, but its result is still expected.
  expect(invoke.mock.calls.map(([channel]) => channel)).not.toContain('job:update-lifecycle');
});

// The open board has the id `b`. On a shared board, a job from another board must not fill the
// placeholder, even if the job id matches.
test.each([
  ['b', false],
  ['private', true],
] as const)(
  'on a shared board, the placeholder of a job from board "%s" keeps waiting: %s',
  async (boardId, isWaiting) => {
    const invoke = async (channel: string) => (channel === 'job:list' ? [{ ...success, boardId }] : { success: true });
    const jobs = createJobs({ invoke: invoke as unknown as InvokeMain, onEvent: () => () => {} });
    await jobs.readList();
    const board = boardWith({ nodes: [waiting] });
    const target = targetOn(board, { isShared: true });
    const results = createResults({ jobs, measure: async () => null, invoke: invoke as unknown as InvokeMain });
    results.settle(target);
    // In the second case the board doesn't change, so there is nothing to wait for. One turn is
    // enough, as the simulated answers resolve at once.
    await new Promise(setImmediate);
    expect(board.store.getState().content.nodes).toMatchObject([{ data: { isGhost: isWaiting } }]);
  },
);
