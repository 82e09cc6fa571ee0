import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { addLayers } from '../layers/layerRules.ts';
import { findResultBoard, selectWhenAdded } from './showOnBoard.ts';

const [PHOTO, RESULT, MASK] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [string, string, string];
const frame = { width: 300, height: 200 };

const pictureOf = (id: string, data: object): BoardNode => ({
  id,
  type: 'mediaNode',
  position: { x: 0, y: 0 },
  style: frame,
  data: { ...data },
});
const layer = {
  layerId: 'layer_one',
  createdAt: '2030-01-01T00:00:00.000Z',
  name: null,
  promptSummary: 'oak',
  opacity: 1,
  resultAssetId: RESULT,
  maskAssetId: MASK,
  align: { sx: 1, sy: 1, tx: 0, ty: 0 },
  sizeRule: 'same' as const,
  boardId: 'b',
  nodeId: 'layered',
};
const layerStack = addLayers(null, {
  pending: { base: { sourceAssetId: PHOTO, ...frame } },
  ownerUserId: 'mina',
  layers: [layer],
  stack: { stackId: 'stack_one', frame },
});

test.each([
  ['a picture', pictureOf('result', { assetId: RESULT })],
  ['a layer of a picture', pictureOf('layered', { assetId: PHOTO, layerStack })],
])('waits for a result that is missing, and selects it as %s', (_kind, result) => {
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes: [] } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const onSelected = vi.fn();
  selectWhenAdded(canvas, RESULT, onSelected);
  board.edit([{ type: 'nodes.add', nodes: [pictureOf('other', { assetId: PHOTO })] }]);
  expect(onSelected).not.toHaveBeenCalled();
  board.edit([{ type: 'nodes.add', nodes: [result] }]);
  canvas.select({ nodes: [] });
  expect(onSelected).toHaveBeenCalledOnce();
});

test('finds a result on another board than the first one of the project', async () => {
  const canvases = ['cv1_b', 'cv_kitchen0'].map((id, position) => ({ id, name: id, position, backupOfCanvasId: null }));
  const nodes = {
    cv1_b: [pictureOf('other', { assetId: PHOTO })],
    cv_kitchen0: [pictureOf('one', { assetId: RESULT })],
  };
  const invoke = (async (_channel: string, { canvasId }: { canvasId: keyof typeof nodes | null }) => {
    const shown = canvasId ?? 'cv1_b';
    return { id: 'b', canvasId: shown, canvases, nodes: nodes[shown] };
  }) as InvokeMain;
  expect(await findResultBoard('b', RESULT, invoke)).toBe('cv_kitchen0');
  expect(await findResultBoard('b', MASK, invoke)).toBeNull();
});
