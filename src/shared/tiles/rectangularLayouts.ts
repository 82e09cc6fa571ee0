/** Patterns whose tiles fill the cells of a grid or divide each cell into smaller tiles. */
import {
  type Box,
  createTilePatternLayout,
  QUARTER_TURN,
  range,
  rectanglePiece,
  type TileLayoutRequest,
  type TilePatternLayout,
  type TilePiece,
} from './tileLayout.ts';
import type { TilePatternId } from './tileManagerPatternPolicy.ts';

interface Cell extends Box {
  row: number;
  col: number;
}

/** Returns the tiles of one cell. `isOdd` alternates between adjacent cells. */
type CellTiles = (cell: Cell, isOdd: boolean) => TilePiece[];

export function layoutGrid(request: TileLayoutRequest): TilePatternLayout {
  return layoutCells(request, 'grid', (cell) => [wholeCell('grid', cell)]);
}

/**
 * The geometry is that of the grid; the pattern id and the prefix of the piece ids differ.
 */
export function layoutStackBond(request: TileLayoutRequest): TilePatternLayout {
  return layoutCells(request, 'stack-bond', (cell) => [wholeCell('stack', cell)]);
}

export function layoutStackedVertical(request: TileLayoutRequest): TilePatternLayout {
  return layoutCells(request, 'stacked-vertical', (cell) => [wholeCell('stacked-vertical', cell, QUARTER_TURN)]);
}

const LIGHT_TILE = 1.16;
const DARK_TILE = 0.72;

/**
 * The top left cell is even and gets the light tile. The capabilities and options of the plain
 * layout are spread first, so that only the named ones change.
 */
export function layoutCheckerboard(request: TileLayoutRequest): TilePatternLayout {
  const layout = layoutCells(request, 'checkerboard', (cell, isOdd) => [
    { ...wholeCell('checkerboard', cell), brightness: isOdd ? DARK_TILE : LIGHT_TILE },
  ]);
  return {
    ...layout,
    capabilities: { ...layout.capabilities, patternSpecificControls: true, usesAlternatingMaterial: true },
    normalizedOptions: { ...layout.normalizedOptions, materialAssignment: 'checkerboard' },
  };
}

/**
 * Each function divides one cell without gaps. In the double basket weave, quarters a and d are
 * upright in even cells and flat in odd ones, so equal quarters meet at the line between two
 * cells. `satisfies` keeps the exact keys, to which `layoutModule` restricts its pattern ids.
 */
const MODULES = {
  'block-herringbone': (cell) =>
    quadrantsOf(cell).flatMap(({ name, box, isFalling }) =>
      blockOfThree(`${name}-${cell.row}-${cell.col}`, box, isFalling),
    ),

  'basket-weave': (cell, isOdd) => strips(`basket-${isOdd ? 'v' : 'h'}-${cell.row}-${cell.col}`, cell, 2, isOdd),

  mosaic: (cell, isOdd) => strips(`mosaic-${cell.row}-${cell.col}`, cell, 4, isOdd),

  'double-basket-weave': (cell, isOdd) =>
    quadrantsOf(cell).flatMap(({ name, box, isFalling }) =>
      strips(`double-basket-${name}-${cell.row}-${cell.col}`, box, 2, isFalling !== isOdd),
    ),

  chantilly: chantillyTiles,

  // Each outer tile is two thirds long and one third thick, and starts where another one ends. In
  // a cell of 90 by 90, the cuts are at 30 and 60, which leaves a center of 30 by 30.
  windmill: (cell) => {
    const { x0, y0, x1, y1, row, col } = cell;
    const [left, right] = [between(x0, x1, 1 / 3), between(x0, x1, 2 / 3)];
    const [top, bottom] = [between(y0, y1, 1 / 3), between(y0, y1, 2 / 3)];
    return [
      rectanglePiece(`windmill-top-${row}-${col}`, { x0, y0, x1: right, y1: top }),
      rectanglePiece(`windmill-right-${row}-${col}`, { x0: right, y0, x1, y1: bottom }, QUARTER_TURN),
      rectanglePiece(`windmill-bottom-${row}-${col}`, { x0: left, y0: bottom, x1, y1 }),
      rectanglePiece(`windmill-left-${row}-${col}`, { x0, y0: top, x1: left, y1 }, QUARTER_TURN),
      rectanglePiece(`windmill-center-${row}-${col}`, { x0: left, y0: top, x1: right, y1: bottom }),
    ];
  },
} satisfies Partial<Record<TilePatternId, CellTiles>>;

export function layoutModule(request: TileLayoutRequest, patternId: keyof typeof MODULES): TilePatternLayout {
  const layout = layoutCells(request, patternId, MODULES[patternId]);
  return { ...layout, normalizedOptions: { ...layout.normalizedOptions, module: patternId } };
}

/**
 * Goes through the cells row by row and collects the tiles that `tilesOf` returns. Cells take
 * their sides from `gridLine`, so the right side of one is the same number as the left side of the
 * next.
 */
function layoutCells(request: TileLayoutRequest, patternId: TilePatternId, tilesOf: CellTiles): TilePatternLayout {
  const { width, height, cols, rows } = request;
  const pieces = range(0, rows - 1).flatMap((row) =>
    range(0, cols - 1).flatMap((col) => {
      const cell = {
        row,
        col,
        x0: gridLine(col, cols, width),
        x1: gridLine(col + 1, cols, width),
        y0: gridLine(row, rows, height),
        y1: gridLine(row + 1, rows, height),
      };
      return tilesOf(cell, (row + col) % 2 === 1);
    }),
  );
  // Rounding can leave a tile without a size in a small cell, and such tiles are dropped. Four
  // strips in 2 pixels have their lines at 0, 1, 1, 2 and 2, so two remain.
  return createTilePatternLayout({
    patternId,
    pieces: pieces.filter(({ width: across, height: down }) => across > 0 && down > 0),
    normalizedOptions: { cols, rows },
  });
}

/** Rounds to whole pixels, so that adjacent tiles share an edge and cover the canvas exactly. */
export function gridLine(index: number, count: number, length: number): number {
  // A width of 100 with three columns gives 0, 33, 67 and 100, so the middle column is one pixel
  // wider.
  return Math.round((index * length) / count);
}

function between(from: number, to: number, share: number): number {
  return Math.round(from + (to - from) * share);
}

function wholeCell(prefix: string, cell: Cell, rotation = 0): TilePiece {
  return rectanglePiece(`${prefix}-${cell.row}-${cell.col}`, cell, rotation);
}

/**
 * Adjacent strips calculate their common line from the same share, so there is no gap or overlap.
 * From 10 to 21, four strips have lines at 10, 13, 16, 18 and 21.
 */
function strips(id: string, { x0, y0, x1, y1 }: Box, count: number, isUpright: boolean): TilePiece[] {
  return range(0, count - 1).map((index) => {
    const [from, to] = [index / count, (index + 1) / count];
    return isUpright
      ? rectanglePiece(`${id}-${index}`, { x0: between(x0, x1, from), y0, x1: between(x0, x1, to), y1 }, QUARTER_TURN)
      : rectanglePiece(`${id}-${index}`, { x0, y0: between(y0, y1, from), x1, y1: between(y0, y1, to) });
  });
}

/** Returns the quarters a to d in reading order. a and d are on the falling diagonal. */
function quadrantsOf({ x0, y0, x1, y1 }: Box) {
  const middleX = between(x0, x1, 1 / 2);
  const middleY = between(y0, y1, 1 / 2);
  return [
    { name: 'a', isFalling: true, box: { x0, y0, x1: middleX, y1: middleY } },
    { name: 'b', isFalling: false, box: { x0: middleX, y0, x1, y1: middleY } },
    { name: 'c', isFalling: false, box: { x0, y0: middleY, x1: middleX, y1 } },
    { name: 'd', isFalling: true, box: { x0: middleX, y0: middleY, x1, y1 } },
  ];
}

/** Returns one upright tile next to two horizontal ones, or the mirror image. */
function blockOfThree(place: string, { x0, y0, x1, y1 }: Box, isPlain: boolean): TilePiece[] {
  const id = `block-herringbone-${place}`;
  const middleX = between(x0, x1, 1 / 2);
  const middleY = between(y0, y1, 1 / 2);
  // A plain block has its upright tile on the left. As quarters a and d are plain, the flat tiles
  // of a and b meet in the upper half of a cell, and the upright tiles of c and d in the lower
  // half.
  const flat = isPlain ? { x0: middleX, x1 } : { x0, x1: middleX };
  const upright = isPlain ? { x0, x1: middleX } : { x0: middleX, x1 };
  const side = rectanglePiece(`${id}-side`, { ...upright, y0, y1 }, QUARTER_TURN);
  const top = rectanglePiece(`${id}-top`, { ...flat, y0, y1: middleY });
  const bottom = rectanglePiece(`${id}-bottom`, { ...flat, y0: middleY, y1 });
  return isPlain ? [side, top, bottom] : [top, bottom, side];
}

/** Returns four tiles around a pair in the middle. Adjacent cells are mirrored. */
function chantillyTiles({ x0, y0, x1, y1, row, col }: Cell, isMirrored: boolean): TilePiece[] {
  // In a cell of 80 by 80, the cuts are at 20 and 60. The outer tiles are 60 long and 20 thick and
  // surround a square of 40 by 40, which the pair divides at 40.
  const [left, right] = [between(x0, x1, 1 / 4), between(x0, x1, 3 / 4)];
  const [top, bottom] = [between(y0, y1, 1 / 4), between(y0, y1, 3 / 4)];
  const [middleX, middleY] = [between(left, right, 1 / 2), between(top, bottom, 1 / 2)];
  const tile = (part: string, box: Box, rotation = 0) =>
    rectanglePiece(`chantilly-${row}-${col}-${part}`, box, rotation);
  // The outer tiles of a mirrored cell run the other way round, and its middle pair is upright
  // instead of flat.
  return isMirrored
    ? [
        tile('top', { x0, y0, x1: right, y1: top }),
        tile('right', { x0: right, y0, x1, y1: bottom }, QUARTER_TURN),
        tile('mid-a', { x0: left, y0: top, x1: middleX, y1: bottom }, QUARTER_TURN),
        tile('mid-b', { x0: middleX, y0: top, x1: right, y1: bottom }, QUARTER_TURN),
        tile('left', { x0, y0: top, x1: left, y1 }, QUARTER_TURN),
        tile('bottom', { x0: left, y0: bottom, x1, y1 }),
      ]
    : [
        tile('left', { x0, y0, x1: left, y1: bottom }, QUARTER_TURN),
        tile('top', { x0: left, y0, x1, y1: top }),
        tile('mid-a', { x0: left, y0: top, x1: right, y1: middleY }),
        tile('mid-b', { x0: left, y0: middleY, x1: right, y1: bottom }),
        tile('right', { x0: right, y0: top, x1, y1 }, QUARTER_TURN),
        tile('bottom', { x0, y0: bottom, x1: right, y1 }),
      ];
}
