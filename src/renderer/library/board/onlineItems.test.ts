// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { addPictures } from '../../board/clipboard/pictures.ts';
import { shownMaterialSize } from '../../board/nodes/picture/materialFile.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { readOnlinePicture } from './onlineItems.ts';

vi.mock('../../board/clipboard/importPictures.ts', () => ({
  readPictures: async ([file]: File[]) => ({
    pictures: [{ file, image: file, fileName: file?.name, natural: { width: 40, height: 30 } }],
    others: [],
  }),
  confirmLargePictures: async () => [],
}));

test('keeps the real size of a material on the board, also if its picture is rotated', async () => {
  const size = { sizeWidthMm: 1200, sizeHeightMm: 150, sizeBasis: 'texture_repeat' };
  const item = { id: 'oak', name: 'Oak', tags: [], thumbnailUrl: 'oak.png', ...size };
  const invoke = async (channel: string) =>
    channel === 'online-library:detail' ? { item } : { buffer: new Uint8Array([1]), contentType: 'image/png' };
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, invoke });
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no preview')));
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  await addPictures(canvas, [await readOnlinePicture('oak')], { x: 0, y: 0 });
  const sizes = canvas.content().nodes.flatMap((node) => {
    const rotated = { ...node, data: { ...node.data, rotation: 90 } };
    return [shownMaterialSize(node), shownMaterialSize(rotated)];
  });
  expect(sizes).toEqual([size, { ...size, sizeWidthMm: 150, sizeHeightMm: 1200 }]);
});
