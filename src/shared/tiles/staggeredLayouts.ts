/** Patterns whose rows or columns are shifted, so that tiles are cut at the edge of the canvas. */
import { distinctEdges, endPoints } from './groutGraph.ts';
import { gridLine } from './rectangularLayouts.ts';
import {
  type Box,
  createTilePatternLayout,
  type GroutEdge,
  isOnCanvas,
  modulo,
  type Point,
  QUARTER_TURN,
  range,
  rectanglePiece,
  type TileLayoutRequest,
  type TilePatternLayout,
  type TilePiece,
} from './tileLayout.ts';
import {
  getTileManagerPatternPolicy,
  type RunningOrientation,
  type TilePatternId,
} from './tileManagerPatternPolicy.ts';
import type { TileManagerSettings } from './tileManagerSettings.ts';

export interface RunningBond {
  offsetRatio: number;
  orientation: RunningOrientation;
}

/** The settings must be normalized, so that they contain the orientation that the pattern requires. */
export function resolveRunningBond(patternId: TilePatternId, settings: TileManagerSettings): RunningBond {
  // A fixed ratio of the pattern takes precedence, even if it is 0. Patterns without a policy or a
  // fixed ratio use the setting.
  const { fixedRunningOffsetRatio } = getTileManagerPatternPolicy(patternId) ?? {};
  return {
    offsetRatio: fixedRunningOffsetRatio ?? settings.runningOffsetRatio,
    orientation: settings.runningOrientation,
  };
}

/** Every second row is shifted by a part of a brick. For vertical bricks, the axes are swapped. */
export function layoutRunningBond(request: TileLayoutRequest, patternId: TilePatternId): TilePatternLayout {
  const { width, height, cols, rows, settings } = request;
  const { offsetRatio, orientation } = resolveRunningBond(patternId, settings);
  const isFlat = orientation === 'horizontal';
  // From here on, positions run along the bricks and across the courses; `at` turns them back into
  // x and y.
  const [length, depth] = isFlat ? [width, height] : [height, width];
  const [bricks, courses] = isFlat ? [cols, rows] : [rows, cols];
  const at = (along: number, across: number): Point => (isFlat ? { x: along, y: across } : { x: across, y: along });
  const brickLength = length / bricks;
  const brickStart = (course: number, brick: number) =>
    Math.round(brick * brickLength + (course % 2 ? brickLength * offsetRatio : 0));

  // With a length of 100, 4 bricks and a ratio of 0.4, brick 0 of an odd course starts at 10 and
  // brick -1 at -15. Brick -1 fills the gap at the start, and its key wraps to that of brick 3,
  // which is cut off at the other end.
  const pieces = range(0, courses - 1).flatMap((course) =>
    range(-1, bricks).map((brick): TilePiece => {
      const along = brickStart(course, brick);
      const start = at(along, gridLine(course, courses, depth));
      // Rounds up, because an overlap of one pixel is better than a gap.
      const end = at(along + Math.ceil(brickLength), gridLine(course + 1, courses, depth));
      const box = { x0: start.x, y0: start.y, x1: end.x, y1: end.y };
      return {
        ...rectanglePiece(`${patternId}-${course}-${brick}`, box, isFlat ? 0 : QUARTER_TURN),
        variationKey: `running-${isFlat ? 'h' : 'v'}:${modulo(course, courses)}:${modulo(brick, bricks)}`,
      };
    }),
  );

  // `groutOf` doesn't clip, so the lines must already lie on the canvas: bed joints span its
  // length, and head joints outside of it are left out below.
  const bedJoints = range(0, courses).map((course) => {
    const across = gridLine(course, courses, depth);
    return { a: at(0, across), b: at(length, across) };
  });
  const headJoints = range(0, courses - 1).flatMap((course) =>
    range(-1, bricks + 1).flatMap((brick): GroutEdge[] => {
      // Joints use only the rounded starts, because the end of a brick can overlap the next start
      // by a pixel.
      const along = brickStart(course, brick);
      if (along < 0 || along > length) return [];
      return [{ a: at(along, gridLine(course, courses, depth)), b: at(along, gridLine(course + 1, courses, depth)) }];
    }),
  );

  return createTilePatternLayout({
    patternId,
    pieces: pieces.filter((piece) => isOnCanvas(piece, request)),
    ...groutOf([...bedJoints, ...headJoints]),
    normalizedOptions: { cols, rows, offsetRatio, orientation },
    openEdges: `${orientation}-open-offset`,
  });
}

/** Each column is shifted by a third of a tile, and the pattern repeats after three columns. */
export function layoutStepLadder(request: TileLayoutRequest): TilePatternLayout {
  const { width, height, cols, rows } = request;
  const tileHeight = height / rows;
  const pieces = range(0, cols - 1).flatMap((col) =>
    range(-1, rows).map((index) => {
      // With a height of 90 and 3 rows, column 1 is shifted by 10. Tile -1 goes from -20 to 10 and
      // tile 2 from 70 to 100. They are the two parts of one cut tile and share a key.
      const y0 = Math.round(index * tileHeight + ((col % 3) * tileHeight) / 3);
      const y1 = y0 + Math.ceil(tileHeight);
      const box = { x0: gridLine(col, cols, width), y0, x1: gridLine(col + 1, cols, width), y1 };
      const id = `step-ladder-${col}`;
      // The part that is cut off at the top appears at the end of the column.
      const variationKey = `${id}-${modulo(index, rows)}`;
      return { ...rectanglePiece(`${id}-${index}`, box, QUARTER_TURN), variationKey };
    }),
  );
  return createTilePatternLayout({
    patternId: 'step-ladder',
    pieces: pieces.filter((piece) => isOnCanvas(piece, request)),
    normalizedOptions: { cols, rows, columnOffsetStep: 1 / 3 },
    openEdges: 'open-offset',
  });
}

/** In rows. The order keeps the joints of adjacent columns apart. */
const PLANK_LENGTHS = [1.35, 2.15, 1.65, 2.75, 1.95];
/**
 * In rows, per column. The largest rise is 0.9 rows, less than the shortest plank, so the first
 * plank of a column always reaches into the canvas.
 */
const COLUMN_RISE = 0.45;

export function layoutWoodFlooring(request: TileLayoutRequest): TilePatternLayout {
  const { width, height, cols, rows } = request;
  const planks = range(0, cols - 1).flatMap((col) => {
    const column = planksOf(col, height, rows);
    const [x0, x1] = [gridLine(col, cols, width), gridLine(col + 1, cols, width)];
    // When the image is repeated, both ends of a column touch and must look like one plank.
    const isOnePlank = column.length === 1;
    // At a height of 400 with 4 rows, column 0 has planks from 0 to 135, 135 to 350 and 350 to
    // 515. The plank across the edge thus goes from -50 to 135, or from 350 to 535 at the bottom.
    const cut = {
      top: isOnePlank ? 0 : (column.at(-1)?.top ?? 0) - height,
      bottom: isOnePlank ? height : (column[0]?.bottom ?? height),
    };
    return column.map(({ index, top, bottom }): TilePiece => {
      const isAtTop = top <= 0;
      const piece = rectanglePiece(`wood-${col}-${index}`, { x0, y0: top, x1, y1: bottom }, QUARTER_TURN);
      if (!isAtTop && bottom < height) {
        return { ...piece, variationKey: `wood:${col}:${index % PLANK_LENGTHS.length}` };
      }
      // Both end pieces get the same key and outline, moved down by the height for the lower one.
      // A plank that fills the column alone counts as the top one.
      const shift = isAtTop ? 0 : height;
      const outline = cornersOf({ x0, x1, y0: cut.top + shift, y1: cut.bottom + shift });
      return { ...piece, variationKey: `wood-edge:${col}`, outline };
    });
  });
  const columnJoints = range(0, cols).map((col) => {
    const x = gridLine(col, cols, width);
    return { a: { x, y: 0 }, b: { x, y: height } };
  });
  // An end inside the canvas is listed by both planks that meet there; `groutOf` removes the
  // duplicate. The canvas edge gets no line, as the plank continues across it.
  const plankEnds = planks.flatMap(({ x, y, width: across, height: down }) =>
    [y, y + down]
      .filter((end) => end > 0 && end < height)
      .map((end) => ({ a: { x, y: end }, b: { x: x + across, y: end } })),
  );
  return createTilePatternLayout({
    patternId: 'wood-flooring',
    pieces: planks.filter((plank) => isOnCanvas(plank, request)),
    ...groutOf([...columnJoints, ...plankEnds]),
    normalizedOptions: { cols, rows, layout: 'deterministic-staggered-planks' },
    openEdges: 'open-staggered',
  });
}

function cornersOf({ x0, y0, x1, y1 }: Box): Point[] {
  return [
    { x: x0, y: y0 },
    { x: x1, y: y0 },
    { x: x1, y: y1 },
    { x: x0, y: y1 },
  ];
}

function planksOf(col: number, height: number, rows: number) {
  const row = height / rows;
  const planks: { index: number; top: number; bottom: number }[] = [];
  // Subtracting from 0 gives 0 instead of -0 for columns without a rise.
  let start = 0 - COLUMN_RISE * row * (col % 3);
  for (let index = 0; start < height; index += 1) {
    const end = start + row * (PLANK_LENGTHS[(col + index) % PLANK_LENGTHS.length] ?? 1);
    const top = Math.round(start);
    // `start` stays unrounded, so errors don't add up. A plank has at least one pixel, even if
    // both ends round to the same number.
    planks.push({ index, top, bottom: Math.max(top + 1, Math.round(end)) });
    start = end;
  }
  return planks;
}

/**
 * Unlike `buildGroutGraph`, this neither clips nor merges the lines. Each end point counts as a
 * junction, including those on the canvas edge.
 */
function groutOf(lines: readonly GroutEdge[]) {
  const groutEdges = distinctEdges(lines);
  return {
    groutEdges,
    groutGraph: { edges: groutEdges, junctions: endPoints(groutEdges) },
    capabilities: { explicitGroutEdges: true },
  };
}
