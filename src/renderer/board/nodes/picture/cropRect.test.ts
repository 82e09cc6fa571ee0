import { expect, test } from 'vitest';
import { croppedRect, shownRegion, unrotatedRegion } from './cropRect.ts';

test('keeps the remaining part of a cropped image at its place and size', () => {
  const node = { x: 100, y: 100, width: 200, height: 100 };
  // A square node, so that the top and bottom quarters of the image are already hidden.
  const shown = shownRegion(node, { width: 800, height: 800 });
  expect(shown).toEqual({ x: 0, y: 0.25, width: 1, height: 0.5 });
  expect(croppedRect(node, shown, shown)).toEqual(node);
  const rightHalf = { x: 0.5, y: 0, width: 0.5, height: 1 };
  expect(croppedRect(node, shown, rightHalf)).toEqual({ x: 200, y: 50, width: 100, height: 200 });
});

test('crops the same part of the stored image when the picture is rotated', () => {
  const topLeft = { x: 0, y: 0, width: 0.5, height: 0.25 };
  expect(unrotatedRegion(topLeft, 0)).toEqual(topLeft);
  // The top of a picture that is rotated clockwise is the left side of the stored image.
  expect(unrotatedRegion(topLeft, 1)).toEqual({ x: 0, y: 0.5, width: 0.25, height: 0.5 });
  expect(unrotatedRegion(topLeft, 2)).toEqual({ x: 0.5, y: 0.75, width: 0.5, height: 0.25 });
  expect(unrotatedRegion(topLeft, 3)).toEqual({ x: 0.75, y: 0, width: 0.25, height: 0.5 });
});
