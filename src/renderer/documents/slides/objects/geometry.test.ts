/*
 * Checks the calculations on strokes, polygons and image grids with small shapes whose results can
 * be worked out by hand. Strokes run along the x axis, so their pieces can be compared by x alone.
 * The grid test checks properties of the result, such as no overlaps, instead of exact places.
 */
import { expect, test } from 'vitest';
import { eraseFromPolyline, hasCrossingSides, picturePlaces, polygonArea, polygonLabelPoint } from './geometry.ts';

const line = (count: number) => Array.from({ length: count }, (_, x) => ({ x, y: 0 }));

test.each([
  [
    'the middle of seven points',
    line(7),
    { x: 3, y: 0 },
    [
      [0, 1],
      [5, 6],
    ],
  ],
  ['near the start', line(5), { x: 1, y: 0 }, [[3, 4]]],
  ['the middle of five points', line(5), { x: 2, y: 0 }, []],
  ['beside the stroke', line(5), { x: 2, y: 9 }, null],
  [
    'between two distant points',
    [
      { x: 0, y: 0 },
      { x: 100, y: 0 },
    ],
    { x: 50, y: 0 },
    [],
  ],
])('the eraser cuts %s', (_case, points, eraser, left) => {
  // A touched segment loses both of its ends. At x = 3, the eraser therefore removes the points 2,
  // 3 and 4 of seven. Of five points, only 0 and 4 would remain around the middle, and single
  // points are dropped.
  const pieces = eraseFromPolyline(points, eraser, 0.5);
  // Null means that the stroke was not touched, while an empty list means that nothing of it is
  // left.
  expect(pieces?.map((piece) => piece.map(({ x }) => x)) ?? null).toEqual(left);
});

test.each([
  ['an L-shaped room', [0, 0, 9, 0, 9, 3, 3, 3, 3, 9, 0, 9], false],
  ['a bow tie', [0, 0, 9, 0, 0, 9, 9, 9], true],
  ['a room whose last corner is on its first wall', [0, 0, 9, 0, 9, 9, 4, 0], false],
  ['a room with one wrong corner', [0, 0, 9, 0, 9, 9, 4, -1], true],
])('finds crossing sides in %s', (_case, places, isCrossing) => {
  // Turns the flat list of numbers into points: even indexes are x, and the number after each is
  // y.
  const points = places.flatMap((x, index) => (index % 2 ? [] : { x, y: places[index + 1] ?? 0 }));
  expect(hasCrossingSides(points)).toBe(isCrossing);
});

test('finds no crossing sides in rectangles between the pixels of the page', () => {
  // The fractions cause rounding errors at the corners, where neighboring sides could otherwise
  // seem to cross.
  const rectangles = Array.from({ length: 500 }, (_, index) => {
    const [x, y, width, height] = [3, 7, 11, 13].map((prime) => 50 + ((index * prime) % 997) / 0.51) as [
      number,
      number,
      number,
      number,
    ];
    return [
      { x, y },
      { x: x + width, y },
      { x: x + width, y: y + height },
      { x, y: y + height },
    ];
  });
  expect(rectangles.filter(hasCrossingSides)).toEqual([]);
});

test('places the label of an L-shaped room in the center of its bounding box if the centroid is outside of the room', () => {
  const points = [
    [0, 0],
    [100, 0],
    [100, 10],
    [10, 10],
    [10, 100],
    [0, 100],
  ].map(([x = 0, y = 0]) => ({ x, y }));
  // The arms have areas of 1000 and 900. Their common centroid is near (28.7, 28.7), outside of
  // both, as each is only 10 thick.
  expect(polygonArea(points)).toBe(1900);
  expect(polygonLabelPoint(points)).toEqual({ x: 50, y: 50 });
});

// Dropped images fill 60% of the page, here 600 by 420. The center of their grid must stay between
// 300 and 700 across and 210 and 490 down, so a drop at (990, 10) ends at (700, 210).
test.each([
  { count: 2 },
  { count: 3 },
  { count: 5 },
  { count: 12 },
  { count: 4, dropPoint: { x: 650, y: 300 }, center: { x: 650, y: 300 } },
  { count: 4, dropPoint: { x: 990, y: 10 }, center: { x: 700, y: 210 } },
])('places $count new images side by side on the page, around $dropPoint', ({ count, dropPoint, center }) => {
  const page = { width: 1000, height: 700 };
  const places = picturePlaces(count, page, dropPoint ?? { x: 0, y: 0 }, dropPoint !== undefined);
  const middleOf = (axis: 'x' | 'y') => places.reduce((sum, place) => sum + place[axis], 0) / count;
  if (center)
    expect([middleOf('x'), middleOf('y')]).toEqual([center.x, center.y].map((value) => expect.closeTo(value)));
  // Compares each pair once. Two boxes overlap only if their centers are too close on both axes.
  const overlaps = places.flatMap((a, index) =>
    places
      .slice(index + 1)
      .filter((b) => Math.abs(a.x - b.x) < (a.width + b.width) / 2 && Math.abs(a.y - b.y) < (a.height + b.height) / 2),
  );
  expect(overlaps).toEqual([]);
  for (const { x, y, width, height } of places) {
    expect(Math.min(x - width / 2, y - height / 2)).toBeGreaterThan(0);
    expect(Math.max(x + width / 2 - page.width, y + height / 2 - page.height)).toBeLessThan(0);
  }
});
