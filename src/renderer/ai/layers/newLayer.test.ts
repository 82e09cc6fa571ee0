/*
 * Checks which picture, rotation and id `prepareLayer` records for a run, and when it refuses one.
 * Reading, rotating and storing pictures are mocked, so a picture is just an id with a size, while
 * the size comparison and the checks on the node are the real code. The fake store reads the
 * shared `nodes` variable on each call, which lets a test change the board in the middle of a
 * preparation.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { isImageToolSourceNode } from '../board/generateDock.ts';
import { canHaveLayers, prepareLayer } from './newLayer.ts';

/**
 * `rotated` fits the 800 × 600 of `current` only after a quarter turn, and `cropped` fits in
 * neither direction.
 */
const SIZES: Readonly<Record<string, [width: number, height: number]>> = {
  current: [800, 600],
  older: [800, 600],
  rotated: [600, 800],
  cropped: [700, 600],
};
vi.mock('../../project/index.ts', () => ({ openBoards: { get: () => ({ canvasId: 'canvas' }) } }));
vi.mock('../../project/layers/layerStacks.ts', () => ({ openDefaultLayerStack: async () => null }));
vi.mock('../../board/nodes/picture/readPicture.ts', () => ({
  readPicture: async (_: unknown, assetId: string) => {
    const [width, height] = SIZES[assetId] ?? [];
    return { width, height, close() {} };
  },
  readPictureFile: async () => new Blob(),
}));
vi.mock('../board/shownPicture.ts', async (original) => ({
  ...(await original<object>()),
  // A rotated node shows a different id from the one it stores, as the two differ in `inputOf`.
  shownAssetId: async (_: unknown, { data }: BoardNode) => (data.rotation ? 'rotated current' : data.assetId),
}));
// This id in a result proves that the picture was turned back and stored again.
vi.mock('../run/storePicture.ts', () => ({ storePicture: async () => 'upright' }));
vi.mock('./layerTarget.ts', async (original) => ({
  ...(await original<object>()),
  rotateToStored: async () => new Blob(),
}));

let nodes: readonly BoardNode[];
const store = { getState: () => ({ content: { nodes } }) };
const place = { board: { boardId: 'b', store }, assets: {} } as unknown as BoardCanvasCore;
const nodeWith = (rotation: number): BoardNode => ({
  id: 'n',
  type: 'mediaNode',
  position: { x: 0, y: 0 },
  data: { assetId: 'current', rotation },
});

beforeEach(() => {
  nodes = [nodeWith(0)];
});

// Compared with a newer picture, a result would also undo the edits that were made since.
test.each([
  ['current', 0, { inputAssetId: 'current', turns: 0 }],
  ['older', 0, { inputAssetId: 'older', turns: 0 }],
  ['older', 90, { inputAssetId: 'older', turns: 0 }],
  ['rotated', 90, { inputAssetId: 'upright', turns: 1 }],
  // The board has rotated the picture since. Its size can't tell how.
  ['older', 180, { inputAssetId: 'older', turns: 0 }, 0],
  ['older', 0, { inputAssetId: 'upright', turns: 2 }, 2],
] as const)('compares a result with the picture it was made from: %s, rotated by %s', async (...given) => {
  // For `rotated` at 90, one turn makes 600 × 800 into 800 × 600, which fits, so `upright` is
  // expected. For `older` at 90, the turned size doesn't fit but the unturned one does, so the
  // turns drop to 0.
  const [madeFrom, rotation, expected, madeFromTurns] = given;
  const options = { promptSummary: '', madeFrom, madeFromTurns };
  const { source, destination } = await prepareLayer(place, nodeWith(rotation), options);
  const { pendingLayer, turns } = destination.target as { pendingLayer: { inputAssetId: string }; turns: number };
  expect({ inputAssetId: pendingLayer.inputAssetId, turns }).toEqual(expected);
  expect(source.assetId).toBe(madeFrom);
});

test.each([
  ['mediaNode', true],
  // The next save in the image editor would remove the layers.
  ['imageDocNode', false],
])('AI tools can use the picture of a %s, and add layers to it: %s', (type, hasLayers) => {
  const node = { ...nodeWith(0), type };
  expect([isImageToolSourceNode(node), canHaveLayers(place, node)]).toEqual([true, hasLayers]);
});

test('refuses a result of a picture that was cropped since', async () => {
  const layer = prepareLayer(place, nodeWith(0), { promptSummary: '', madeFrom: 'cropped' });
  await expect(layer).rejects.toThrow('layer_picture_changed');
});

test.each([
  ['cut', []],
  ['cropped', [{ ...nodeWith(0), data: { assetId: 'cropped' } }]],
])('refuses a run whose picture was %s while it was being prepared', async (_case, left) => {
  const layer = prepareLayer(place, nodeWith(0), { promptSummary: '' });
  // The promise isn't awaited yet, so this replaces the board before `prepareLayer` looks the node
  // up again at its end. An empty list has no such node, and `cropped` differs from the recorded
  // source `current`.
  nodes = left;
  await expect(layer).rejects.toThrow('layer_picture_gone');
});
