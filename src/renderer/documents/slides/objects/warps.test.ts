import { expect, test } from 'vitest';
import { mappedBorderBounds, type Quad, rotateOrFlipWarp, scaleQuadByHandle, type WarpOperation } from './warps.ts';

const square = quadOf(0, 0, 10, 10);

function quadOf(left: number, top: number, right: number, bottom: number): Quad {
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ];
}

const rounded = (points: readonly { x: number; y: number }[]) =>
  points.map(({ x, y }) => [Math.round(x) + 0, Math.round(y) + 0]);

test.each([
  ['a corner', 2, { x: 10, y: 10 }, { x: 20, y: 30 }, {}, quadOf(0, 0, 20, 30)],
  ['a corner with its ratio', 2, { x: 10, y: 10 }, { x: 20, y: -30 }, { keepRatio: true }, quadOf(0, 0, -30, -30)],
  ['a corner from the center', 2, { x: 10, y: 10 }, { x: 15, y: 15 }, { fromCenter: true }, quadOf(-5, -5, 15, 15)],
  ['the top side', 4, { x: 5, y: 0 }, { x: 9, y: -10 }, {}, quadOf(0, -10, 10, 10)],
  ['the right side', 5, { x: 10, y: 5 }, { x: 20, y: 9 }, {}, quadOf(0, 0, 20, 10)],
])('scales by %s', (_, handle, start, end, options, expected) => {
  expect(rounded(scaleQuadByHandle(square, handle, start, end, options))).toEqual(rounded(expected));
});

test.each<[WarpOperation, string]>([
  ['rotate180', 'cdab'],
  ['rotateCw', 'bcda'],
  ['flipH', 'badc'],
  ['flipV', 'dcba'],
])('%s moves the corners and the grid alike', (operation, order) => {
  const names = new Map(rounded(square).map((corner, index) => [String(corner), 'abcd'[index]]));
  const nameOf = (points: readonly { x: number; y: number }[]) =>
    rounded(points)
      .map((corner) => names.get(String(corner)))
      .join('');
  const warped = rotateOrFlipWarp({ corners: square }, operation);
  expect('corners' in warped && nameOf(warped.corners)).toBe(order);

  const grid = Array.from({ length: 16 }, (_, at) => ({ x: ((at % 4) * 10) / 3, y: (Math.floor(at / 4) * 10) / 3 }));
  const turned = rotateOrFlipWarp({ grid }, operation);
  const corners = 'grid' in turned ? [0, 3, 15, 12].map((at) => turned.grid[at] as { x: number; y: number }) : [];
  expect(nameOf(corners)).toBe(order);
});

test('returns the whole pixels that a mapped border covers', () => {
  const bounds = mappedBorderBounds((u, v) => ({ x: 2 * u + v, y: v * v }), { u0: 0, u1: 1, v0: -1, v1: 1 });
  expect(bounds).toEqual({ x: -1, y: 0, width: 4, height: 1 });
});
