/*
 * Runs `createBoardPictures` on an in-memory board and checks when an upload is kept, resumed,
 * acknowledged or removed, and when a lost image returns to the board. `createComputer` holds what
 * outlasts a window: the upload queue, the call log and the notes about placed images. Its `open`
 * builds a window on top of them, so closing and opening again simulates a restart. Tests line up
 * refusals and save results first, then report an outcome through `result`, or pass their own
 * client in place of the fake queue.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { AssetLocalFirstResult, LocalFirstRecord } from '../../../shared/channels/assetLocalFirst.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain, OnMainEvent } from '../../bridge/index.ts';
import type { SavingState } from '../saving/privateBody.ts';
import { createBoardPictures } from './boardPictures.ts';
import { createPlacedPictures } from './placedPictures.ts';
import type { PictureUploadClient } from './uploadClient.ts';

const NODE = { id: 'picture', x: 10, y: 20, width: 300, height: 200 };
const IMAGE = new Blob(['bytes'], { type: 'image/png' });

beforeEach(() => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** A main process with an upload queue, and windows that open the board one after the other. */
function createComputer() {
  const records = new Map<string, LocalFirstRecord>();
  const elsewhere: Partial<LocalFirstRecord>[] = [];
  // Taken one by one by the next calls, so a test must add them right before the call that should
  // fail. Listing takes none.
  const refusals: string[] = [];
  /** The results of the next saves on this computer. */
  const localSaves: (boolean | Promise<boolean>)[] = [];
  const calls: string[] = [];
  const stored = new Map<string, string>();
  const placed = createPlacedPictures({
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
  });
  // Holds the listener of the window opened last. Unsubscribing does nothing, so a closed window
  // is still told until another one opens.
  let tell: (result: AssetLocalFirstResult) => void = () => {};
  const onEvent = ((_channel: string, listener: (event: object, result: AssetLocalFirstResult) => void) => {
    tell = (result) => listener({}, result);
    return () => {};
  }) as OnMainEvent;

  const invoke = (async (channel: string, request: LocalFirstRecord) => {
    const name = channel.replace('asset:local-first-', '');
    // Answered before the log and the refusals, so reading the queue doesn't disturb the call
    // order that tests compare.
    if (name === 'list') return { records: [...records.values()], elsewhere, maintenance: [], issues: [] };
    calls.push(name);
    const refusal = refusals.shift();
    if (refusal) throw new Error(refusal);
    if (name === 'asset:save-local-first-start') {
      const { transferId, nodeId, geometry } = request;
      // The first save into an empty queue becomes `operation-0`, the id by which tests look for
      // the note of a placed image.
      const operationId = `operation-${records.size}`;
      const record = { operationId, transferId, nodeId, geometry, assetId: 'asset', mimeType: 'image/png' };
      records.set(operationId, { ...record, state: 'uploading', errorCode: null } as LocalFirstRecord);
      return record;
    }
    if (name === 'ack' || name === 'remove') records.delete(request.operationId);
    // A record that the server has, but that nobody has acknowledged, answers with its final
    // result. This is how a window learns of a success whose event it missed. After `ack` or
    // `remove` the record is gone and the answer is a plain `ok`.
    const isStored = records.get(request.operationId)?.state === 'succeeded_unacked';
    return { ok: true, ...(isStored && { terminal: { status: 'succeeded', assetId: 'asset' } }) };
  }) as unknown as InvokeMain;

  return {
    calls,
    refusals,
    localSaves,
    records,
    elsewhere,
    placed,
    result(status: 'succeeded' | 'failed', errorCode?: string) {
      // The state in the queue changes before the listener is told, so a window that asks the
      // queue in response already finds the new state.
      for (const record of records.values()) {
        const { operationId, transferId, assetId } = record;
        record.state = status === 'succeeded' ? 'succeeded_unacked' : 'failed';
        tell({ operationId, transferId, assetId, status, errorCode } as AssetLocalFirstResult);
      }
    },
    async open(nodes: object[] = [], uploads: PictureUploadClient | null = null) {
      const backEnd = createMemoryBackEnd({ boardId: 'b', body: { nodes } });
      const board = createOpenBoard({ boardId: 'b', backEnd });
      const saving = createStore<SavingState>(() => ({ status: 'saved' }));
      const place = { userId: 'u', canvasId: 'cv1_b' };
      // Returns at once, so that repeated attempts with a full queue take no real time.
      const wait = async () => {};
      // Uses the prepared results in order, and succeeds when none is left. A prepared promise
      // holds the save open until the test resolves it.
      const saveLocally = async () => localSaves.shift() ?? true;
      const pictures = createBoardPictures({
        place,
        board,
        saving,
        saveLocally,
        placed,
        uploads,
        invoke,
        onEvent,
        wait,
      });
      // The window must have dealt with the uploads left in the queue before a test looks at the
      // board or the calls.
      await pictures.following;
      const show = () => board.edit([{ type: 'nodes.add', nodes: [pictureNode] }]);
      return { board, saving, show, ...pictures, uploads: pictures.assets.uploads };
    },
  };
}

/**
 * Has the node id of `NODE` and the asset id that the fake queue assigns, so the board recognises
 * it as the image that was uploaded.
 */
const pictureNode = {
  id: NODE.id,
  type: 'referenceNode',
  position: { x: NODE.x, y: NODE.y },
  data: { assetId: 'asset' },
};

it('removes an upload from the queue only when the server has both the image and the board', async () => {
  const computer = createComputer();
  const { assets, saving, show } = await computer.open();
  // The server has the image but not yet the board. An acknowledgement now would drop the record
  // while the saved board may still lack the node.
  saving.setState({ status: 'saving' });
  await assets.saveImage(IMAGE, NODE);
  show();
  computer.result('succeeded');
  await vi.waitFor(() => expect(computer.records.size).toBe(1));
  saving.setState({ status: 'saved' });
  await vi.waitFor(() => expect(computer.records.size).toBe(0));
  expect(computer.calls.slice(-2)).toEqual(['promotion-intent', 'ack']);
});

it('detects uploads that succeeded while the board was closed', async () => {
  const computer = createComputer();
  const { assets, close } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  close();
  // No window handles this success, so the record stays in the queue as `succeeded_unacked`. The
  // next window finds it in the list, sees its node on the board and acknowledges it.
  computer.result('succeeded');
  const { uploads } = await computer.open([pictureNode]);
  await vi.waitFor(() => expect(computer.records.size).toBe(0));
  expect(uploads?.store.getState().size).toBe(0);
});

it('keeps the upload of a deleted image until the deletion can no longer be undone', async () => {
  const computer = createComputer();
  const { assets, board, show, close } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  show();
  // The note is written once the board with the image is saved on this computer. The test waits
  // for it, because the next window needs it to tell a deleted image from a lost one.
  await vi.waitFor(() => expect(computer.placed.all().has('operation-0')).toBe(true));
  board.undo();
  computer.result('succeeded');
  // A redo could bring the node back as long as this window is open. The next window has no undo
  // history, so there the record can go.
  expect(computer.records.size).toBe(1);
  close();

  const next = await computer.open();
  expect(computer.calls.at(-1)).toBe('remove');
  expect(next.board.store.getState().content.nodes).toEqual([]);
});

it('does not restore a deleted image if the board was changing when the image arrived', async () => {
  const computer = createComputer();
  const { assets, board, show, close } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  // The first save reports that it did not succeed, and the image is removed right after. The note
  // must still be written by a later save. Without it, the next window would take the image for
  // lost and restore it.
  computer.localSaves.push(false);
  show();
  board.undo();
  await vi.waitFor(() => expect(computer.placed.all().has('operation-0')).toBe(true));
  close();
  expect((await computer.open()).board.store.getState().content.nodes).toEqual([]);
});

it('remembers no image whose upload was confirmed while the board was being saved', async () => {
  const computer = createComputer();
  const { assets, show } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  const save = Promise.withResolvers<boolean>();
  // Keeps the save open while the upload is confirmed and its record acknowledged. A note written
  // after that would stay for good, because no upload is left that could clear it.
  computer.localSaves.push(save.promise);
  show();
  computer.result('succeeded');
  await vi.waitFor(() => expect(assets.uploads?.store.getState().size).toBe(0));
  await vi.waitFor(() => expect(computer.records.size).toBe(0));
  save.resolve(true);
  // Lets the pending promise callbacks finish, since the check for an empty map would otherwise
  // pass too early.
  await new Promise((resolve) => setTimeout(resolve));
  expect(computer.placed.all().size).toBe(0);
});

it('continues the upload of a deleted image, because another board may have a copy', async () => {
  const computer = createComputer();
  const { assets, board, show, close } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  show();
  await vi.waitFor(() => expect(computer.placed.all().has('operation-0')).toBe(true));
  board.undo();
  close();
  // The same steps with a finished upload remove the record. This one is unfinished, and the queue
  // doesn't set `removesUnfinished`, so it goes on.
  await computer.open();
  expect(computer.records.size).toBe(1);
});

it('ends the upload of an image that was deleted in an earlier window, but none of the project’s other boards', async () => {
  const { placed, open } = createComputer();
  placed.note(['unfinished'], 'cv1_b');
  placed.note(['elsewhere'], 'cv2_b');
  // Both records name the same node, and neither is on the board. Only the canvas in the notes
  // tells them apart: `cv1_b` is the board opened here, `cv2_b` another one, whose record and note
  // must stay.
  const record = { operationId: 'unfinished', transferId: 'transfer', nodeId: NODE.id, state: 'uploading' };
  const remove = vi.fn(async () => {});
  const other = { ...record, operationId: 'elsewhere', transferId: 'other' };
  const list = async () => ({ records: [record, other], elsewhere: [] });
  const client = { list, remove, removesUnfinished: true, onResult: () => () => {} };
  const { board } = await open([], client as unknown as PictureUploadClient);
  expect(remove).toHaveBeenCalledExactlyOnceWith(record);
  expect(board.store.getState().content.nodes).toEqual([]);
  expect([...placed.all().keys()]).toEqual(['elsewhere']);
});

it('ends the upload of a deleted team image at once, and sends it again after a redo', async () => {
  const calls: string[] = [];
  // The answer carries a count and no `terminal`, so a resumed upload is not taken for finished
  // and the progress stays at 'uploading'.
  const log = (name: string) => async () => ({ count: calls.push(name) });
  const client = {
    start: async () => ({ operationId: 'o', assetId: 'asset', mimeType: 'image/png' }),
    list: async () => ({ records: [], elsewhere: [] }),
    removesUnfinished: true,
    onResult: () => () => {},
    remove: log('remove'),
    resume: log('resume'),
    acknowledgeLocalFirstUpload: log('acknowledge'),
  };
  const { assets, board, show, progress } = await createComputer().open([], client as unknown as PictureUploadClient);
  await assets.saveImage(IMAGE, NODE);
  show();
  // With `removesUnfinished` the upload ends on the undo itself, without waiting for the window to
  // close. The redo therefore has to resume it, or the node would show an image that the server
  // never gets.
  board.undo();
  await vi.waitFor(() => expect(calls).toEqual(['remove']));
  board.redo();
  await vi.waitFor(() => expect(calls).toEqual(['remove', 'resume']));
  expect(progress.getState().state).toBe('uploading');
});

it.each([
  ['its deletion was undone after the board had been opened again', NODE.id, true, false, ['resume']],
  ['it was pasted on another board of the project', 'copy', true, false, ['resume']],
  ['a copy was pasted while it was uploading', 'copy', false, false, ['resume']],
  ['the server has it already', 'copy', true, true, []],
])('continues the upload of a team image if %s', async (_case, nodeId, isAbandoned, isOnServer, expected) => {
  const { placed, open } = createComputer();
  // The note places the image on another board of the project. Opening this one must therefore
  // neither remove nor resume the upload, which the empty call list confirms before the node is
  // added.
  placed.note(['o'], 'cv2_b');
  const calls: string[] = [];
  const record = {
    operationId: 'o',
    transferId: 't',
    nodeId: NODE.id,
    assetId: 'asset',
    state: 'uploading',
    isAbandoned,
  };
  const client = {
    list: async () => ({ records: [record], elsewhere: [] }),
    removesUnfinished: true,
    onResult: () => () => {},
    // Asked when the image appears on this board. If the server has it already, there is nothing
    // to resume, even if the record was abandoned.
    isStored: async () => isOnServer,
    resume: async () => ({ count: calls.push('resume') }),
  };
  const { board } = await open([], client as unknown as PictureUploadClient);
  expect(calls).toEqual([]);
  board.edit([{ type: 'nodes.add', nodes: [{ ...pictureNode, id: nodeId }] }]);
  // Gives the promise chain time to finish. This matters most for the case that expects no call.
  await new Promise(setImmediate);
  expect(calls).toEqual(expected);
});

it('ends the upload of a cut team image only when the server has it for the copy', async () => {
  let tell: Parameters<PictureUploadClient['onResult']>[0] = () => {};
  const remove = vi.fn(async () => {});
  const client = {
    start: async () => ({ operationId: 'o', assetId: 'asset', mimeType: 'image/png' }),
    list: async () => ({ records: [], elsewhere: [] }),
    removesUnfinished: true,
    remove,
    onResult: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
  };
  const { assets, board, show } = await createComputer().open([], client as unknown as PictureUploadClient);
  // Captures the transfer id, which the code under test creates and passes as the first argument.
  // The result sent below must carry the same id to be matched to this upload.
  const started = vi.spyOn(client, 'start');
  await assets.saveImage(IMAGE, NODE);
  show();
  board.edit([{ type: 'nodes.add', nodes: [{ ...pictureNode, id: 'copy' }] }]);
  // The node that started the upload is gone, but the copy shows the same asset. Removing the
  // upload now would leave the copy without its image, so the removal waits for the success.
  board.edit([{ type: 'nodes.remove', ids: [NODE.id] }]);
  await new Promise(setImmediate);
  expect(remove).not.toHaveBeenCalled();
  const [transferId = ''] = (started.mock.calls[0] ?? []) as unknown as string[];
  tell({ transferId, operationId: 'o', assetId: 'asset', status: 'succeeded' });
  await vi.waitFor(() => expect(remove).toHaveBeenCalledOnce());
});

it('retries an upload that would not continue by itself, also if the board does not change', async () => {
  vi.useFakeTimers();
  const record = { operationId: 'o', transferId: 't', nodeId: NODE.id, assetId: 'asset', state: 'uploading' };
  // The first attempt ends uncertain, which shows as 'waiting'. The second answers with a final
  // result, and the asset leaves the store. `resume` and `retry` share this mock, so the count of
  // 2 covers both.
  const answers = [Promise.reject(new Error('asset_local_first_remote_uncertain')), Promise.resolve({ terminal: {} })];
  const resume = vi.fn(() => answers.shift());
  const client = {
    list: async () => ({ records: [record], elsewhere: [] }),
    removesUnfinished: true,
    onResult: () => () => {},
    resume,
    retry: resume,
    acknowledgeLocalFirstUpload: async () => {},
  };
  const { uploads } = await createComputer().open([pictureNode], client as unknown as PictureUploadClient);
  expect(uploads?.store.getState().get('asset')).toBe('waiting');
  // The board is not edited meanwhile, so the second attempt can come only from a timer.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(uploads?.store.getState().get('asset')).toBeUndefined();
  expect(resume).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

it('continues an abandoned upload only if its node is on the board', async () => {
  const { open } = createComputer();
  const record = { operationId: 'operation', transferId: 'transfer', nodeId: NODE.id, assetId: 'asset' };
  // An abandoned record without a node is left alone: it is neither restored to the board nor
  // resumed. The second window has the node, which shows that the upload is wanted again.
  const records = [{ ...record, state: 'uploading', isAbandoned: true }];
  const resume = vi.fn(async () => ({}));
  const client = { list: async () => ({ records, elsewhere: [] }), resume, onResult: () => () => {} };
  const { board } = await open([], client as unknown as PictureUploadClient);
  expect(board.store.getState().content.nodes).toEqual([]);
  expect(resume).not.toHaveBeenCalled();
  await open([pictureNode], client as unknown as PictureUploadClient);
  expect(resume).toHaveBeenCalledOnce();
});

it.each([
  ['restores an image whose node was lost with the window', [], [{ id: NODE.id, data: { assetId: 'asset' } }]],
  ['does not restore an image that was never saved on this computer', ['asset_local_first_local_file_unavailable'], []],
])('%s', async (_case, refusals, nodes) => {
  const computer = createComputer();
  const { assets, close } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  // The window closes before `show`, so there is no node and no note. That combination means that
  // the image was lost, not deleted.
  close();
  // Added after the window closed, so the first request of the next window other than the list is
  // refused. With the local file missing, the record is dropped instead of restored, which leaves
  // 0 records rather than 1.
  computer.refusals.push(...refusals);
  const { board } = await computer.open();
  expect(board.store.getState().content.nodes).toMatchObject(nodes);
  // The size on the board is not the size in pixels.
  expect(board.store.getState().content.nodes[0]?.data.width).toBeUndefined();
  expect(computer.records.size).toBe(nodes.length);
});

it.each([
  ['asset_local_first_remote_uncertain', 'waiting'],
  ['asset_local_first_account_changed', 'waiting'],
  ['asset_local_first_remote_failed', 'failed'],
  ['team_storage_quota_exceeded', 'teamFull'],
])('shows %s as %s, and retries on request', async (errorCode, state) => {
  const computer = createComputer();
  const { assets, uploads, show } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  show();
  computer.result('failed', errorCode);
  expect(uploads?.store.getState().get('asset')).toBe(state);
  uploads?.retry('asset');
  // The state changes at once, before the queue has answered the retry.
  expect(uploads?.store.getState().get('asset')).toBe('uploading');
  await vi.waitFor(() => expect(computer.calls).toContain('retry'));
  computer.result('succeeded');
  await vi.waitFor(() => expect(computer.records.size).toBe(0));
});

it.each([
  ['team_storage_quota_exceeded', 'teamFull'],
  ['personal_storage_quota_exceeded', 'failed'],
])('retries all images on the board that were refused with %s when the user retries one', async (errorCode, state) => {
  // All three uploads were refused with the same code. Retrying `oak` also retries `tile`, but not
  // `deleted`, whose node is removed first. The personal quota has no state of its own and shows
  // as 'failed', yet its uploads are still retried together.
  const refused = { operationId: 'o', state: 'failed', errorCode };
  const records = ['deleted', 'oak', 'tile'].map((assetId) => ({
    ...refused,
    transferId: assetId,
    nodeId: assetId,
    assetId,
  }));
  const retry = vi.fn(async (_upload: { assetId: string }) => ({}));
  const client = { list: async () => ({ records, elsewhere: [] }), retry, onResult: () => () => {} };
  const nodes = records.map(({ assetId: id }) => ({ ...pictureNode, id, data: { ...pictureNode.data, assetId: id } }));
  const { board, uploads } = await createComputer().open(nodes, client as unknown as PictureUploadClient);
  expect(Object.fromEntries(uploads?.store.getState() ?? [])).toEqual({ deleted: state, oak: state, tile: state });
  board.edit([{ type: 'nodes.remove', ids: ['deleted'] }]);
  uploads?.retry('oak');
  await vi.waitFor(() => expect(retry.mock.calls.map(([{ assetId }]) => assetId)).toEqual(['oak', 'tile']));
});

it('waits while the upload queue is full, unless no upload makes progress', async () => {
  const computer = createComputer();
  const { assets } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  // Three codes mean that the queue is full. The first upload is still running and may free a
  // place, so the save tries again after each refusal and succeeds at the fourth attempt.
  computer.refusals.push('asset_local_first_backpressure', 'asset_local_first_outbox_backpressure');
  computer.refusals.push('team_asset_upload_v2_store_backpressure');
  await expect(assets.saveImage(IMAGE, { ...NODE, id: 'second' })).resolves.toMatchObject({ assetId: 'asset' });
  // Now no upload is running that could free a place, so the save passes the refusal on to its
  // caller.
  computer.result('failed', 'asset_local_first_remote_uncertain');
  computer.refusals.push(...Array(61).fill('asset_local_first_backpressure'));
  await expect(assets.saveImage(IMAGE, NODE)).rejects.toThrow('asset_local_first_backpressure');
});

it('does not wait for stored images that are not on the board, because they stay in the queue', async () => {
  const computer = createComputer();
  const { assets } = await computer.open();
  await assets.saveImage(IMAGE, NODE);
  // The node was never shown, so this stored upload is not acknowledged and keeps its place in the
  // queue. Waiting for it would be pointless.
  computer.result('succeeded');
  computer.refusals.push(...Array(61).fill('team_asset_upload_v2_store_backpressure'));
  await expect(assets.saveImage(IMAGE, NODE)).rejects.toThrow('team_asset_upload_v2_store_backpressure');
});

it('reports the upload progress, and delays closing the window for images that are not saved locally', async () => {
  const { assets, show, board, progress, arrived, ...computer } = await openOne();
  const { promise: dialog, resolve: choose } = Promise.withResolvers<void>();
  const states = [progress.getState().state];
  progress.subscribe(({ state }) => states.push(state));
  const bringing = assets.bringIn?.(() => dialog);
  // The dialog is still open, so the image counts as arriving and the wait ends with its timeout
  // of 1 ms. Once the work ends, the same call returns true.
  expect(await arrived(1)).toBe(false);
  choose();
  await bringing;
  expect(await arrived(1)).toBe(true);
  await assets.saveImage(IMAGE, NODE);
  show();
  computer.result('failed', 'asset_local_first_remote_uncertain');
  board.undo();
  // The exact list also shows that no state is published twice in a row. The last 'none' comes
  // from the undo: a waiting upload doesn't count while its image is off the board.
  expect(states).toEqual(['none', 'arriving', 'none', 'uploading', 'waiting', 'none']);
});

it('shows the progress of a copied image that its own board is still uploading', async () => {
  const computer = createComputer();
  const waiting = { boardId: 'other', operationId: 'o', transferId: 't', assetId: 'asset', state: 'failed' } as const;
  // The record belongs to the board `other`. It has no effect on the progress here until a node
  // with the same asset is shown.
  computer.elsewhere.push({ ...waiting, errorCode: 'asset_local_first_remote_failed' });
  const { progress, show, uploads, close } = await computer.open();
  expect(progress.getState().state).toBe('none');
  show();
  await vi.waitFor(() => expect(progress.getState().state).toBe('failed'));
  computer.elsewhere.length = 0;
  uploads?.retry('asset');
  await vi.waitFor(() => expect(progress.getState().state).toBe('none'));
  // This window may retry the upload of the other board, but must not acknowledge or remove it,
  // because the record is not its own.
  expect(computer.calls).toEqual(['retry']);
  close();
});

it('forgets a stored image that is no longer in the upload queue', async () => {
  const computer = createComputer();
  const { assets, show, placed } = await openOne(computer);
  await assets.saveImage(IMAGE, NODE);
  show();
  await vi.waitFor(() => expect(placed.all().size).toBe(1));
  // Refuses the request that follows the success. The queue no longer knows the operation, so its
  // note has no further use and must go.
  computer.refusals.push('asset_local_first_operation_not_found');
  computer.result('succeeded');
  await vi.waitFor(() => expect(placed.all().size).toBe(0));
});

async function openOne(computer = createComputer()) {
  return { ...computer, ...(await computer.open()) };
}
