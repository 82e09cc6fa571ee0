/**
 * Calculates the real width of the area that a picture of tiles shows. The catalog only contains the size of one tile, so
 * the tiles in the picture are counted by their joints.
 */
import type { Size } from '../../../shared/board/model.ts';
import type { Pixels } from '../retouch/pixels/filters.ts';

const MOST_TILES = 40;
/** In pixels. Narrower tiles can't be told from the texture of the material. */
const NARROWEST_TILE = 12;
const HERRINGBONE_TILES = 6;

/** Returns null if the joints can't be counted. The result has the unit of `tile`. */
export function shownWidth(pixels: Pixels, tile: Size): number | null {
  const [across, down] = brightnessProfiles(pixels).map(countTiles);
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

const isClose = (one: number, other: number) => Math.abs(one / other - 1) < 0.12;

/** Returns the mean brightness of each column and of each row. */
function brightnessProfiles({ data, width, height }: Pixels): [columns: Float64Array, rows: Float64Array] {
  const columns = new Float64Array(width);
  const rows = new Float64Array(height);
  for (let at = 0; at < width * height; at += 1) {
    const [red = 0, green = 0, blue = 0] = [data[at * 4], data[at * 4 + 1], data[at * 4 + 2]];
    const light = (red * 2 + green * 5 + blue) / 8;
    const [column, row] = [at % width, Math.floor(at / width)];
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
