import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { claimPictures } from './referenceClaims.ts';

const nodes = [
  { id: 'n1', type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId: 'sofa' } },
  { id: 'n2', type: 'mediaNode', position: { x: 0, y: 0 }, data: { assetId: 'sofa', thumbnailAssetId: 'lamp' } },
] as unknown as BoardNode[];
const board = { boardId: 'copy', sourceBoardId: 'house', nodes };

beforeEach(() => setCurrentAccount({ userId: 'u', sessionIncarnation: 1 }));
afterEach(() => vi.restoreAllMocks());

it('returns the stored object of every image on a new board', async () => {
  const invoke = vi.fn(async (_channel: string, { sourceAssetIds }: { sourceAssetIds: string[] }) => ({
    assets: sourceAssetIds.map((assetId) => ({ assetId, assetObjectId: `object of ${assetId}` })),
  }));
  expect(await claimPictures(invoke as unknown as InvokeMain, board)).toEqual({
    boardId: 'copy',
    claims: [
      { nodeId: 'n1', path: 'data.assetId', assetId: 'sofa', assetObjectId: 'object of sofa' },
      { nodeId: 'n2', path: 'data.assetId', assetId: 'sofa', assetObjectId: 'object of sofa' },
      { nodeId: 'n2', path: 'data.thumbnailAssetId', assetId: 'lamp', assetObjectId: 'object of lamp' },
    ],
  });
});

it('does not fail if the server rejects the request', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const invoke = vi.fn().mockRejectedValue(new Error('board_asset_source_missing')) as unknown as InvokeMain;
  expect(await claimPictures(invoke, board)).toBeNull();
});
