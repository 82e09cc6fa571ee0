/*
 * Checks which layer the next save replaces. A helper builds a photo with the given layers, and
 * each case compares its topmost visible layer with the same two saved ids.
 */
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { LAYER_STACK_SCHEMA } from '../../../shared/layers/layerStack.ts';
import { replacedLayerOf } from './saveVisualization.ts';

vi.mock('../../project/index.ts', () => ({ openBoards: new Map(), projects: {} }));

/**
 * One id serves as source, result and mask, because the choice depends on layer ids alone.
 */
const PHOTO = 'a'.repeat(64);

function photoWith(layerIds: readonly string[], visibleLayerIds: string[]): BoardNode {
  const frame = { width: 800, height: 600 };
  const layers = layerIds.map((layerId) => ({
    ...{ layerId, createdAt: '2030-01-01T00:00:00.000Z', name: null, promptSummary: '', opacity: 1 },
    ...{ resultAssetId: PHOTO, maskAssetId: PHOTO, boardId: 'b', nodeId: 'n', sizeRule: 'same' },
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
  }));
  const layerStack = {
    ...{ schema: LAYER_STACK_SCHEMA, stackId: 'stack_one', ownerUserId: 'mina', frame, layers },
    base: { sourceAssetId: PHOTO, ...frame },
    view: { assetId: null, versionLayerId: layerIds.at(-1) ?? null, visibleLayerIds },
  };
  return { id: 'n', type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId: PHOTO, layerStack } };
}

// In the second case, "layer_tile" was saved but never reached the stack, so the earlier
// "layer_oak" is found. In the third, "layer_edit" lies on top and is not among the saved ids.
test.each([
  ['the last saved layer', ['layer_oak', 'layer_tile'], ['layer_tile'], 'layer_tile'],
  ['the one before if the last one has failed', ['layer_oak'], ['layer_oak'], 'layer_oak'],
  ['no layer if the picture was edited since', ['layer_oak', 'layer_edit'], ['layer_oak', 'layer_edit'], null],
  ['no layer if the user has hidden it', ['layer_oak'], [], null],
])('replaces %s', (_case, layerIds, visibleIds, replaced) => {
  expect(replacedLayerOf(photoWith(layerIds, visibleIds), ['layer_oak', 'layer_tile'])).toBe(replaced);
});
