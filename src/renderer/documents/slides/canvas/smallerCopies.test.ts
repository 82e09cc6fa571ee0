// @vitest-environment jsdom
import { FabricImage } from 'fabric';
import { expect, test, vi } from 'vitest';
import './smallerCopies.ts';

test.each([800, 300, 130, 60])('draws a plan of 1600 pixels from less than twice %i pixels', (drawnWidth) => {
  class Surface {
    readonly width: number;
    constructor(width: number) {
      this.width = width;
    }
    getContext = () => ({ drawImage: () => {} });
    transferToImageBitmap = () => ({ width: this.width, height: 1 });
  }
  vi.stubGlobal('OffscreenCanvas', Surface);
  const plan = Object.defineProperties(new Image(), { naturalWidth: { value: 1600 }, naturalHeight: { value: 1100 } });
  const scale = drawnWidth / 1600;
  const drawImage = vi.fn();
  const pen = { drawImage, getTransform: () => ({ a: scale, b: 0, c: 0, d: scale }) };
  new FabricImage(plan, { width: 1600, height: 1100 })._renderFill(pen as unknown as CanvasRenderingContext2D);
  const [copy] = drawImage.mock.lastCall ?? [];
  expect(copy.width).toBeGreaterThanOrEqual(drawnWidth);
  expect(copy.width).toBeLessThan(drawnWidth * 2);
});
