/*
 * Checks tracing, edge refinement, candidate ranking and subject selection on small synthetic
 * masks built in code, so neither a model nor an image is needed. Inputs are simple shapes whose
 * areas, corners and edge positions can be worked out by hand. Expectations leave room for
 * smoothing and interpolation where exact values would be brittle.
 */
import { describe, expect, it } from 'vitest';
import type { AlphaMask } from '../../../../shared/vision/masks.ts';
import { rankDecoderCandidates } from './decoderCandidates.ts';
import { guidedFilterAlpha } from './guidedFilter.ts';
import { areaOf, maskAlphaToLoops } from './maskLoops.ts';
import { subjectOpacity } from './subjectOpacity.ts';

/** Creates a mask from text, in which "#" is inside. */
function maskOf(...rows: string[]): AlphaMask {
  // The rows are joined without separators, so they must all be as long as the first, which sets
  // the width.
  const alpha = Uint8Array.from(rows.join(''), (cell) => (cell === '#' ? 255 : 0));
  return { width: rows[0]?.length ?? 0, height: rows.length, alpha };
}

const blockOf = (side: number, hole = 0): AlphaMask => {
  const start = (side - hole) / 2;
  const isHole = (cell: number) => cell >= start && cell < start + hole;
  const alpha = new Uint8Array(side * side).map((_, pixel) =>
    isHole(pixel % side) && isHole(Math.floor(pixel / side)) ? 0 : 255,
  );
  return { width: side, height: side, alpha };
};

describe('outlines', () => {
  it('run clockwise around the mask, and the other way around holes', () => {
    const { loops, metrics } = maskAlphaToLoops(blockOf(40, 20));
    // The outer square covers 40 × 40 = 1600 and the hole 20 × 20 = 400, with a negative sign
    // because it runs the other way. Dividing by 100 before rounding absorbs the little area that
    // smoothing cuts off.
    expect(loops.map((loop) => Math.round(areaOf(loop) / 100))).toEqual([16, -4]);
    expect(metrics).toMatchObject({ inputLoopCount: 2, loopCount: 2, threshold: 127 });
  });

  it('keep the corners of a rectangle', () => {
    const [loop] = maskAlphaToLoops(blockOf(40)).loops;
    for (const [x, y] of [
      [0, 0],
      [40, 0],
      [40, 40],
      [0, 40],
    ])
      expect(loop).toContainEqual({ x, y });
  });

  it.each([
    ['nothing selected', maskOf('....', '....'), 0],
    ['an array of the wrong length', { ...maskOf('##'), height: 2 }, 0],
  ])('are empty for %s', (_, mask, count) => {
    // This count is taken before small outlines are dropped, so 0 means that nothing was traced at
    // all.
    expect(maskAlphaToLoops(mask, { minArea: 0.5 }).metrics.inputLoopCount).toBe(count);
  });

  it('have no more points than allowed', () => {
    const side = 64;
    const alpha = new Uint8Array(side * side).map((_, pixel) => {
      const [x, y] = [pixel % side, Math.floor(pixel / side)];
      return Math.hypot(x - 32, y - 32) < 20 + 6 * Math.sin(8 * Math.atan2(y - 32, x - 32)) ? 255 : 0;
    });
    const { loops } = maskAlphaToLoops({ width: side, height: side, alpha }, { maxPointsPerLoop: 5 });
    // The requested 5 is raised to 12, the lowest limit that the options accept.
    expect(loops[0]?.length).toBeLessThanOrEqual(12);
  });
});

it('moves the edge of a mask to the edge in the picture', () => {
  const [width, height, edge] = [96, 32, 48];
  // `index / 4` has a fraction for three of the four channels, but stays below the next whole
  // number, so all channels of a pixel fall on the same side of the edge.
  const guide = new Uint8ClampedArray(width * height * 4).map((_, index) => ((index / 4) % width < edge ? 30 : 220));
  // The rough mask ends six pixels before the edge.
  const alpha = new Uint8Array(width * height).map((_, pixel) => (pixel % width < edge - 6 ? 255 : 0));
  const refined = guidedFilterAlpha(guide, { width, height, alpha });
  const row = refined.subarray(16 * width, 17 * width);
  // Column 46 lies outside the rough mask, which ends at column 41, so a high value here can only
  // come from the guide.
  expect(row[edge - 2]).toBeGreaterThan(150);
  expect(row[edge + 2]).toBeLessThan(60);
  // Without its first pixel the guide no longer fits the mask, which must then come back
  // unchanged.
  expect(guidedFilterAlpha(guide.subarray(4), { width, height, alpha })).toEqual(alpha);
});

describe('masks proposed by the segmentation model', () => {
  const side = 20;
  /** Returns a mask that covers the columns up to this one. */
  const columns = (last: number) => Array.from({ length: side * side }, (_, cell) => (cell % side <= last ? 5 : -5));
  const mark = (x: number, isPositive = true) => ({ x, y: 10, isPositive });

  // In the last case both masks contain the mark, so only coverage decides: 0.25 against 0.65 of
  // the grid, a difference of 0.06 × 0.4 = 0.024 in the score.
  it.each([
    ['contains what was marked', [mark(8)], 1],
    ['leaves out what was marked as not belonging', [mark(2), mark(8, false)], 0],
    ['is the smaller one of two that fit', [mark(2)], 0],
  ])('the best one %s', (_, points, expected) => {
    const masks = Float32Array.from([...columns(4), ...columns(12)]);
    // Equal qualities add the same amount to both scores, which leaves the decision to the marks
    // and the coverage.
    const [best] = rankDecoderCandidates(masks, Float32Array.of(0.5, 0.5), { side, prompt: { points } });
    expect(best).toMatchObject({ index: expected, valid: true });
  });

  it('are invalid if they are empty, and only one is used if there are no quality values', () => {
    const candidates = rankDecoderCandidates(new Float32Array(2 * side * side), undefined, {
      side,
      prompt: { points: [] },
    });
    expect(candidates).toMatchObject([{ index: 0, iouScore: 0, valid: false }]);
  });
});

it('keeps uncertain parts of a subject, but not the joints of the floor or uncertain areas elsewhere', () => {
  const side = 100;
  /** A seat with a dark back, a floor joint that starts at the seat, and a picture on the wall. */
  const areas = [
    { x: 10, y: 50, width: 40, height: 40, value: 0.95 },
    { x: 10, y: 20, width: 40, height: 30, value: 0.25 },
    { x: 50, y: 80, width: 40, height: 2, value: 0.25 },
    { x: 70, y: 10, width: 20, height: 20, value: 0.25 },
  ];
  const values = new Float32Array(side * side);
  for (const { x, y, width, height, value } of areas) {
    for (let row = y; row < y + height; row += 1) values.fill(value, row * side + x, row * side + x + width);
  }
  const opacity = subjectOpacity(values, side);
  const at = (x: number, y: number) => opacity[y * side + x];
  // The points lie in the seat, the back, the joint and the picture. The joint is too thin to
  // survive the line filter. The picture survives it but has no certain pixels, while the back is
  // connected to the seat, whose 1600 of 2800 pixels are certain.
  expect([at(30, 70), at(30, 30), at(75, 81), at(80, 20)]).toEqual([255, 255, 0, 0]);
  // If no area is certain, the uncertain ones are used.
  const faint = subjectOpacity(
    values.map((value) => Math.min(value, 0.25)),
    side,
  );
  expect(faint[30 * side + 30]).toBe(255);
});
