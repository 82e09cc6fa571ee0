// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createMemoryAssets } from '../../assets/memoryAssets.ts';
import { createCanvas } from '../../canvas/canvas.ts';
import { createMemoryBackEnd } from '../../store/memoryBackEnd.ts';
import { createOpenBoard } from '../../store/openBoard.ts';
import { cropPicture } from './cropPicture.ts';

const LEFT_HALF = { x: 0, y: 0, width: 0.5, height: 1 };

test.each([
  ['texture_repeat', 0, { sizeWidthMm: 600, sizeHeightMm: 150 }],
  // The left half of the rotated picture is the lower half of the stored image.
  ['texture_repeat', 90, { sizeWidthMm: 1200, sizeHeightMm: 75 }],
  ['single_tile', 0, { sizeWidthMm: 1200, sizeHeightMm: 150 }],
])('keeps the scale of a cropped material (%s, rotated by %i°)', async (sizeBasis, rotation, size) => {
  vi.stubGlobal('createImageBitmap', async () => ({ width: 800, height: 100, close() {} }));
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ translate() {}, rotate() {}, drawImage() {} });
      convertToBlob = async () => new Blob(['part'], { type: 'image/png' });
      width: number;
      height: number;
      constructor(width: number, height: number) {
        this.width = width;
        this.height = height;
      }
    },
  );
  const style = rotation ? { width: 100, height: 800 } : { width: 800, height: 100 };
  const data = { assetId: 'oak', rotation, sizeWidthMm: 1200, sizeHeightMm: 150, sizeBasis };
  const node = { id: 'oak', type: 'referenceNode', position: { x: 0, y: 0 }, style, data };
  const board = createOpenBoard({
    boardId: 'board',
    backEnd: createMemoryBackEnd({ boardId: 'board', body: { nodes: [node] } }),
  });
  const assets = { ...createMemoryAssets(), readFile: async () => new Blob(['image']) };
  const canvas = createCanvas({ board, assets, features: [] });
  await cropPicture(canvas, 'oak', LEFT_HALF, () => true);
  const [cropped] = canvas.content().nodes;
  expect(cropped?.data.assetId).not.toBe('oak');
  expect(cropped?.data).toMatchObject({ ...size, sizeBasis });
});
