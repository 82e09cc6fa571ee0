// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { addPictures } from './pictures.ts';

const note: BoardNode = { id: 'note', type: 'stickerNode', position: { x: 0, y: 0 }, data: {} };

test('lets the user redo an edit that was undone while a dropped image was being saved', async () => {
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
  const canvas = createCanvas({
    board: createOpenBoard({ boardId: 'board', backEnd }),
    assets: createMemoryAssets(),
    features: [],
  });
  const types = () => canvas.content().nodes.map(({ type }) => type);
  canvas.edit([{ type: 'nodes.add', nodes: [note] }]);

  const added = addPictures(canvas, [new Blob(['image'], { type: 'image/png' })], { x: 500, y: 500 });
  canvas.board.undo();
  expect(types()).toEqual([]);
  expect(await added).toBe(true);
  canvas.board.redo();
  expect(types().sort()).toEqual(['referenceNode', 'stickerNode']);
});
