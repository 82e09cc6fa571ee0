import { expect, test, vi } from 'vitest';
import { node } from '../../../../shared/board/testBoards.ts';
import { addToast } from '../../../ui/index.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { openDrawingFromNode } from './drawOnPicture.ts';

const openNext = vi.hoisted(() => vi.fn());
vi.mock('../../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => openNext }));
vi.mock('../../../board/nodes/picture/drawPicture.ts', () => ({
  drawPicture: () => ({ width: 4, height: 3, convertToBlob: async () => new Blob() }),
}));
vi.mock('../../../board/assets/dataUrlOf.ts', () => ({ dataUrlOf: async () => 'data:' }));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('../session/drawingCalls.ts', () => ({ callDrawings: vi.fn(), drawingSpaceOf: () => ({ kind: 'personal' }) }));
vi.mock('../../../project/session/readServerBoard.ts', () => ({ readAllNodes: async () => [{ id: 'duplicate' }] }));
vi.stubGlobal('createImageBitmap', vi.fn());

const image = { ...node('image'), type: 'mediaNode', data: { assetId: 'a'.repeat(64) } };
const assets = { readFile: async () => new Blob() };
const canvas = { board: { boardId: 'house' }, viewId: null, assets, content: () => ({ nodes: [image] }) } as never;

test('creates no second slides for an image if the server could not be asked for the first ones', async () => {
  const made = { id: 'slides', boardId: 'house', sourceAssetId: image.data.assetId, updatedAt: null };
  vi.mocked(callDrawings).mockResolvedValueOnce({ ok: true, documents: [], isComplete: false } as never);
  await openDrawingFromNode(canvas, image);
  expect(callDrawings).toHaveBeenCalledTimes(1);
  expect(addToast).toHaveBeenCalledWith(
    expect.objectContaining({ type: 'warning', actions: [expect.anything(), expect.anything()] }),
  );
  vi.mocked(callDrawings).mockResolvedValueOnce({ ok: true, documents: [made], isComplete: false } as never);
  await openDrawingFromNode(canvas, image);
  expect(openNext).toHaveBeenCalledWith('slides', { id: 'house', document: 'slides' });
});

test('opens the slides of this image if another project or a duplicate on another board has newer ones', async () => {
  const { assetId: sourceAssetId } = image.data;
  const documents = [
    { id: 'ours', boardId: 'house', sourceAssetId, updatedAt: '2026-01-01' },
    { id: 'other', boardId: 'house', sourceAssetId, sourceNodeId: 'duplicate@0', updatedAt: '2026-03-03' },
    { id: 'theirs', boardId: 'copied-house', sourceAssetId, updatedAt: '2026-02-02' },
  ];
  vi.mocked(callDrawings).mockResolvedValueOnce({ ok: true, documents, isComplete: true } as never);
  await openDrawingFromNode(canvas, image);
  expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: 'ours' });
});
