// @vitest-environment node
import { expect, onTestFinished, test, vi } from 'vitest';
import type { RendererJob } from '../../../shared/channels/job.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { cancelAddition } from '../../board/clipboard/pendingAdditions.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard, type OpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';

/**
 * Vitest moves `vi.mock` above the imports, so its factory may only use variables that exist by
 * then. `vi.hoisted` creates them early enough. By default every submission succeeds, and a test
 * that needs another answer overrides a single call.
 */
const submitRun = vi.hoisted(() => vi.fn(async () => ({ success: true })));
/**
 * With false, undoing a run goes on to send `job:cancel`. The test that undoes a run before it was
 * sent overrides one call with true and expects no request.
 */
const withdrawUnsentRun = vi.hoisted(() => vi.fn(() => false));
vi.mock('./submitRun.ts', () => ({ submitRun, withdrawUnsentRun }));
/**
 * The tests read the options of a toast from these mocks, for example to click its action. The
 * mocks are shared by the whole file, so a test clears them before it waits for a new call or
 * counts calls.
 */
const { addToast, dismissToast } = vi.hoisted(() => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('../../ui/index.ts', () => ({ addToast, dismissToast }));

import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { placeUnseen } from '../board/places.ts';
import { changeToolState } from '../kit/page/toolState.ts';
import { registerDestination } from './destinations.ts';
import { aiJobs } from './jobs.ts';
import { retrySubmit, runAgain, startRun } from './runs.ts';
import { newWaitingNode, readWaiting } from './waitingNode.ts';
import { waitingViewOf } from './waitingView.ts';

// `startRun` must not depend on the local save alone. If it did, the `await` below would never
// end, and the test would run into its timeout.
test('submits a run whose placeholder only the server could save', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  // The two saves are separate promises. Here the local one stays pending forever, while the
  // remote one has already resolved with revision 2.
  const persist = () => ({
    // The storage of this computer is full, so the local save is repeated without end.
    savedLocally: new Promise<void>(() => {}),
    savedRemotely: Promise.resolve({ revision: 2, acceptedSequence: null }),
  });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {}, persist }) });
  const rect = { x: 0, y: 0, width: 360, height: 360 };
  const jobId = await startRun({
    tool: 'create',
    settings: { prompt: 'a red chair' },
    assets: {} as BoardAssets,
    destination: { kind: 'node', board, rect },
  });
  expect(submitRun).toHaveBeenCalledWith(expect.objectContaining({ jobId, boardId: 'b' }));
});

test('tells others on the board that a request was not sent, until it is sent again', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  const assets = {} as BoardAssets;
  // This answer has no `notAccepted`, unlike the refusals in the tests below. So the placeholder
  // stays on the board and can be sent again, whereas a new run that is refused loses its
  // placeholder. The cast is needed because the type of the mock only knows `success`.
  submitRun.mockResolvedValueOnce({ success: false, error: 'network_unavailable' } as never);
  await startRun({ tool: 'create', settings: { prompt: 'a train' }, assets, destination });
  // Reads the first node as the account `other` would see it, although the run belongs to `u`. The
  // result is undefined if the node is not a placeholder.
  const shownToOthers = () => {
    const waiting = board.store.getState().content.nodes.map(readWaiting)[0];
    return waiting && waitingViewOf(waiting, null, { userId: 'other', isMissing: false }).kind;
  };
  // `startRun` may resolve before the failed submission is recorded on the board, so the view has
  // to be polled.
  await vi.waitFor(() => expect(shownToOthers()).toBe('unsentOthers'));
  // The override above was used up by the first attempt, so this one gets the default answer and
  // succeeds.
  await retrySubmit({ board, assets }, board.store.getState().content.nodes[0]?.id ?? '');
  expect(shownToOthers()).toBe('others');
});

test('reports a refused run to its destination', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const fail = vi.fn(async () => {});
  // A destination of the kind `feature` is found by its name, so this must be registered before
  // the run starts. `place` is only here to complete the interface, because the refused run has no
  // result.
  registerDestination({ name: 'document', place: async () => 'placed', fail });
  const refusal = { success: false, error: 'insufficient_credits', notAccepted: true };
  submitRun.mockResolvedValueOnce(refusal);
  const target = { docId: 'd' };
  // With `boardId: null`, there is no placeholder that could show the error. The callback `fail`
  // is the only way for the destination to learn of it, and it gets back the `target` that was
  // passed here.
  await startRun({
    tool: 'imgEdit',
    settings: {},
    assets: {} as BoardAssets,
    destination: { kind: 'feature', name: 'document', target, boardId: null },
  });
  const job = expect.objectContaining({ status: 'failed', error: 'insufficient_credits' });
  await vi.waitFor(() => expect(fail).toHaveBeenCalledWith(expect.objectContaining({ job, target })));
});

test('shows why a run was refused unless its page shows the run', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const refusal = { success: false, error: 'insufficient_credits', notAccepted: true };
  // Each row has the address, whether the tool's state shows this run, and the expected number of
  // toasts. Only the first row has both the page of the tool and the run on it, so it needs no
  // toast. In the third row the state still names the run, but the user is looking at the board.
  for (const [hash, isShown, toasts] of [
    ['#/ai/create?board=b', true, 0],
    ['#/ai/create?board=b', false, 1],
    ['#/board?id=b', true, 1],
  ] as const) {
    addToast.mockClear();
    vi.stubGlobal('location', { hash });
    // Holds the answer back. The id of the job is only known once `startRun` has resolved, and the
    // state of the page must contain it before the refusal arrives.
    const answer = Promise.withResolvers<typeof refusal>();
    submitRun.mockReturnValueOnce(answer.promise);
    const jobId = await startRun({
      tool: 'create',
      settings: { prompt: `${hash} ${isShown}` },
      assets: {} as BoardAssets,
      destination: { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } },
    });
    const run = { kind: 'run', jobId: jobId ?? '', boardId: 'b', source: null } as const;
    changeToolState('create', { shown: isShown ? run : null });
    answer.resolve(refusal);
    // The refusal removes the placeholder. Waiting for this matters most in the row with 0 toasts,
    // which would otherwise pass before the refusal was handled at all.
    await vi.waitFor(() => expect(board.store.getState().content.nodes).toEqual([]));
    expect(addToast, `${hash} ${isShown}`).toHaveBeenCalledTimes(toasts);
  }
});

test('starts a run once for a double-click, and again for a later click', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  const click = (prompt: string) =>
    startRun({ tool: 'create', settings: { prompt }, assets: {} as BoardAssets, destination });
  // The clock is fixed, so the result doesn't depend on the speed of the computer. The same prompt
  // is ignored after 200 ms (10,000 to 10,200) but accepted after 800 ms (10,200 to 11,000). A
  // different prompt is accepted at once.
  const now = vi.spyOn(performance, 'now').mockReturnValue(10_000);
  // Restores the clock even if an expectation fails, because the other tests in this file need the
  // real one.
  onTestFinished(() => now.mockRestore());
  expect(await click('a lamp')).not.toBeNull();
  now.mockReturnValue(10_200);
  expect(await click('a lamp')).toBeNull();
  expect(await click('a vase')).not.toBeNull();
  now.mockReturnValue(11_000);
  expect(await click('a vase')).not.toBeNull();
  // One lamp and two vases. The ignored click must not leave a placeholder either.
  expect(board.store.getState().content.nodes).toHaveLength(3);
});

test('offers to repeat a refused run if that can help', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.stubGlobal('location', { hash: '#/board?id=b' });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  // Starts a run that is refused with this error, and returns the first action of its toast, or
  // undefined if it has none. The error is also part of the settings, so that the second run
  // differs from the first and doesn't count as a double-click.
  const refusedWith = async (error: string) => {
    addToast.mockClear();
    submitRun.mockResolvedValueOnce({ success: false, error, notAccepted: true } as { success: boolean });
    await startRun({ tool: 'erase', settings: { error }, assets: {} as BoardAssets, destination });
    await vi.waitFor(() => expect(addToast).toHaveBeenCalled());
    return addToast.mock.lastCall?.[0].actions?.[0];
  };
  // Sending the same request again can't help while the quota is used up, so the toast has no
  // action. Missing access may be granted in the meantime, so the next error offers one.
  expect(await refusedWith('generation_quota_exceeded')).toBeUndefined();
  const retry = await refusedWith('team_ai_access_denied');
  retry.onClick();
  // Both refused placeholders were removed, so the single node belongs to the repeated run, which
  // gets the default answer.
  await vi.waitFor(() => expect(board.store.getState().content.nodes).toHaveLength(1));
});

test('dismisses the offer to repeat a refused run when the user starts the same run again', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.stubGlobal('location', { hash: '#/board?id=b' });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  const click = (prompt: string) =>
    startRun({ tool: 'create', settings: { prompt }, assets: {} as BoardAssets, destination });
  addToast.mockClear();
  submitRun.mockResolvedValueOnce({ success: false, error: 'network_unavailable', notAccepted: true } as never);
  await click('a sofa');
  await vi.waitFor(() => expect(addToast).toHaveBeenCalled());
  // The toast is identified by its `replaceKey`, and the same key must reach `dismissToast` later.
  const offer = addToast.mock.lastCall?.[0].replaceKey;
  dismissToast.mockClear();
  // A run with other settings must leave the offer alone. Only the second sofa below makes it
  // obsolete.
  await click('a bench');
  expect(dismissToast).not.toHaveBeenCalledWith(offer);
  await click('a sofa');
  expect(dismissToast).toHaveBeenCalledWith(offer);
});

test('keeps a failed item with its settings if the next attempt is refused or undone', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.stubGlobal('location', { hash: '#/board?id=b' });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const ids = { jobId: 'job', tempTaskId: 'temp', ownerUserId: 'u' };
  const generation = { tool: 'create', settings: { prompt: 'a long description' }, source: null };
  const failed = newWaitingNode({ ...ids, generation, rect: { x: 0, y: 0, width: 360, height: 360 } });
  board.edit([{ type: 'nodes.add', nodes: [failed] }]);
  // The id comes last, so that it is the id of the node, whatever `readWaiting` returns.
  const shown = () => board.store.getState().content.nodes.map((node) => ({ ...readWaiting(node), id: node.id }));
  submitRun.mockResolvedValueOnce({ success: false, error: 'generation_quota_exceeded', notAccepted: true } as never);
  await runAgain({ board, assets: {} as BoardAssets }, failed.id);
  // The node keeps its id and its settings, and only the reason of the failure is that of the
  // latest attempt. A new run that is refused would be removed instead, and the long prompt would
  // be lost with it.
  const kept = [{ id: failed.id, generation, failure: 'generation_quota_exceeded' }];
  await vi.waitFor(() => expect(shown()).toMatchObject(kept));

  // Undoing the next attempt asks the main process to cancel the job, and this bridge answers that
  // request.
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => ({ success: true, cancelled: true }) });
  await runAgain({ board, assets: {} as BoardAssets }, failed.id);
  // While the attempt is running, the same node waits again without a failure. Undo then has to
  // bring the failure back instead of deleting the node.
  expect(shown()).toMatchObject([{ id: failed.id, generation, failure: null }]);
  expect(cancelAddition(board)).toBe(true);
  expect(shown()).toMatchObject(kept);
});

test('starts the failed item of a run again that its page repeats', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.stubGlobal('location', { hash: '#/ai/create' });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const nodes = () => board.store.getState().content.nodes;
  const generation = { tool: 'create', settings: { prompt: 'a long description' }, source: null };
  const rect = { x: 40, y: 0, width: 360, height: 360 };
  const waiting = newWaitingNode({ jobId: 'job', tempTaskId: 'temp', ownerUserId: 'u', generation, rect });
  const failed = { ...waiting, data: { ...waiting.data, failure: 'generation_failed' } };
  board.edit([{ type: 'nodes.add', nodes: [failed] }]);
  // Starts a run from the page of the tool while that page shows the job `failedJobId`. The state
  // must be set first, because nothing else tells the run which item it repeats.
  const run = async (failedJobId: string, isRepeated: boolean, prompt: string) => {
    const shown = { kind: 'run', jobId: failedJobId, boardId: 'b', source: null } as const;
    // Spreading `false` adds nothing, so `isRepeated` is absent rather than false for an ordinary
    // run.
    changeToolState('create', { shown: { ...shown, ...(isRepeated && { isRepeated }) } });
    const destination = placeUnseen(board, null, rect);
    return startRun({ tool: 'create', settings: { prompt }, assets: {} as BoardAssets, destination });
  };
  submitRun.mockResolvedValueOnce({ success: false, error: 'generation_quota_exceeded', notAccepted: true } as never);
  const refused = await run('job', true, 'first retry');
  const failure = 'generation_quota_exceeded';
  await vi.waitFor(() => expect(nodes()).toMatchObject([{ id: failed.id, data: { failure } }]));
  // The page still shows the failed job but doesn't repeat it, so this run gets a node of its own.
  // The next call differs in `isRepeated` and reuses the failed node, so the count stays at 2.
  await run(refused ?? '', false, 'another picture');
  expect(nodes()).toHaveLength(2);
  await run(refused ?? '', true, 'second retry');
  expect(nodes()).toHaveLength(2);
  // The node is now found by the id of the first retry, no longer by `job`. It keeps its id and
  // position, and its old failure must be gone, or the running attempt would look failed.
  expect(nodes()[0]).toMatchObject({ id: failed.id, position: failed.position });
  expect(nodes()[0]?.data).not.toHaveProperty('failure');
});

test.each([
  // Changes of a closed board are not saved, so the user would pay for a result that is nowhere.
  ['its board was closed', (board: OpenBoard) => board.close()],
  ['its frame was deleted', (board: OpenBoard) => void board.edit([{ type: 'nodes.remove', ids: ['room'] }])],
])('finds a new place when a refused run is repeated after %s', async (change, lose) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.stubGlobal('location', { hash: '#/home' });
  const room = { id: 'room', type: 'frameNode', position: { x: 0, y: 0 }, data: {} };
  const open = () =>
    createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes: [room] } }) });
  // The run starts on the first board. The second has the same id but a back end of its own, and
  // stands for the board that is opened when the run is repeated. It still has its frame in both
  // cases.
  const [board, reopened] = [open(), open()];
  const session = { board: reopened, assets: {} } as BoardSession;
  vi.spyOn(openBoards, 'open').mockResolvedValue({ ok: true, session });
  addToast.mockClear();
  submitRun.mockResolvedValueOnce({ success: false, error: 'team_ai_access_denied', notAccepted: true } as never);
  const rect = { x: 0, y: 0, width: 360, height: 360 };
  const destination = { kind: 'node', board, rect, parentId: 'room' } as const;
  // The settings contain the name of the case, so that the second case isn't taken for a
  // double-click on the first.
  await startRun({ tool: 'erase', settings: { change }, assets: {} as BoardAssets, destination });
  await vi.waitFor(() => expect(addToast).toHaveBeenCalled());
  // The board or frame must be lost between the refusal and the click. The offer still remembers
  // the old destination, which is no longer usable by then.
  lose(board);
  addToast.mock.lastCall?.[0].actions[0].onClick();
  // The frame `room` and the new placeholder. The run has to arrive here, not on the board where
  // it was first started.
  await vi.waitFor(() => expect(reopened.store.getState().content.nodes).toHaveLength(2));
});

test.each([
  ['is canceled', true],
  ['can’t be canceled any more', false],
])('lets undo remove a run that %s, but not the edit before', async (_case, cancelled) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const invoke = vi.fn(async () => ({ success: true, cancelled }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  // Lists a placeholder by the id of its job and other nodes by their own id, so the photo appears
  // as `photo`.
  const nodes = () => board.store.getState().content.nodes.map(({ id, data }) => data.jobId ?? id);
  board.edit([
    { type: 'nodes.add', nodes: [{ id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data: {} }] },
  ]);
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  const jobId = await startRun({ tool: 'create', settings: { cancelled }, assets: {} as BoardAssets, destination });
  expect(nodes()).toEqual(['photo', jobId]);

  expect(cancelAddition(board)).toBe(true);
  // The placeholder disappears at once, without waiting for the server. That is why both cases
  // expect the same board, whether or not the job could still be cancelled.
  expect(nodes()).toEqual(['photo']);
  await vi.waitFor(() => expect(invoke).toHaveBeenCalledWith('job:cancel', { expectedUserId: 'u', jobId }));
  // The photo is an older edit, but not a run. `cancelAddition` must return false for it and leave
  // it on the board.
  expect(cancelAddition(board)).toBe(false);
});

test('asks the server to cancel nothing if the run is undone before it was sent', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const invoke = vi.fn(async () => ({ success: false, cancelled: false, error: 'job_not_found' }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const destination = { kind: 'node', board, rect: { x: 0, y: 0, width: 360, height: 360 } } as const;
  // The background is removed in the window, which takes longer than the user.
  submitRun.mockReturnValueOnce(new Promise(() => {}));
  // The run is withdrawn before it was submitted, so the server doesn't know the job. A request to
  // cancel it could only fail with `job_not_found`.
  withdrawUnsentRun.mockReturnValueOnce(true);
  await startRun({ tool: 'cutOut', settings: {}, assets: {} as BoardAssets, destination });
  expect(cancelAddition(board)).toBe(true);
  expect(board.store.getState().content.nodes).toEqual([]);
  expect(invoke).not.toHaveBeenCalled();
});

test('does not let undo on the board cancel a run that was started elsewhere', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  // Unlike the plain destinations above, this one is for a run that the user doesn't start on the
  // board. The placeholder is still added there, but undo must not touch it, as the user may not
  // even have seen it.
  const destination = placeUnseen(board, null, { width: 360, height: 360 });
  await startRun({ tool: 'create', settings: { at: 'page' }, assets: {} as BoardAssets, destination });
  expect(board.store.getState().content.nodes).toHaveLength(1);
  expect(cancelAddition(board)).toBe(false);
});

test('lets undo cancel a new layer, whose result may then only be in the history', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const invoke = vi.fn(async () => ({ success: false, cancelled: false }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const photo = { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data: {} };
  // A minimal store that is already saved and never reports a change, so a run that waits for the
  // save can continue.
  const saving = { getState: () => ({ status: 'saved' }), subscribe: () => () => {} };
  const board = createOpenBoard({
    boardId: 'b',
    backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes: [photo] } }),
  });
  const session = { boardId: 'b', canvasId: 'c', board, saving } as unknown as BoardSession;
  vi.spyOn(openBoards, 'get').mockReturnValue(session);
  vi.spyOn(openBoards, 'all').mockReturnValue([session]);
  // A new layer belongs to an existing node. The run therefore adds no placeholder node, but a
  // field `aiRun_` with the id of the job in the data of the photo.
  const destination = { kind: 'feature', name: 'layer', target: {}, boardId: 'b', nodeId: 'photo' } as const;
  const data = () => board.store.getState().content.nodes[0]?.data;
  const jobId = await startRun({ tool: 'erase', settings: { at: 'photo' }, assets: {} as BoardAssets, destination });
  expect(data()).toHaveProperty(`aiRun_${jobId}`);

  expect(cancelAddition(board)).toBe(true);
  // Only the field of the run is removed, and the photo stays. This also happens if the server
  // answers that it couldn't cancel the job, as `invoke` does here.
  await vi.waitFor(() => expect(data()).toEqual({}));
  expect(invoke).toHaveBeenCalledWith('job:cancel', { expectedUserId: 'u', jobId });
  expect(cancelAddition(board)).toBe(false);

  // The user is quicker than the save before the request.
  submitRun.mockClear();
  // Not awaited on purpose: the undo below has to come while `startRun` is still busy. The run
  // then resolves with null and is never submitted, so there is nothing to cancel on the server.
  const quick = startRun({ tool: 'erase', settings: { at: 'quick' }, assets: {} as BoardAssets, destination });
  expect(cancelAddition(board)).toBe(true);
  expect(await quick).toBeNull();
  expect(data()).toEqual({});
  expect(submitRun).not.toHaveBeenCalled();

  // The job has finished, but its layer is not on the board yet.
  const late = await startRun({ tool: 'erase', settings: { at: 'late' }, assets: {} as BoardAssets, destination });
  const finished = { ...aiJobs.get(String(late)), status: 'success' } as RendererJob;
  // A new map replaces the old one instead of being changed in place, so that the store has a new
  // state to report.
  aiJobs.store.setState(({ jobs }) => ({ jobs: new Map(jobs).set(String(late), finished) }));
  expect(cancelAddition(board)).toBe(true);
  const patches = [{ id: 'photo', set: { data: { layerStack: 'with the new layer' } } }];
  // Imitates the arrival of the layer after the undo. `merge` ties the edit to the undo step of
  // the job, and `keepsRedo` preserves what the user can redo.
  board.edit([{ type: 'nodes.patch', patches }], { merge: String(late), keepsRedo: true });
  await vi.waitFor(() => expect(data()).not.toHaveProperty('layerStack'));
  expect(cancelAddition(board)).toBe(false);
  // The late layer was taken off the board again, but it isn't lost: redo brings it back.
  board.redo();
  expect(data()).toHaveProperty('layerStack');

  // The same photo and board, but started out of sight. As with a placeholder from a page, undo on
  // the board must leave the run alone.
  const unseen = { ...destination, isUnseen: true };
  await startRun({ tool: 'erase', settings: { at: 'page' }, assets: {} as BoardAssets, destination: unseen });
  expect(cancelAddition(board)).toBe(false);

  // The node isn't on this board, so undoing here would cancel something the user can't see.
  const onOtherBoard = { ...destination, nodeId: 'photo of another board' };
  await startRun({ tool: 'erase', settings: { at: 'other' }, assets: {} as BoardAssets, destination: onOtherBoard });
  expect(cancelAddition(board)).toBe(false);
});
