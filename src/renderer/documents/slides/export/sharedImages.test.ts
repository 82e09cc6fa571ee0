// @vitest-environment jsdom
import { FabricImage } from 'fabric';
import { expect, test } from 'vitest';
import { referToImages } from './sharedImages.ts';

test('refers to the images that the canvas library writes, and keeps their crop', () => {
  const element = new Image(300, 200);
  element.src = 'blob:photo';
  const svg = new FabricImage(element, { width: 100, height: 80, cropX: 20, cropY: 10, opacity: 0.5 }).toSVG();
  const shared = referToImages(svg, (address, size) => `${address} ${size}`.replaceAll('"', ''));
  expect(shared).not.toContain('<image');
  expect(shared).toMatch(/<g style="[^"]*opacity: 0.5[^"]*"[^>]*clip-path="url\(#imageCrop_\d+\)"/);
  expect(shared).toContain('<use xlink:href="#blob:photo width=300 height=200" x="-70" y="-50"></use></g>');
  expect(referToImages(svg, () => null)).toBe(svg);
});
