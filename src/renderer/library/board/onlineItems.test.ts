// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest';
import type { OnlineItemForBoard } from '../../../shared/channels/onlineLibrary.ts';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { addPictures } from '../../board/clipboard/pictures.ts';
import { shownMaterialSize } from '../../board/nodes/picture/materialFile.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { placeCopiedItem, readOnlinePicture } from './onlineItems.ts';
import { type ShownBoard, showBoard } from './shownBoard.ts';

// The mock passes the file itself on as the image, so the size that a `MaterialFile` carries can
// reach `addPictures`. The natural size of 40 × 30 has nothing to do with the expected
// millimetres.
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
  // Answers both calls of `readOnlinePicture`: first the details of the item, then its media. One
  // byte is enough as a picture, because reading pictures is mocked above.
  const invoke = async (channel: string) =>
    channel === 'online-library:detail' ? { item } : { buffer: new Uint8Array([1]), contentType: 'image/png' };
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, invoke });
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no preview')));
  const board = createOpenBoard({ boardId: 'board', backEnd: createMemoryBackEnd({ boardId: 'board', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  await addPictures(canvas, [await readOnlinePicture('oak')], { x: 0, y: 0 });
  const sizes = canvas.content().nodes.flatMap((node) => {
    // The rotation is set on a copy of the node, not on the canvas. A quarter turn swaps the two
    // sides, so 1200 × 150 becomes 150 × 1200, while the basis stays the same.
    const rotated = { ...node, data: { ...node.data, rotation: 90 } };
    return [shownMaterialSize(node), shownMaterialSize(rotated)];
  });
  expect(sizes).toEqual([size, { ...size, sizeWidthMm: 150, sizeHeightMm: 1200 }]);
});

test('adds a stored material with its size, although the library can’t be reached any more', async () => {
  // A call to the main process while the item is placed would now end in a refusal instead of
  // null.
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, invoke: () => Promise.reject(new Error('offline')) });
  vi.spyOn(accountAssets, 'readFile').mockResolvedValue(new File(['x'], 'oak.png'));
  const putDown = vi.fn(async (_file: unknown) => null);
  // `showBoard` returns the function that unregisters the board. Without this cleanup, the board
  // would stay registered in the module for later tests.
  onTestFinished(showBoard({ boardId: 'board', putDown } as unknown as ShownBoard));
  const materialSize = { sizeWidthMm: 1200, sizeHeightMm: 150, sizeBasis: 'texture_repeat' };
  const item = { itemId: 'oak', assetId: 'stored', name: 'Oak', fileExt: '.png', mimeType: 'image/png', materialSize };
  // The item has no request id, so `placeCopiedItem` falls back to the shown board. Both ids must
  // match, otherwise it refuses with 'board_import_target_unavailable'.
  const target = { expectedBoardId: 'board', expectedUserId: currentExpectedUserId() };
  expect(await placeCopiedItem({ ...item, ...target } as OnlineItemForBoard)).toBeNull();
  // The file name is joined from the item's name and extension, not taken from the stored
  // 'oak.png'.
  expect(putDown.mock.lastCall?.[0]).toMatchObject({ name: 'Oak.png', materialSize });
});
