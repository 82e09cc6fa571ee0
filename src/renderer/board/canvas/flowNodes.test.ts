import { expect, test } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { NOTHING } from './canvas.ts';
import { createFlowNodes, flowEdgesOf } from './flowNodes.ts';
import { createScene } from './scene.ts';

test('layers edges between their frame and its content, and dragged nodes above other frames', () => {
  const node = (id: string, type: string, parentId?: string): BoardNode => ({
    id,
    type,
    position: { x: 0, y: 0 },
    data: {},
    ...(parentId && { parentId }),
  });
  const scene = createScene([
    node('frame', 'frameNode'),
    node('inside', 'shapeNode', 'frame'),
    node('over', 'frameNode'),
    node('outside', 'shapeNode'),
  ]);
  const mounted = new Set(scene.byId.keys());
  const layers = new Map(
    createFlowNodes()({ scene, mounted, draft: null }).map(({ id, zIndex = 0 }) => [id, zIndex] as const),
  );
  const [edge] = flowEdgesOf([{ id: 'edge', source: 'inside', target: 'outside' }], {
    scene,
    mounted,
    selection: NOTHING,
  });
  const layer = (id: string) => layers.get(id) ?? Number.NaN;
  expect(edge?.zIndex).toBeGreaterThan(layer('frame'));
  // Within one layer, the library draws edges below nodes.
  expect(edge?.zIndex).toBeLessThanOrEqual(layer('inside'));
  expect(layer('over')).toBeGreaterThan(layer('inside'));
  expect(layer('outside')).toBeGreaterThan(layer('over'));

  const draft = { moving: { ids: new Set(['inside']), x: 1, y: 0 } };
  const carried = createFlowNodes()({ scene, mounted, draft }).find(({ id }) => id === 'inside');
  expect(carried?.zIndex).toBeGreaterThan(layer('over'));
});

test('shows frames of somebody else that are nested thousands of levels deep', () => {
  const frames = Array.from({ length: 20_000 }, (_, level): BoardNode => {
    return {
      id: `${level}`,
      type: 'frameNode',
      position: { x: 1, y: 0 },
      data: {},
      parentId: level ? `${level - 1}` : '',
    };
  });
  expect(createScene(frames.toReversed()).items.at(-1)).toMatchObject({ id: '19999', x: 20_000 });
});
