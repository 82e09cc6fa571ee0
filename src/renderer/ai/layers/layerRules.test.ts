/*
 * Tests the layer rules first as pure functions on one shared stack, then through in-memory
 * boards. The board tests check cancelling a change, waiting for the final picture and sending
 * edits to the layer store. Composing a picture and requesting the store are mocked, so each test
 * decides what they answer. The shared stack can be reused because the rules return new objects
 * and leave their input as it was.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  isValidLayerStackSnapshot,
  type Layer,
  layersOf,
  numberLayers,
  visibleLayers,
} from '../../../shared/layers/layerStack.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { cancelAddition } from '../../board/clipboard/pendingAdditions.ts';
import { withFinalPicture } from '../../board/nodes/picture/finalPicture.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { requestLayerStack } from '../../project/layers/layerStacks.ts';
import { composeView, type LayerPlace } from './composeView.ts';
import { changeLayer, changesKey, layerChanges } from './layerChanges.ts';
import { addLayers, belowLayer, changeStack, compositeLayersOf, missingLayers, replaceLayer } from './layerRules.ts';
import { followLayerEdits, layerEdits } from './layerSync.ts';

vi.mock('../../project/layers/layerStacks.ts', () => ({ requestLayerStack: vi.fn() }));
vi.mock('./composeView.ts', () => ({ composeView: vi.fn() }));

const [PHOTO, RESULT, MASK] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [string, string, string];
const frame = { width: 800, height: 600 };
/**
 * `missingLayers` compares both ids, so layers made by `layer` count as belonging to this picture
 * unless a test overrides one.
 */
const place = { boardId: 'board', nodeId: 'photo' };

function layer(layerId: string, more: Partial<Layer> = {}): Layer {
  return {
    layerId,
    createdAt: '2030-01-01T00:00:00.000Z',
    name: null,
    promptSummary: 'oak',
    opacity: 1,
    ...place,
    resultAssetId: RESULT,
    maskAssetId: MASK,
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
    sizeRule: 'same',
    ...more,
  };
}

const pending = { base: { sourceAssetId: PHOTO, ...frame } };
/**
 * Wraps layers in the records of the store. `missingLayers` reads only the `layer` of each record.
 */
const stored = (layers: Layer[]) => ({
  layers: layers.map((each) => ({ layer: each, kind: 'result' as const, revision: 1 })),
});
/**
 * Starting from null, both layers are visible, `versionLayerId` is `layer_two` as the last one
 * added, and the view's `assetId` is PHOTO, taken from the pending base.
 */
const stack = addLayers(null, {
  pending,
  stack: { stackId: 'stack_one', frame },
  ownerUserId: 'mina',
  layers: [layer('layer_one'), layer('layer_two')],
});

test('adds new layers from another computer, but neither copies nor deleted ones', () => {
  const others = [
    ...[layer('layer_three'), layer('layer_copy', { boardId: 'copy' }), layer('layer_one')],
    layer('layer_undone'),
  ];
  // `layer_undone` is older than the run but absent from the stack, so it counts as deleted.
  // `layer_copy` fails on its board id, and `layer_one` is already known, which leaves
  // `layer_three`.
  const earlierLayerIds = ['layer_one', 'layer_undone'];
  expect(missingLayers(stack, stored(others), { ...place, earlierLayerIds }).map(({ layerId }) => layerId)).toEqual([
    'layer_three',
  ]);
  expect(isValidLayerStackSnapshot(stack)).toBe(true);
  // A cropped picture no longer matches its layers.
  expect(layersOf({ data: { layerStack: stack, assetId: PHOTO } })).toBe(stack);
  expect(layersOf({ data: { layerStack: stack, assetId: RESULT } })).toBeNull();
});

test('starts a changed edit below its old layer, and puts the new one in its place', () => {
  // `layer_two` is at index 1, so only `layer_one` lies below it. For `layer_one` the index is 0
  // and nothing remains visible.
  expect(belowLayer(stack, 'layer_two').view.visibleLayerIds).toEqual(['layer_one']);
  expect(compositeLayersOf(belowLayer(stack, 'layer_one'))).toEqual([]);
  const added = addLayers(stack, { pending, stack, ownerUserId: 'mina', layers: [layer('layer_new')] });
  // `added` holds one, two, new. The new layer is taken out and inserted after index 0, which
  // gives one, new, two.
  const replaced = replaceLayer(added, 'layer_one', 'layer_new');
  expect(replaced.layers.map(({ layerId }) => layerId)).toEqual(['layer_one', 'layer_new', 'layer_two']);
  // `visibleLayerIds` is now two, new, but the result follows the order of `layers`, so the new
  // layer is drawn below `layer_two`.
  expect(visibleLayers(replaced).map(({ layerId }) => layerId)).toEqual(['layer_new', 'layer_two']);
  expect(isValidLayerStackSnapshot(replaced)).toBe(true);
  // An unknown old id returns the very same object, hence `toBe`.
  expect(replaceLayer(added, 'layer_deleted', 'layer_new')).toBe(added);
});

test('leaves out hidden and deleted layers, and removes the stack with its last layer', () => {
  const hidden = changeStack(stack, { kind: 'visibility', layerId: 'layer_one', isVisible: false });
  expect(hidden && compositeLayersOf(hidden)).toHaveLength(1);
  const removed = hidden && changeStack(hidden, { kind: 'remove', layerId: 'layer_two' });
  // The removed layer was the version layer, so `versionLayerId` falls back to the newest one
  // left. That layer stays hidden, so no id is visible.
  expect(removed?.view).toMatchObject({ versionLayerId: 'layer_one', visibleLayerIds: [] });
  expect(removed && changeStack(removed, { kind: 'remove', layerId: 'layer_one' })).toBeNull();
  expect(layerEdits(hidden, removed)).toMatchObject([
    { layerId: 'layer_one' },
    { layerId: 'layer_two', isRemoved: true },
  ]);
  // In the reverse direction `layer_two` is missing from the old stack, so it is marked as
  // restored. The empty object matches whatever is sent for `layer_one`.
  expect(layerEdits(removed, hidden)).toMatchObject([{}, { layerId: 'layer_two', isRemoved: false }]);
});

test('cancels only a change that is not on the board yet, and only before another edit', () => {
  const data = { assetId: PHOTO, layerStack: stack };
  const node = { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data };
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [node] } }),
  });
  const place = { board, assets: {} } as unknown as LayerPlace;
  changeLayer(place, 'photo', { kind: 'move', layerId: 'layer_one', direction: 'up' });
  // The first call takes the waiting change back, and the second finds nothing left to cancel.
  expect([cancelAddition(board), cancelAddition(board)]).toEqual([true, false]);
  expect(layerChanges.getState().get(changesKey('board', 'photo'))).toEqual({ changes: [], preview: stack });

  changeLayer(place, 'photo', { kind: 'move', layerId: 'layer_one', direction: 'up' });
  // Moving the picture has nothing to do with its layers, yet it is enough to rule out cancelling
  // the change before it.
  board.edit([{ type: 'nodes.patch', patches: [{ id: 'photo', set: { position: { x: 9, y: 0 } } }] }]);
  expect(cancelAddition(board)).toBe(false);
});

test('waits for the final image of a changed layer before a tool uses it', async () => {
  vi.useFakeTimers();
  // Registered at once, so that real timers also return when an assertion fails.
  onTestFinished(() => void vi.useRealTimers());
  vi.mocked(composeView).mockResolvedValue({ assetId: RESULT, mimeType: 'image/png', ...frame });
  const node = {
    id: 'photo',
    type: 'referenceNode',
    position: { x: 0, y: 0 },
    data: { assetId: PHOTO, layerStack: stack },
  };
  // `layerChanges` is shared by the whole module and outlives a test. A board id of its own keeps
  // this picture apart from the changes of the previous test.
  const backEnd = createMemoryBackEnd({ boardId: 'tool', body: { nodes: [node] } });
  const board = createOpenBoard({ boardId: 'tool', backEnd });
  // Reads the store on each call, because a node kept from the start would still carry PHOTO after
  // the final picture is saved.
  const itemOf = () => ({ id: 'photo', node: board.store.getState().content.nodes[0] }) as SceneItem;
  const storedScene = () => ({ byId: new Map([['photo', itemOf()]]) });
  const used: unknown[] = [];
  const use = () =>
    withFinalPicture({ board, storedScene } as unknown as BoardCanvasCore, itemOf(), (item) =>
      used.push(item.node.data.assetId),
    );
  use();
  const place = { board, assets: { loadAsset: async () => null } } as unknown as LayerPlace;
  changeLayer(place, 'photo', { kind: 'visibility', layerId: 'layer_one', isVisible: false });
  use();
  // Nothing was awaited so far: the first use ran at once with PHOTO, while the second, made after
  // the change, is still held back.
  expect(used).toEqual([PHOTO]);
  // The async variant also lets promises settle between timers, which the mocked `composeView`
  // needs.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(used).toEqual([PHOTO, RESULT]);
});

test('sends a quick undo to the store only after the change has arrived', async () => {
  const node = { id: 'photo', type: 'referenceNode', position: { x: 0, y: 0 }, data: { layerStack: stack } };
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [node] } });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  // Holds one function per request. A request stays open until the test calls its function, which
  // imitates a slow store.
  const arrive: (() => void)[] = [];
  const request = vi.mocked(requestLayerStack);
  request.mockImplementation(() => new Promise((resolve) => void arrive.push(() => resolve(null))));
  const stop = followLayerEdits(board);
  const layerStack = changeStack(stack, { kind: 'move', layerId: 'layer_one', direction: 'up' });
  board.edit([{ type: 'nodes.patch', patches: [{ id: 'photo', set: { data: { layerStack } } }] }]);
  // Undone before the first request is answered, so two sets of changes are waiting for the same
  // board.
  board.undo();
  const orders: unknown[] = [];
  // Each of the two changes sends `editLayers` and then `updateVersion`, which makes four
  // requests. The count must match exactly in each round, so a request sent before the previous
  // answer would be noticed.
  for (let sent = 1; sent <= 4; sent += 1) {
    await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(sent));
    const [, operation] = request.mock.lastCall ?? [];
    // Only `editLayers` carries an order, so rounds 1 and 3 add to the list.
    if (operation?.operation === 'editLayers') orders.push(operation.edits.order);
    arrive.at(-1)?.();
  }
  expect(orders).toEqual([
    ['layer_two', 'layer_one'],
    ['layer_one', 'layer_two'],
  ]);
  stop();
});

test('keeps the order number of each layer, and gives a merged layer the highest of those it replaces', () => {
  const merged = (mergedLayerIds: string[]) => ({ ...layer('layer_merged'), mergedLayerIds });
  const layers = [
    layer('layer_two'),
    layer('layer_one'),
    layer('layer_late', { createdAt: '2031-01-01T00:00:00.000Z' }),
  ];
  // The values follow the order of the input: merged, two, one, late. The merged layer replaces
  // numbers 1 and 2 and takes 2 without using up a number, so the late layer still gets 3.
  expect([...numberLayers([merged(['layer_one', 'layer_two']), ...layers]).values()]).toEqual([2, 2, 1, 3]);
  // If none of the replaced layers is present, there is no number to take over and the result is
  // 0.
  expect(numberLayers([merged(['layer_gone']), ...layers]).get('layer_merged')).toBe(0);
});
