/*
 * Checks the mask functions on tiny pictures whose results can be followed by hand. Masks are
 * drawn as rows of signs, and expected outlines are written as SVG paths.
 */
import { expect, test } from 'vitest';
import { boundsOfMask, floodMask, outlineOfMask } from './pixelMask.ts';

/**
 * A `#` becomes 1 and any other sign 0. All rows need the length of the first one, which sets the
 * width.
 */
function maskOf(...rows: string[]) {
  const width = rows[0]?.length ?? 0;
  return { bytes: Uint8Array.from(rows.join(''), (sign) => Number(sign === '#')), width, height: rows.length };
}

// The hole of the ring starts at 1 2, because the pixel below the hole is the first one found with
// an unselected pixel above it.
test.each([
  ['one pixel', maskOf('#'), 'M0 0h1v1h-1v-1z'],
  ['a ring with a hole', maskOf('###', '#.#', '###'), 'M0 0h3v3h-3v-3zM1 2h1v-1h-1v1z'],
  ['two areas', maskOf('#.#'), 'M0 0h1v1h-1v-1zM2 0h1v1h-1v-1z'],
  ['pixels that touch at a corner', maskOf('#.', '.#'), 'M0 0h1v1h1v1h-1v-1h-1v-1z'],
  ['nothing', maskOf('..'), ''],
])('traces the outline of %s along the edges of its pixels', (_, mask, outline) => {
  expect(outlineOfMask(mask)).toBe(outline);
});

test('stops the magic wand at another color, or finds the color everywhere', () => {
  // Two white areas, separated by a black column.
  const colors = ['ffffff', 'f8f8f8', '000000', 'ffffff'];
  // Two equal rows of four pixels, each color extended by an opaque alpha byte.
  const pixels = Uint8ClampedArray.from(
    [...colors, ...colors].flatMap((color) => [...Buffer.from(`${color}ff`, 'hex')]),
  );
  // The start point lies inside the pixel in column 0 of the second row, so this also checks that
  // coordinates are rounded down and that the fill reaches the row above.
  const select = (isContiguous: boolean, tolerance = 10) =>
    [...floodMask(pixels, { width: 4, height: 2 }, { x: 0.5, y: 1.5 }, { tolerance, isContiguous }).bytes].join('');
  // `f8` differs from `ff` by 7, which is within the tolerance of 10. The black column stops the
  // fill before the last column.
  expect(select(true)).toBe('11001100');
  expect(select(false)).toBe('11011101');
  expect(select(true, 0)).toBe('10001000');
});

test('returns the smallest box around a mask, and null for an empty mask', () => {
  expect(boundsOfMask(maskOf('....', '.##.', '..#.'))).toEqual({ x: 1, y: 1, width: 2, height: 2 });
  expect(boundsOfMask(maskOf('..'))).toBeNull();
});
