/*
 * Checks the search for the vanishing point and the room cage built from such a point. The first
 * test draws lines towards a known target, mixes in unrelated ones and expects the target back.
 * The second needs no lines and checks the geometry of the cage directly.
 */
import { expect, it } from 'vitest';
import type { Point } from '../../../../shared/board/model.ts';
import { cageFaces, cageFromVanishingPoint } from '../roomCage.ts';
import { findVanishingPoint } from './vanishingPoint.ts';

const SIZE = { width: 1600, height: 900 };
const between = (from: Point, to: Point, share: number): Point => ({
  x: from.x + (to.x - from.x) * share,
  y: from.y + (to.y - from.y) * share,
});
/**
 * Stops at 60 % of the way, because a line that reaches past the target would not count as leading
 * to it.
 */
const lineTo = (target: Point) => (from: Point) => ({ start: from, end: between(from, target, 0.6), score: 1 });
const CORNERS = [
  { x: 0, y: 0 },
  { x: 1, y: 0.1 },
  { x: 1, y: 1 },
  { x: 0, y: 0.9 },
  { x: 0.2, y: 1 },
];

it('finds the vanishing point of a room, even if the picture contains other lines', () => {
  const target = { x: 0.62, y: 0.44 };
  const furniture = [
    { start: { x: 0.1, y: 0.5 }, end: { x: 0.5, y: 0.5 }, score: 1 },
    { start: { x: 0.3, y: 0.2 }, end: { x: 0.3, y: 0.9 }, score: 1 },
    { start: { x: 0.1, y: 0.2 }, end: { x: 0.3, y: 0.6 }, score: 1 },
  ];
  const found = findVanishingPoint([...furniture, ...CORNERS.map(lineTo(target))], SIZE);
  expect(found?.x).toBeCloseTo(target.x, 2);
  expect(found?.y).toBeCloseTo(target.y, 2);
  // Only the oblique line passes the angle filter, and a single line has no crossing.
  expect(findVanishingPoint(furniture, SIZE)).toBeNull();
});

it('makes every edge along the depth of the cage lead to the vanishing point', () => {
  const target = { x: 0.62, y: 0.44 };
  const { floor, left } = cageFaces(cageFromVanishingPoint(target));
  const [backLeft, , , nearLeft] = floor;
  // If the edge leads to the target, the share measured in x must also give the right y.
  const share = (target.x - backLeft.x) / (target.x - nearLeft.x);
  expect(between(target, nearLeft, share).y).toBeCloseTo(backLeft.y, 9);
  expect(left[2]).toEqual(backLeft);
});
