import { expect, test, vi } from 'vitest';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import { node } from '../../../../shared/board/testBoards.ts';
import { openPage } from '../../../platform/pages/navigation.ts';
import { readAllNodes } from '../../../project/session/readServerBoard.ts';
import { addToast } from '../../../ui/index.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { openDrawingFromNode } from './drawOnPicture.ts';

const openNext = vi.hoisted(() => vi.fn());
vi.mock('../../../platform/pages/navigation.ts', () => ({ openPageFromHere: () => openNext, openPage: vi.fn() }));
vi.mock('../../../board/nodes/picture/drawPicture.ts', () => ({
  drawPicture: () => ({ width: 4, height: 3, convertToBlob: async () => new Blob() }),
}));
vi.mock('../../../board/assets/dataUrlOf.ts', () => ({ dataUrlOf: async () => 'data:' }));
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn() }));
vi.mock('../session/drawingCalls.ts', () => ({ callDrawings: vi.fn(), drawingSpaceOf: () => ({ kind: 'personal' }) }));
vi.mock('../../../project/session/readServerBoard.ts', () => ({ readAllNodes: vi.fn(async () => []) }));
vi.stubGlobal('createImageBitmap', vi.fn());

const image = { ...node('image'), type: 'mediaNode', data: { assetId: 'a'.repeat(64) } };
const content = () => ({ nodes: [image, { ...image, id: 'duplicate' }] });
const assets = { readFile: async () => new Blob() };
const canvas = { board: { boardId: 'house' }, viewId: null, assets, content } as never;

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

test('opens the slides of this project if another project has newer slides for the same image', async () => {
  const { assetId: sourceAssetId } = image.data;
  const documents = [
    { id: 'ours', boardId: 'house', sourceAssetId, updatedAt: '2026-01-01' },
    { id: 'theirs', boardId: 'copied-house', sourceAssetId, updatedAt: '2026-02-02' },
  ];
  vi.mocked(callDrawings).mockResolvedValueOnce({ ok: true, documents, isComplete: true } as never);
  await openDrawingFromNode(canvas, image);
  expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: 'ours' });
});

test('opens the slides of the image itself, and never those of a duplicate on the same board', async () => {
  const slidesOf = (nodeId: string, updatedAt: string) => ({
    id: `slides of ${nodeId}`,
    boardId: 'house',
    sourceAssetId: image.data.assetId,
    sourceNodeId: `${nodeId}@0`,
    updatedAt,
  });
  const documents = [
    slidesOf('image', '2026-01-01'),
    slidesOf('deleted', '2026-02-02'),
    slidesOf('duplicate', '2026-03-03'),
  ];
  for (const [first, opened] of ['image', 'deleted'].entries()) {
    const listed = { ok: true, documents: documents.slice(first), isComplete: true };
    vi.mocked(callDrawings).mockResolvedValueOnce(listed as never);
    await openDrawingFromNode(canvas, image);
    expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: `slides of ${opened}` });
  }
});

test('creates own slides for an image that was copied from another board of the project', async () => {
  const ofOriginal = {
    ...{ id: 'slides', boardId: 'house', updatedAt: null, document: { id: 'new' } },
    ...{ sourceAssetId: image.data.assetId, sourceNodeId: 'original@0' },
  };
  const answer = { ok: true, documents: [ofOriginal], isComplete: true, document: { id: 'new' } };
  vi.mocked(callDrawings).mockResolvedValue(answer as never);
  vi.mocked(readAllNodes).mockResolvedValueOnce([image, { ...image, id: 'original' }]);
  await openDrawingFromNode(canvas, image);
  expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: 'new' });
  vi.mocked(readAllNodes).mockResolvedValueOnce(null);
  vi.mocked(addToast).mockClear();
  openNext.mockClear();
  await openDrawingFromNode(canvas, image);
  expect(openNext).not.toHaveBeenCalled();
  // The original was deleted meanwhile.
  vi.mocked(addToast).mock.lastCall?.[0].actions?.[0]?.onClick();
  await vi.waitFor(() => expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: 'slides' }));
});

test('does not open the slides from before the image was rotated', async () => {
  const documents = [
    { id: 'upright', boardId: 'house', sourceAssetId: image.data.assetId, sourceNodeId: 'image@0' },
    { id: 'turned', boardId: 'house', sourceAssetId: image.data.assetId, sourceNodeId: 'image@1' },
  ];
  const turns = [
    [90, 'turned'],
    [0, 'upright'],
  ] as const;
  for (const [rotation, id] of turns) {
    vi.mocked(callDrawings).mockResolvedValueOnce({ ok: true, documents, isComplete: true } as never);
    await openDrawingFromNode(canvas, { ...image, data: { ...image.data, rotation } });
    expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: id });
  }
});

test('offers the slides from before the image was cropped, which gave it another asset', async () => {
  const documents = [{ id: 'uncropped', boardId: 'house', sourceAssetId: 'b'.repeat(64), sourceNodeId: 'image@0' }];
  const answer = { ok: true, documents, isComplete: true, document: { id: 'new' } };
  vi.mocked(callDrawings)
    .mockResolvedValueOnce(answer as never)
    .mockResolvedValueOnce(answer as never);
  vi.mocked(addToast).mockClear();
  await openDrawingFromNode(canvas, image);
  expect(openNext).toHaveBeenLastCalledWith('slides', { id: 'house', document: 'new' });
  vi.mocked(addToast).mock.lastCall?.[0].actions?.[0]?.onClick();
  expect(openPage).toHaveBeenCalledWith('slides', { id: 'house', document: 'uncropped' });
});

test('creates other slides for an image that is rotated or cropped while the first ones are being created', async () => {
  const readFile = vi.fn(() => new Promise(() => {}));
  const board = { board: { boardId: 'house' }, assets: { readFile }, content } as never;
  vi.mocked(callDrawings).mockResolvedValue({ ok: true, documents: [], isComplete: true } as never);
  const changes: PlainRecord[] = [{}, {}, { rotation: 90 }, { assetId: 'c'.repeat(64) }];
  for (const change of changes) {
    void openDrawingFromNode(board, { ...image, data: { ...image.data, ...change } });
  }
  await vi.waitFor(() => expect(readFile).toHaveBeenCalledTimes(3));
});
