/*
 * Paints small floor plans into pixel data and compares the bounding boxes of the outlines that a
 * fill returns.
 */
import { expect, test } from 'vitest';
import { fillOutlines } from './floodFill.ts';

/** In the rows, "#" is a wall. */
function plan(rows: readonly string[], size: number) {
  const [width, height] = [(rows[0]?.length ?? 0) * size, rows.length * size];
  const data = new Uint8ClampedArray(width * height * 4).fill(255);
  for (let index = 0; index < width * height; index++) {
    const wall = rows[Math.floor(index / width / size)]?.[Math.floor((index % width) / size)] === '#';
    if (wall) data.fill(0, index * 4, index * 4 + 3);
  }
  return { data, width, height };
}

test('fills a room up to its walls and around a shaft, but not around the letters of its name', () => {
  const pixels = plan(['#######', '#.....#', '#..#..#', '#.....#', '#######', '......#'], 10);
  // This block of 4 by 4 pixels has 16 outline points, so it is too long to count as dust. It is
  // dropped for its area: 16 is below 5% of the 1384 filled pixels (about 69), while the shaft has
  // 100.
  for (const y of [33, 34, 35, 36]) pixels.data.fill(0, (y * pixels.width + 45) * 4, (y * pixels.width + 49) * 4);
  const rings = fillOutlines(pixels, { x: 15, y: 15 });
  const bounds = rings.map((ring) => {
    const [xs, ys] = [ring.map(({ x }) => x), ring.map(({ y }) => y)];
    return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  });
  expect(bounds).toEqual([
    [10, 10, 60, 40],
    [30, 20, 40, 30],
  ]);
  // Unchecked, this start would become index 349, a pixel at the end of the previous row.
  expect(fillOutlines(pixels, { x: -1, y: 5 })).toEqual([]);
});
