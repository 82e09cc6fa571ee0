// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { coreFeature } from '../coreFeature.ts';
import { handleBoardKey } from '../keyboard/boardKeys.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { addPictures } from './pictures.ts';

const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };

/** `whileSaving` is called once, while the first image is being saved. */
function openBoard(whileSaving?: () => void) {
  vi.stubGlobal(
    'Image',
    class {
      naturalWidth = 40;
      naturalHeight = 30;
      onload?: () => void;
      set src(_url: string) {
        queueMicrotask(() => this.onload?.());
      }
    },
  );
  vi.stubGlobal('createImageBitmap', () => Promise.reject(new Error('no preview')));
  Object.assign(URL, { createObjectURL: () => 'blob:1', revokeObjectURL() {} });
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: { nodes: [] } });
  const assets = createMemoryAssets();
  const canvas = createCanvas({
    board: createOpenBoard({ boardId: 'board', backEnd }),
    assets: {
      ...assets,
      saveImage(image, place) {
        whileSaving?.();
        whileSaving = undefined;
        return assets.saveImage(image, place);
      },
    },
    features: [coreFeature],
  });
  const press = (key: string) => handleBoardKey(canvas, new KeyboardEvent('keydown', { key, ctrlKey: true }));
  return {
    canvas,
    types: () => canvas.content().nodes.map(({ type }) => type),
    dropImage: () => addPictures(canvas, [new Blob(['image'], { type: 'image/png' })], { x: 500, y: 500 }),
    undo: () => press('z'),
    redo: () => press('y'),
  };
}

test('lets the user redo an edit that was undone while a dropped image was being saved', async () => {
  const { canvas, types, dropImage, undo, redo } = openBoard();
  const added = dropImage();
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  undo();
  expect(types()).toEqual([]);
  expect(await added).toBe(true);
  redo();
  expect(types().sort()).toEqual(['referenceNode', 'stickerNode']);
});

test('undoes a dropped image that is still being saved instead of the edit before', async () => {
  const { canvas, types, dropImage, undo, redo } = openBoard(() => undo());
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);
  await dropImage();
  expect(types()).toEqual(['stickerNode']);
  redo();
  expect(types().sort()).toEqual(['referenceNode', 'stickerNode']);
});
