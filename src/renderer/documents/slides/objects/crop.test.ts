// @vitest-environment jsdom
import { FabricImage } from 'fabric';
import { expect, test } from 'vitest';
import { cropImage, shownPart } from './crop.ts';

function picture(look: object): FabricImage {
  const element = Object.assign(document.createElement('img'), { width: 200, height: 100 });
  const image = new FabricImage(element, { originX: 'center', originY: 'center', left: 300, top: 300, ...look });
  // Fixes the size of the file at 200 by 100, so that the crop fractions don't depend on loading a
  // picture.
  Object.defineProperty(image, 'getOriginalSize', { value: () => ({ width: 200, height: 100 }) });
  return image;
}
const PAGE = { width: 800, height: 600 };
const RIGHT_HALF = { x: 0.5, y: 0, width: 0.5, height: 1 };

// The center of the right half is 50 file pixels from the center of the image. Doubled, this moves
// it from 300 to 400; flipped, to 250; rotated by 90 degrees, it moves down to 350.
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
  cropImage(image, RIGHT_HALF, PAGE);
  expect(image.getCenterPoint().x).toBeCloseTo(center.x);
  expect(image.getCenterPoint().y).toBeCloseTo(center.y);
  expect(shownPart(image)).toEqual(RIGHT_HALF);
});

// The image shows the left 100 pixels of its file. At 750, the right half would move to 850 and is
// pulled back; the full width of 200 only fits at 700. At 790, it already reaches 840, and that
// limit remains.
test.each([
  ['on the page', 750, RIGHT_HALF, 750],
  ['on the page', 750, { x: 0, y: 0, width: 1, height: 1 }, 700],
  ['as far on the page as before', 790, RIGHT_HALF, 790],
])('keeps an image at the edge %s when it is cropped again', (_case, left, region, expected) => {
  const image = picture({ width: 100, height: 100, left });
  cropImage(image, region, PAGE);
  expect(image.getCenterPoint().x).toBeCloseTo(expected);
});
