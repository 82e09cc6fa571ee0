// @vitest-environment jsdom
import { FabricImage } from 'fabric';
import { expect, test } from 'vitest';
import { cropImage, shownPart } from './crop.ts';

function picture(look: object): FabricImage {
  const element = Object.assign(document.createElement('img'), { width: 200, height: 100 });
  const image = new FabricImage(element, { originX: 'center', originY: 'center', left: 300, top: 300, ...look });
  Object.defineProperty(image, 'getOriginalSize', { value: () => ({ width: 200, height: 100 }) });
  return image;
}
const RIGHT_HALF = { x: 0.5, y: 0, width: 0.5, height: 1 };

test.each([
  [
    { width: 200, height: 100, scaleX: 2, scaleY: 2 },
    { x: 400, y: 300 },
  ],
  [
    { width: 200, height: 100, flipX: true },
    { x: 250, y: 300 },
  ],
  [
    { width: 200, height: 100, angle: 90 },
    { x: 300, y: 350 },
  ],
])('keeps the position of the visible part of %j', (look, center) => {
  const image = picture(look);
  cropImage(image, RIGHT_HALF);
  expect(image.getCenterPoint().x).toBeCloseTo(center.x);
  expect(image.getCenterPoint().y).toBeCloseTo(center.y);
  expect(shownPart(image)).toEqual(RIGHT_HALF);
});
