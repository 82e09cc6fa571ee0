// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { newSticker } from '../tools/newNodes.ts';
import { changeStickerShape } from './selectionEdits.ts';

test.each([
  ['of the usual size', 1, { width: 240, height: 88 }, 14],
  ['that was added to a zoomed-out board', 0.1, { width: 1920, height: 704 }, 112],
])('a note %s becomes a callout in which its text fits', (_case, zoom, style, fontSize) => {
  const boardId = 'board_1';
  const { node } = newSticker({ x: 0, y: 0 }, { zoom });
  const board = createOpenBoard({ boardId, backEnd: createMemoryBackEnd({ boardId, body: { nodes: [node] } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: [node.id] });
  changeStickerShape(canvas, 'callout');
  expect(canvas.content().nodes).toMatchObject([{ style, data: { stickerShape: 'callout', textStyle: { fontSize } } }]);
});
