/*
 * Builds layouts for each supported pattern and checks their geometry: the tiles cover the canvas,
 * have unique ids and continue across opposite edges. The helpers turn a piece into its outline,
 * measure its area, test whether it contains a point and measure the distance to a joint. The
 * later tests fix exact positions, counts and keys for single patterns, as well as the handling of
 * invalid sizes and huge counts.
 */
import { describe, expect, it } from 'vitest';
import { deriveGroutEdgesFromPieces } from './groutFromPieces.ts';
import { layoutChevron, layoutHexagonal } from './polygonLayouts.ts';
import type { GroutEdge, Point, TilePatternLayout, TilePiece } from './tileLayout.ts';
import { SUPPORTED_GROUT_PATTERNS } from './tileManagerPatternPolicy.ts';
import { normalizeTileManagerSettings } from './tileManagerSettings.ts';
import { buildTilePatternLayout, layoutPieces } from './tilePatternLayout.ts';
import { TILE_PATTERN_PRESETS } from './tilePatternPresets.ts';
import { clipPolygon, sidesOf } from './tilePolygon.ts';

const outlineOf = ({ clipPath, shape, x, y, width, height }: TilePiece): Point[] => {
  // An explicit outline takes precedence over the shape and is already in canvas coordinates,
  // unlike the corners below, which are shares of the box.
  if (clipPath) return [...clipPath];
  const corners = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ];
  // A diamond touches its box in the middle of each side.
  const middles = [
    [0.5, 0],
    [1, 0.5],
    [0.5, 1],
    [0, 0.5],
  ];
  return (shape === 'diamond' ? middles : corners).map(([across, down]) => ({
    x: x + across! * width,
    y: y + down! * height,
  }));
};
/**
 * Adds up the cross products of the sides and halves the sum. The absolute value makes the
 * direction of the outline irrelevant.
 */
const areaOf = (points: readonly Point[]) =>
  Math.abs(sidesOf(points).reduce((sum, { a, b }) => sum + a.x * b.y - b.x * a.y, 0)) / 2;
/** Returns whether a convex piece contains the point. */
const isUnder = (piece: TilePiece, { x, y }: Point) => {
  // The sign of each cross product tells on which side of an edge the point lies. Inside a convex
  // outline the signs agree, and accepting either sign allows both directions. The small tolerance
  // counts points on an edge as inside.
  const turns = sidesOf(outlineOf(piece)).map(({ a, b }) => (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x));
  return turns.every((turn) => turn >= -1e-6) || turns.every((turn) => turn <= 1e-6);
};

describe.each(SUPPORTED_GROUT_PATTERNS)('%s', (groutPattern) => {
  it.each([
    [1200, 4, 6],
    [997, 7, 5],
  ])('covers %i pixels without gaps or overlaps', (side, groutCols, groutRows) => {
    // A side of 1200 divides evenly by 4 and 6, while 997 doesn't divide by 7 or 5, so rounding to
    // pixels is tested too.
    const layout = buildTilePatternLayout(side, side, { groutPattern, groutCols, groutRows });
    expect(layout.patternId).toBe(groutPattern);
    expect(new Set(layout.pieces.map(({ id }) => id)).size).toBe(layout.pieces.length);
    const canvas = { x0: 0, y0: 0, x1: side, y1: side };
    // Pieces may extend beyond the canvas, so they are clipped before their areas are added.
    const covered = layout.pieces.reduce((sum, piece) => sum + areaOf(clipPolygon(outlineOf(piece), canvas)), 0);
    // Shifted bricks can overlap by less than one pixel.
    const spare = layout.seamPolicy.edgeTreatment.endsWith('open-offset') ? groutCols / side : 1e-5;
    expect(Math.abs(covered / side ** 2 - 1)).toBeLessThan(spare);
    // A gap and an overlap of the same size would cancel out in the total area, so single points
    // are checked for gaps as well.
    for (let index = 0; index < 300; index += 1) {
      // Goes down the canvas in 300 even steps and jumps across it by about 0.618 of the side, so
      // the points don't line up with the columns. At 1200, the first three x values are 0, about
      // 741.6 and about 283.3.
      const point = { x: (index * 0.618_034 * side) % side, y: ((index + 0.5) * side) / 300 };
      expect(
        layout.pieces.some((piece) => isUnder(piece, point)),
        JSON.stringify(point),
      ).toBe(true);
    }
  });

  it('continues seamlessly when the image is repeated', () => {
    const side = 1200;
    const { pattern, cols, rows, ...preset } = TILE_PATTERN_PRESETS.find(({ pattern: id }) => id === groutPattern)!;
    const settings = { ...preset, groutPattern: pattern, groutCols: cols, groutRows: rows };
    const layout = buildTilePatternLayout(side, side, settings);
    const joints = groutOf(layout, side);
    // Parts of one tile cut by the edge are separate pieces with their own ids, so the shared
    // variation key is preferred for the comparison.
    const keyAt = (point: Point) => {
      const piece = layout.pieces.find((candidate) => isUnder(candidate, point));
      return piece?.variationKey ?? piece?.id;
    };
    for (let along = 5; along < side; along += 11) {
      for (const [one, other] of [
        [
          { x: 0.5, y: along },
          { x: side - 0.5, y: along },
        ],
        [
          { x: along, y: 0.5 },
          { x: along, y: side - 0.5 },
        ],
      ] as const) {
        // Different tiles may meet at a joint, including one along the edge of the image, so
        // points less than 2 pixels from a joint are skipped.
        const isAtJoint = joints.some((joint) => distanceTo(joint, one) < 2 || distanceTo(joint, other) < 2);
        if (!isAtJoint) expect(keyAt(one), JSON.stringify(one)).toBe(keyAt(other));
      }
    }
  });
});

/**
 * A layout without its own edges gets them from the outlines of its pieces.
 */
const groutOf = ({ groutEdges, pieces }: TilePatternLayout, side: number) =>
  groutEdges.length ? groutEdges : deriveGroutEdgesFromPieces(pieces, side, side);

const distanceTo = ({ a, b }: GroutEdge, { x, y }: Point) => {
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  // Limits the nearest point to the segment, so beyond an end the distance to that end counts. The
  // ends must differ, because a length of 0 would give NaN.
  const share = Math.min(1, Math.max(0, ((x - a.x) * dx + (y - a.y) * dy) / (dx * dx + dy * dy)));
  return Math.hypot(a.x + share * dx - x, a.y + share * dy - y);
};

it('uses valid values for unknown patterns and invalid canvas sizes', () => {
  // Both lengths become 1 pixel and the unknown pattern becomes `grid`. On such a canvas only one
  // piece is left.
  expect(buildTilePatternLayout(0, -5, { groutPattern: 'none' })).toMatchObject({
    patternId: 'grid',
    pieces: [{ x: 0, y: 0, width: 1, height: 1 }],
  });
  // The widths add up to exactly 1000, with the extra pixel in the middle.
  expect(layoutPieces(1000, 100, { groutCols: 3, groutRows: 1 }).map(({ width }) => width)).toEqual([333, 334, 333]);
});

it('limits the number of pieces for any count', () => {
  // A count of 0.5 is normalized to 0 and then raised to 1 for drawing.
  expect(layoutPieces(100, 100, { groutCols: 0.5, groutRows: 0.5 })).toHaveLength(1);
  // The count is first limited to 1,000,000 and then to 120 per side, which gives a grid of at
  // most 120 * 120 = 14,400 pieces.
  expect(layoutPieces(2048, 2048, { groutCols: 1e300, groutRows: 1e300 }).length).toBeLessThan(20_000);
});

it('alternates light and dark tiles', () => {
  const pieces = layoutPieces(100, 100, { groutPattern: 'checkerboard', groutCols: 2, groutRows: 2 });
  expect(pieces.map(({ id, brightness }) => [id, brightness])).toEqual([
    ['checkerboard-0-0', 1.16],
    ['checkerboard-0-1', 0.72],
    ['checkerboard-1-0', 0.72],
    ['checkerboard-1-1', 1.16],
  ]);
});

it('gives both parts of a cut brick the same look', () => {
  const layout = buildTilePatternLayout(900, 400, { groutPattern: 'running-bond', groutCols: 3, groutRows: 2 });
  const row = layout.pieces.filter(({ y }) => y === 200).map(({ x, width, variationKey }) => [x, width, variationKey]);
  // Bricks are 900 / 3 = 300 wide and this row starts half a brick to the left. The pieces at -150
  // and 750 are two ends of one brick when the image repeats, so both have the key ending in 2.
  expect(row).toEqual([
    [-150, 300, 'running-h:1:2'],
    [150, 300, 'running-h:1:0'],
    [450, 300, 'running-h:1:1'],
    [750, 300, 'running-h:1:2'],
  ]);
  expect(layout.groutEdges).toHaveLength(3 + 4 + 3);
  const uneven = layoutPieces(1000, 100, { groutPattern: 'running-bond', groutCols: 3, groutRows: 2 });
  // A third of 1000 isn't a whole number, so the bricks are 334 wide but start 333 or so apart and
  // overlap by one pixel.
  expect(uneven.slice(0, 3).map(({ x, width }) => [x, width])).toEqual([
    [-333, 334],
    [0, 334],
    [333, 334],
  ]);
});

describe('counts of polygon patterns', () => {
  const settings = normalizeTileManagerSettings();
  const canvas = { width: 1200, height: 1200, settings };

  it('chevron', () => {
    // Calls the generator directly, without the limits of `buildTilePatternLayout`, so it has to
    // replace 0 and NaN itself.
    const { pieces, normalizedOptions, groutGraph } = layoutChevron({ ...canvas, cols: 0, rows: Number.NaN });
    expect(normalizedOptions).toEqual({ columnCount: 3, bandCount: 8 });
    expect(pieces).toHaveLength(60);
    const upright = groutGraph?.edges.filter(({ a, b }) => a.x === b.x).map(({ a }) => a.x);
    // Each of the 3 columns has two halves, so there is an upright joint every 1200 / 6 = 200
    // pixels, including both edges.
    expect(upright?.toSorted((one, other) => one - other)).toEqual([0, 200, 400, 600, 800, 1000, 1200]);
  });

  it('hexagonal', () => {
    const { pieces, normalizedOptions } = layoutHexagonal({ ...canvas, cols: 0.5, rows: 0 });
    expect(normalizedOptions).toMatchObject({ cols: 6, rows: 10 });
    const whole = pieces.find(({ id }) => id === 'hexagonal-1-2');
    // The height is 1200 / 10 rows = 120.
    expect(whole).toMatchObject({ x: 200, y: 120, width: 134, height: 120 });
  });

  it.each([
    ['herringbone', 8],
    ['double-herringbone', 4],
  ])('%s', (groutPattern, repeats) => {
    const herringbone = { groutPattern, herringboneTileCount: 4, herringboneAspectRatio: 2 };
    // The fifth part of the key is the one that repeats. The number of its different values shows
    // how many tiles pass before the look starts over.
    const keys = layoutPieces(1200, 1200, herringbone).map(({ variationKey }) => Number(variationKey?.split(':')[4]));
    expect(new Set(keys).size).toBe(repeats);
  });
});
