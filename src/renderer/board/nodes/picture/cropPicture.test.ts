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
  ['single_tile', 0, { sizeWidthMm: 1200, sizeHeightMm: 150, longSideMm: 600 }],
  ['single_tile', 90, { sizeWidthMm: 1200, sizeHeightMm: 150, longSideMm: 1200 }],
])('keeps the scale of a cropped material (%s, rotated by %i°)', async (sizeBasis, rotation, size) => {
  vi.stubGlobal('createImageBitmap', async () => ({ width: 800, height: 100, close() {} }));
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => ({ translate() {}, rotate() {}, drawImage() {}, getImageData: drawTile });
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

/** One tile with light joints at the left and the top. */
function drawTile(_x: number, _y: number, width: number, height: number) {
  const data = new Uint8ClampedArray(width * height * 4).fill(120);
  for (let pixel = 0; pixel < width * height; pixel += 1) {
    if (pixel % width < 2 || pixel < width * 2) data.fill(220, pixel * 4, pixel * 4 + 4);
  }
  return { data };
}
