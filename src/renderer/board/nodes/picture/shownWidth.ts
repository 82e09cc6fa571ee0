/**
 * Calculates the real width of the area that a picture of tiles shows, and finds the tiles. The catalog only contains the
 * size of one tile, so the tiles in the picture are counted by their joints.
 */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../../shared/board/model.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';

interface Pixels extends Size {
  data: Uint8ClampedArray<ArrayBuffer>;
}

/** The joints of tiles are still visible in a picture of this size. */
export const MEASURED_SIDE = 1200;
const MOST_TILES = 40;
/** In pixels. Narrower tiles can't be told from the texture of the material. */
const NARROWEST_TILE = 12;
const HERRINGBONE_TILES = 6;
/** With this many different tiles, nobody notices that they repeat. */
const MOST_DIFFERENT = 12;

/** Returns the pixels of a smaller picture, in which the joints can be counted. */
export function measuredPixels(picture: ImageBitmap): Pixels {
  const scale = Math.min(1, MEASURED_SIDE / Math.max(picture.width, picture.height));
  const [width, height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)];
  const pen = new OffscreenCanvas(width, height).getContext('2d');
  if (!pen) throw codedError('canvas_unavailable');
  pen.drawImage(picture, 0, 0, width, height);
  const { data } = pen.getImageData(0, 0, width, height);
  return { data, width, height };
}

/** Returns null if the joints can't be counted. The result has the unit of `tile`. */
export function shownWidth(pixels: Pixels, tile: Size): number | null {
  const [across, down] = brightnessProfiles(pixels, wholeOf(pixels)).map(countTiles);
  if (!across || !down) return null;
  const aspect = pixels.width / pixels.height;
  const byColumns = across * tile.width;
  const byRows = down * tile.height * aspect;
  if (isClose(byColumns, byRows)) return byColumns;
  // In a running bond, every second joint is between the tiles of the next row, so twice as many are found.
  if (isClose(byColumns / 2, byRows)) return byRows;
  if (isClose(byRows / 2, byColumns)) return byColumns;
  // Long planks can be longer than the picture, which then has no joint across them.
  if (across === 1) return byRows;
  if (down === 1) return byColumns;
  // In a herringbone pattern, the joints are as far apart as a tile is wide.
  const narrow = Math.min(tile.width, tile.height);
  return across > HERRINGBONE_TILES && isClose(across, down * aspect) ? across * narrow : null;
}

/**
 * Returns parts of the picture that show one tile each, without the joints around it. If a pattern used the whole picture, each
 * of its tiles would consist of many small ones. `tile` is the size in pixels.
 */
export function findTiles(pixels: Pixels, tile: Size): readonly Rect[] {
  // In a running bond, only the joints along the longer sides are continuous.
  const sides = tile.width < tile.height ? (['width', 'height'] as const) : (['height', 'width'] as const);
  return sides.reduce<readonly Rect[]>(
    (areas, side) => clearestOf(areas.flatMap((area) => cutAtJoints(pixels, area, side, tile[side]))),
    [wholeOf(pixels)],
  );
}

interface Part {
  area: Rect;
  /** The contrast of the joints at both ends, and the highest contrast between them. */
  edge: number;
  inside: number;
}

const clarityOf = ({ edge, inside }: Omit<Part, 'area'>) => edge - inside;

/** Leaves out parts with a joint inside. In a running bond, the picture can end in the middle of a tile. */
function clearestOf(parts: readonly Part[]): readonly Rect[] {
  const joint = Math.max(...parts.flatMap(({ edge, inside }) => [edge, inside]));
  const least = Math.max(...parts.map(clarityOf)) - joint / 2;
  return parts
    .filter((part) => clarityOf(part) >= least)
    .map(({ area }) => area)
    .slice(0, MOST_DIFFERENT);
}

/** Returns parts of this length that don't overlap, without the joints at their ends. */
function cutAtJoints(pixels: Pixels, area: Rect, side: 'width' | 'height', tileLength: number): Part[] {
  const most = area[side];
  const length = Math.min(most, Math.round(tileLength));
  const [columns, rows] = brightnessProfiles(pixels, area);
  const contrast = jointContrast(side === 'width' ? columns : rows);
  // The joint at the end of the picture can be at its start instead.
  const contrastAt = (place: number) => contrast[place % most] ?? 0;
  const margin = Math.ceil(length / 16);
  const places = Array.from({ length: most - length + 1 }, (_, start) => ({
    start,
    edge: Math.min(contrastAt(start), contrastAt(start + length)),
    inside: Math.max(0, ...contrast.subarray(start + margin, start + length - margin)),
  }));
  const chosen: typeof places = [];
  for (const place of places.toSorted((one, other) => clarityOf(other) - clarityOf(one))) {
    if (chosen.every(({ start }) => Math.abs(start - place.start) > length - margin)) chosen.push(place);
  }
  return chosen.map(({ start, edge, inside }) => {
    const joint = Math.max(edge / 2, inside);
    let [from, to] = [start, start + length];
    while (from < start + margin && contrastAt(from) > joint) from += 1;
    while (to > start + length - margin && contrastAt(to - 1) > joint) to -= 1;
    const place = side === 'width' ? { x: area.x + from } : { y: area.y + from };
    return { edge, inside, area: { ...area, ...place, [side]: to - from } };
  });
}

const wholeOf = ({ width, height }: Size): Rect => ({ x: 0, y: 0, width, height });

const isClose = (one: number, other: number) => Math.abs(one / other - 1) < 0.12;

/** Returns the mean brightness of each column and of each row in the area. */
function brightnessProfiles(
  { data, width: stride }: Pixels,
  { x, y, width, height }: Rect,
): [columns: Float64Array, rows: Float64Array] {
  const columns = new Float64Array(width);
  const rows = new Float64Array(height);
  for (let index = 0; index < width * height; index += 1) {
    const [column, row] = [index % width, Math.floor(index / width)];
    const at = (y + row) * stride + x + column;
    const [red = 0, green = 0, blue = 0] = [data[at * 4], data[at * 4 + 1], data[at * 4 + 2]];
    const light = (red * 2 + green * 5 + blue) / 8;
    columns[column] = (columns[column] ?? 0) + light / height;
    rows[row] = (rows[row] ?? 0) + light / width;
  }
  return [columns, rows];
}

/** Returns the highest number of joints at equal distances, or 0 if there are none. */
function countTiles(profile: Float64Array): number {
  const { length } = profile;
  const contrast = jointContrast(profile);
  const strongest = Math.max(...contrast);
  const usual = medianOf(contrast);
  const start = contrast.indexOf(strongest);
  const strengthNear = (place: number) =>
    Math.max(...[-2, -1, 0, 1, 2].map((step) => contrast[(Math.round(place) + step + length) % length] ?? 0));
  let found = 0;
  for (let count = 1; count <= MOST_TILES && length / count >= NARROWEST_TILE; count += 1) {
    const joints = Array.from({ length: count }, (_, index) => strengthNear(start + (index * length) / count));
    const typical = medianOf(joints);
    const isVisible = typical > Math.max(strongest * 0.12, usual * 5 + 0.5);
    if (isVisible && Math.min(...joints) > typical * 0.4) found = count;
  }
  // The joint of a single tile is at the edge of the picture. Anywhere else, it is a line in the material.
  const isAtEdge = Math.min(start, length - start) <= length / 64;
  return found === 1 && !isAtEdge ? 0 : found;
}

/** Returns how much each line differs from both of its sides. Shadows and gradients only differ from one. */
function jointContrast(profile: Float64Array): Float64Array {
  const { length } = profile;
  const reach = Math.max(3, Math.round(length / 128));
  return profile.map((light, index) => {
    const before = light - (profile[(index - reach + length) % length] ?? 0);
    const after = light - (profile[(index + reach) % length] ?? 0);
    return before * after > 0 ? Math.min(Math.abs(before), Math.abs(after)) : 0;
  });
}

function medianOf(values: ArrayLike<number>): number {
  return Array.from(values).sort((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;
}
