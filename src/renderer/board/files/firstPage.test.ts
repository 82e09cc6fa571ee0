import { expect, test, vi } from 'vitest';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { addMissingFirstPage } from './firstPage.ts';

test.each([
  ['a copied card without an image', undefined, true, 'new'],
  ['a card that has an image', 'old', true, 'old'],
  ['a card on a read-only board', undefined, false, undefined],
])('opening %s leaves it with the right one', async (_case, previewAssetId, editable, expected) => {
  const data = { assetId: 'a'.repeat(64), kind: 'pdf', fileName: 'plan.pdf', previewAssetId };
  const nodes = [{ id: 'card', type: 'documentFileNode', position: { x: 0, y: 0 }, data }];
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const assets = { saveImage: vi.fn(async () => ({ assetId: 'new' })) };
  const canvas = { board, assets, isEditable: () => editable } as unknown as BoardCanvasCore;
  await addMissingFirstPage(canvas, 'card', async () => ({ picture: new Blob(), pageCount: 2, ratio: 1 }));
  expect(board.store.getState().content.nodes[0]?.data.previewAssetId).toBe(expected);
});
