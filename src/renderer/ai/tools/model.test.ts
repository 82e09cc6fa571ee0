/*
 * Checks that reading the model settings brings a side saved as a plain id and one saved as a
 * record into one shape, in which the board's asset collector finds both ids.
 */
import { expect, test } from 'vitest';
import { collectBoardAssetIds } from '../../../shared/board/assets/boardAssetIdCollector.ts';
import { readModelSettings } from './model.ts';

test('the pictures of the other sides belong to the board that contains the settings', () => {
  const settings = readModelSettings({ views: { left: 'side', back: { assetId: 'rear' } } });
  expect(collectBoardAssetIds({ nodes: [{ id: 'node', data: { generation: { settings } } }] })).toEqual([
    'side',
    'rear',
  ]);
});
