/** Patterns whose tiles aren't parallel to the axes: chevron, diamond, both herringbones and hexagons. */
import { buildGroutGraph } from './groutGraph.ts';
import { gridLine } from './rectangularLayouts.ts';
import {
  type Box,
  createTilePatternLayout,
  type GroutEdge,
  isOnCanvas,
  modulo,
  type Point,
  range,
  type TileLayoutRequest,
  type TilePatternLayout,
  type TilePiece,
} from './tileLayout.ts';
import { clipPolygon, sidesOf } from './tilePolygon.ts';

const EIGHTH_TURN = Math.PI / 4;
/**
 * Limits the number of bands and keeps the step above zero, which `steps` needs to come to an end.
 */
const MIN_BAND_STEP = 4;

/** Each column has two halves, in which the bands rise and fall at 45 degrees. */
export function layoutChevron(request: TileLayoutRequest): TilePatternLayout {
  const { width, height } = request;
  const columnCount = wholeCountOr(3, request.cols);
  const bandCount = wholeCountOr(8, request.rows);
  const step = Math.max(MIN_BAND_STEP, height / bandCount);
  // `reach` adds the wider half to the height, because a band is that much higher at the side of a
  // column than at its center. For a column from 0 to 100 and a height of 100, bands are needed
  // down to 150.
  const columns = range(0, columnCount - 1).map((index) => {
    const left = gridLine(index, columnCount, width);
    const right = gridLine(index + 1, columnCount, width);
    const center = Math.round((left + right) / 2);
    return { index, left, center, right, reach: height + Math.max(center - left, right - center) };
  });

  const pieces = columns.flatMap(({ index, left, center, right, reach }) =>
    steps(step, (start) => start < reach).flatMap((start, band) => {
      const end = Math.min(reach, start + step);
      const piece = (branch: string, rotation: number, bounds: Box, key: number) =>
        polygonPiece({
          id: `chevron-${branch}-${index}-${band}`,
          points: bandPoints(bounds, center, start, end),
          rotation,
          bounds,
          // The right half of a column and the left half of the next one form one tile, which is folded at the line
          // between them.
          variationKey: `chevron:${modulo(key, columnCount)}:${modulo(band, bandCount)}`,
        });
      // The right half counts as part of the next column. With three columns, the last one gets
      // key 3, which wraps to 0 like the left half of the first column, so the folded tile
      // continues across the edge of a repeated image.
      return [
        ...piece('left', EIGHTH_TURN, { x0: left, y0: 0, x1: center, y1: height }, index),
        ...piece('right', -EIGHTH_TURN, { x0: center, y0: 0, x1: right, y1: height }, index + 1),
      ];
    }),
  );

  const upright = (x: number): GroutEdge => ({ a: { x, y: 0 }, b: { x, y: height } });
  // The diagonals run past the canvas and are clipped in `ownGrout`. Their end points on the
  // upright lines give the junctions.
  const lines = [
    ...range(0, columnCount).map((index) => upright(gridLine(index, columnCount, width))),
    ...columns.flatMap(({ left, center, right, reach }) => [
      upright(center),
      ...steps(step, (start) => start <= reach + 0.0001).flatMap((start) => [
        { a: { x: left, y: start - (center - left) }, b: { x: center, y: start } },
        { a: { x: center, y: start }, b: { x: right, y: start - (right - center) } },
      ]),
    ]),
  ];
  return createTilePatternLayout({
    patternId: 'chevron',
    pieces,
    ...ownGrout(lines, request),
    normalizedOptions: { bandCount, columnCount },
    openEdges: 'diagonal-topology',
  });
}

/** Returns the area between two parallel lines, which cross the center of the column at `start` and `end`. */
function bandPoints({ x0, x1 }: Box, center: number, start: number, end: number): Point[] {
  // At 45 degrees, the height changes as much as the distance to the center. With the center at
  // 50, `x0` at 0, `x1` at 50, `start` 20 and `end` 40, the corners are (0, -30), (50, 20), (50,
  // 40) and (0, -10).
  const drop = (x: number) => -Math.abs(center - x);
  return [
    { x: x0, y: start + drop(x0) },
    { x: x1, y: start + drop(x1) },
    { x: x1, y: end + drop(x1) },
    { x: x0, y: end + drop(x0) },
  ];
}

/** A grid of diamonds, in which every second half row is shifted by half a diamond. */
export function layoutDiamond(request: TileLayoutRequest): TilePatternLayout {
  const { width, height, cols, rows } = request;
  const diamond = { width: width / cols, height: height / rows };
  // The diamond in row 0 and column 0 is centered on the canvas corner; row `2 * rows` and column
  // `cols` are centered on the opposite edges. Their keys wrap to 0, so the parts cut at opposite
  // edges share one variation.
  const pieces = range(-2, 2 * rows + 3).flatMap((row) =>
    range(-2, cols + 3).map(
      (col): TilePiece => ({
        id: `diamond-${row}-${col}`,
        x: (col - 1 / 2 + modulo(row, 2) / 2) * diamond.width,
        y: ((row - 1) * diamond.height) / 2,
        ...diamond,
        rotation: EIGHTH_TURN,
        shape: 'diamond',
        variationKey: `diamond:${modulo(row, 2 * rows)}:${modulo(col, cols)}`,
      }),
    ),
  );
  return createTilePatternLayout({
    patternId: 'diamond',
    pieces: pieces.filter((piece) => isOnCanvas(piece, request)),
    capabilities: { patternSpecificControls: true, supportsGeneralMode: false },
    normalizedOptions: { cols, rows, lattice: 'diamond' },
    openEdges: 'diagonal-lattice',
  });
}

/**
 * The pattern consists of blocks with two crossed bundles of planks. Blocks are repeated horizontally by their width
 * and vertically by the height of a bundle.
 */
export function layoutHerringbone(
  request: TileLayoutRequest,
  patternId: 'herringbone' | 'double-herringbone',
): TilePatternLayout {
  const { width, height, settings } = request;
  const { herringboneAspectRatio: aspectRatio, herringboneTileCount: tileCount } = settings;
  const bundleCount = patternId === 'herringbone' ? 1 : 2;
  const blockWidth = width / tileCount;
  // A bundle is as thick as its planks together, so each plank keeps the aspect ratio with one or
  // two planks per bundle. With 4 blocks on a width of 400 and a ratio of 4, a single bundle is 25
  // high and the keys repeat after 16 rows.
  const bundleHeight = (blockWidth * bundleCount) / aspectRatio;
  const verticalRepeats = Math.max(1, Math.round((tileCount * aspectRatio) / bundleCount));
  // A block extends above and below its row, so rows outside of the canvas can still show in it.
  // In the same example, 5 rows are added at each end; planks that miss the canvas are dropped in
  // `polygonPiece`.
  const reach = Math.ceil(blockWidth / bundleHeight) + 1;

  const planks = range(-reach, Math.ceil(height / bundleHeight) + reach).flatMap((row) =>
    range(-1, tileCount + 1).flatMap((col) =>
      bundlesAt({ x: col * blockWidth, y: row * bundleHeight }, blockWidth, bundleHeight).flatMap(
        ({ branch, rotation, quad }) =>
          range(0, bundleCount - 1).map((plank) => ({
            id: `${patternId}-${branch}-${row}-${col}-${plank}`,
            points: plankOf(quad, plank, bundleCount),
            rotation,
            variationKey: `herringbone:${aspectRatio}:${tileCount}:${branch}:${modulo(row, verticalRepeats)}:${modulo(col, tileCount)}:${plank}`,
          })),
      ),
    ),
  );
  // The grout follows the whole planks and not the clipped ones, whose cuts along the canvas edge
  // would otherwise become grout lines.
  return createTilePatternLayout({
    patternId,
    pieces: planks.flatMap((plank) => polygonPiece({ ...plank, bounds: canvasOf(request) })),
    ...ownGrout(
      planks.flatMap(({ points }) => sidesOf(points)),
      request,
    ),
    normalizedOptions: { bundleCount, plankAspectRatio: aspectRatio, tileCount },
    openEdges: 'diagonal-topology',
  });
}

type Quad = readonly [Point, Point, Point, Point];

/** Returns the falling bundle and the rising one that starts where it ends. The first side of each is the short one. */
function bundlesAt({ x, y }: Point, blockWidth: number, bundleHeight: number) {
  const half = bundleHeight / 2;
  const run = blockWidth / 2;
  // For a block at (0, 0) with a width of 100 and a bundle height of 20, `end` is (40, 40). The
  // rising bundle goes from there to (90, -10), which is the first corner of the next block's
  // falling bundle.
  const end = { x: x - half + run, y: y - half + run };
  const falling: Quad = [
    { x: x - half, y: y - half },
    { x, y: y - bundleHeight },
    { x: x + run, y: y - bundleHeight + run },
    end,
  ];
  const rising: Quad = [
    end,
    { x: end.x + half, y: end.y + half },
    { x: x + blockWidth, y },
    { x: end.x + run, y: end.y - run },
  ];
  return [
    { branch: 'positive', rotation: EIGHTH_TURN, quad: falling },
    { branch: 'negative', rotation: -EIGHTH_TURN, quad: rising },
  ];
}

/**
 * Cuts a bundle lengthwise into `count` equal planks by dividing both short sides. Adjacent planks
 * calculate their shared corners with the same index, so their sides match and merge into one
 * grout line.
 */
function plankOf([near, far, farEnd, nearEnd]: Quad, plank: number, count: number): Point[] {
  const between = (from: Point, to: Point, index: number) => ({
    x: from.x + ((to.x - from.x) * index) / count,
    y: from.y + ((to.y - from.y) * index) / count,
  });
  return [
    between(near, far, plank),
    between(near, far, plank + 1),
    between(nearEnd, farEnd, plank + 1),
    between(nearEnd, farEnd, plank),
  ];
}

/** Hexagons with a flat top. Every second column is half a hexagon lower, so columns are repeated in pairs. */
export function layoutHexagonal(request: TileLayoutRequest): TilePatternLayout {
  const { width, height } = request;
  const columnPairs = wholeCountOr(6, request.cols);
  const rowCount = wholeCountOr(10, request.rows);
  const columnCount = 2 * columnPairs;
  // Columns overlap by a quarter of a hexagon's width, so a pair takes three radii. At a width of
  // 600 and 5 pairs, the radius is 40, the step 60, and 10 columns fill the canvas exactly.
  const radiusX = Math.max(1, width / (3 * columnPairs));
  const radiusY = Math.max(1, height / (2 * rowCount));
  const columnStep = 1.5 * radiusX;
  const rowStep = 2 * radiusY;

  const hexagons = range(-2, Math.ceil(width / columnStep) + 3).flatMap((col) =>
    range(-2, Math.ceil(height / rowStep) + 3).flatMap((row) => {
      const center = { x: radiusX + col * columnStep, y: radiusY + row * rowStep + modulo(col, 2) * radiusY };
      const points = hexagonAt(center, radiusX, radiusY);
      const pieces = polygonPiece({
        id: `hexagonal-${row}-${col}`,
        points,
        rotation: 0,
        bounds: canvasOf(request),
        variationKey: `hexagonal:${modulo(col, columnCount)}:${modulo(row, rowCount)}`,
      });
      // A hexagon outside of the canvas has no piece, so its sides are left out as well.
      return pieces.map((piece) => ({ piece, sides: sidesOf(points) }));
    }),
  );
  return createTilePatternLayout({
    patternId: 'hexagonal',
    pieces: hexagons.map(({ piece }) => piece),
    ...ownGrout(
      hexagons.flatMap(({ sides }) => sides),
      request,
    ),
    normalizedOptions: { cols: columnPairs, rows: rowCount, topology: 'flat-top-square-repeat-hexagonal' },
    openEdges: 'hexagonal-topology',
  });
}

function hexagonAt({ x, y }: Point, radiusX: number, radiusY: number): Point[] {
  return [
    { x: x + radiusX, y },
    { x: x + radiusX / 2, y: y + radiusY },
    { x: x - radiusX / 2, y: y + radiusY },
    { x: x - radiusX, y },
    { x: x - radiusX / 2, y: y - radiusY },
    { x: x + radiusX / 2, y: y - radiusY },
  ];
}

interface PolygonTile {
  id: string;
  points: readonly Point[];
  rotation: number;
  bounds: Box;
  variationKey: string;
}

/** Returns an empty list if the tile is outside of the bounds. */
function polygonPiece({ id, points, rotation, bounds, variationKey }: PolygonTile): TilePiece[] {
  const clipPath = clipPolygon(points, bounds);
  if (clipPath.length < 3) return [];
  const xs = clipPath.map(({ x }) => x);
  const ys = clipPath.map(({ y }) => y);
  // The box is rounded outwards to whole pixels, while `clipPath` is kept as it is: 10.4 to 49.2
  // gives `x` 10 and `width` 40. `outline` holds the whole tile, even if the bounds cut it.
  const x = Math.floor(Math.min(...xs));
  const y = Math.floor(Math.min(...ys));
  const width = Math.ceil(Math.max(...xs)) - x;
  const height = Math.ceil(Math.max(...ys)) - y;
  if (width <= 0 || height <= 0) return [];
  const unshifted = { brightness: 1, textureOffsetX: 0, textureOffsetY: 0 };
  return [
    { id, x, y, width, height, rotation, variationKey, ...unshifted, shape: 'polygon', clipPath, outline: points },
  ];
}

function ownGrout(lines: readonly GroutEdge[], { width, height }: TileLayoutRequest) {
  const groutGraph = buildGroutGraph(lines, width, height);
  return {
    groutEdges: groutGraph.edges,
    groutGraph,
    capabilities: { explicitGroutEdges: true, patternSpecificControls: true, supportsGeneralMode: false },
  };
}

function canvasOf({ width, height }: TileLayoutRequest): Box {
  return { x0: 0, y0: 0, x1: width, y1: height };
}

/**
 * Multiplies instead of adding up, so that rounding errors don't grow with the index. `step` must
 * be positive, or the loop has no end.
 */
function steps(step: number, isWithin: (start: number) => boolean): number[] {
  const starts: number[] = [];
  for (let index = 0; isWithin(index * step); index += 1) starts.push(index * step);
  return starts;
}

/**
 * Fractions are cut off, so 4.7 gives 4. Values below 1 and NaN give the fallback, which keeps the
 * counts usable as divisors.
 */
function wholeCountOr(fallback: number, count: number): number {
  return count >= 1 ? Math.floor(count) : fallback;
}
