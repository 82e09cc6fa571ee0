/** Detects surfaces and objects in a photo by their color and position. */
import sharp from 'sharp';
import { colorOf, type Rgb } from './colors.ts';
import { distance, fromPicture, type Layer, type Picture, resizeLayer } from './pictures.ts';

export interface SceneElement {
  surface: string;
  material: string;
  color: string;
  /** Top, left, bottom and right, in thousandths of the picture. */
  box: readonly [number, number, number, number];
  /** A point inside the element, in thousandths. */
  pin: { x: number; y: number };
  /** Low resolution: the size at which the picture was analyzed. */
  mask: Layer;
  /**
   * Fraction of all analyzed pixels from 0 to 1, unlike `box` and `pin`, which use thousandths.
   */
  share: number;
  /** True if color and position identify the element reliably. Otherwise `surface` is only the best guess. */
  isCertain: boolean;
}

export interface Scene {
  isExterior: boolean;
  /**
   * Largest first and cut to `MAX_ELEMENTS`, so some pixels may belong to no element.
   */
  elements: SceneElement[];
}

/**
 * Longer side of the analyzed picture in pixels. A 3:2 photo becomes 176 by 117, which is 20592
 * pixels. The fixed pixel margins in `describe` and `contrastOf` are relative to this size.
 */
const LOOKED_AT = 176;
/** Higher values join more areas. */
const TOLERANCE = 500;
/** Color differences that uneven light causes on one surface. */
const SHADING = 11;
/**
 * Limit for the sum in `areAlike`. Brightness counts there with only 35 percent, so two grays may
 * differ by 74 levels (25.9) but not by 75 (26.25).
 */
const MAX_DIFFERENCE = 26;
/**
 * At 176 by 117 pixels, areas below 165 pixels are merged into a neighbor.
 */
const MIN_SHARE = 0.008;
const MAX_ELEMENTS = 14;

export async function readScene(picture: Picture): Promise<Scene> {
  // All later index arithmetic expects three bytes per pixel, so the alpha channel has to go. The
  // median filter flattens fine texture that would otherwise break a surface into many areas.
  const small = fromPicture(picture).resize(LOOKED_AT, LOOKED_AT, { fit: 'inside' }).removeAlpha().median(7).blur(0.7);
  const { data, info } = await small.raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const isExterior = looksOutdoors(data, width, height);
  const describeAll = (areas: readonly number[][]) =>
    areas.map((area) => describe(area, data, width, height, isExterior));
  const areas = findAreas(data, width, height);
  // Indoors, splitting has to come before joining: the floor half cut off a combined wall and
  // floor area can then be recognized as floor and joined with the other floor parts.
  const parts = isExterior
    ? areas
    : joinFloor(
        areas.flatMap((area) => splitAtFloor(area, data, width, height)),
        describeAll,
      );
  const largest = parts.toSorted((one, other) => other.length - one.length).slice(0, MAX_ELEMENTS);
  // The elements are described again here, because joining changes the box, color and share of the
  // floor.
  return { isExterior, elements: describeAll(largest) };
}

/**
 * Joins the parts of a floor. Sunlight and shadows split it into areas of very different colors, which all reach the
 * lower edge of the picture.
 */
function joinFloor(
  areas: readonly number[][],
  describeAll: (areas: readonly number[][]) => SceneElement[],
): readonly number[][] {
  const elements = describeAll(areas);
  const isFloor = ({ surface, isCertain }: SceneElement) => surface === 'floor' && isCertain;
  // Without a certain floor this is Infinity. No uncertain area can then qualify below, and the
  // areas are returned unchanged.
  const top = Math.min(...elements.filter(isFloor).map(({ box }) => box[0]));
  // An uncertain area counts as floor if it starts no higher than the certain floor and ends in
  // the lowest hundredth. With a floor top of 640, an area from 700 to 1000 joins, but one from
  // 550 to 1000 stays separate.
  const isPart = elements.map(
    (element) => isFloor(element) || (!element.isCertain && element.box[0] >= top && element.box[2] > 990),
  );
  if (!isPart.includes(true)) return areas;
  return [areas.filter((_, index) => isPart[index]).flat(), ...areas.filter((_, index) => !isPart[index])];
}

/** Returns a white-on-black mask of the object in each box, or null if there is no clear object. */
export async function segmentScene(
  picture: Picture,
  boxes: readonly (readonly number[] | null)[],
): Promise<(Uint8Array | null)[]> {
  // One analysis serves all boxes. The result has one entry per box in the same order, with null
  // for a missing box.
  const { elements } = await readScene(picture);
  return Promise.all(
    boxes.map(async (box) => {
      const found = box && elementIn(elements, box);
      if (!found) return null;
      const { values, width, height } = found.mask;
      const [top = 0, left = 0, bottom = 0, right = 0] = box;
      // An element can be much larger than the box, such as a whole wall, so its mask is cut to
      // the box. The margin of 8 thousandths keeps edges that the box just misses.
      const inside = values.map((value, index) => {
        const [x, y] = [((index % width) / width) * 1000, (Math.floor(index / width) / height) * 1000];
        return x >= left - 8 && x <= right + 8 && y >= top - 8 && y <= bottom + 8 ? value : 0;
      });
      const mask = await resizeLayer({ values: inside, width, height }, picture, 2);
      // Enlarging leaves a wide soft edge. This narrows it: values up to 96 become 0, values from
      // 160 become 255, and 128 stays 128.
      const sharpened = mask.values.map((value) => Math.min(255, Math.max(0, (value - 96) * 4)));
      return sharp(sharpened, { raw: { width: mask.width, height: mask.height, channels: 1 } })
        .png()
        .toBuffer();
    }),
  );
}

/** Returns the element that covers most of the box's center. */
export function elementIn(elements: readonly SceneElement[], box: readonly number[]): SceneElement | null {
  const [top = 0, left = 0, bottom = 0, right = 0] = box;
  const covered = elements.map(({ mask }) => {
    let sum = 0;
    // Samples a grid of 9 by 9 points between 20 and 80 percent of each side. For a box from 100
    // to 500, the points run from 180 to 420. The outer part is left out because it often shows
    // the background.
    for (let step = 0; step < 81; step += 1) {
      const x = left + (right - left) * (0.2 + (step % 9) * 0.075);
      const y = top + (bottom - top) * (0.2 + Math.floor(step / 9) * 0.075);
      const index = Math.floor((y / 1000) * mask.height) * mask.width + Math.floor((x / 1000) * mask.width);
      sum += mask.values[index] ? 1 : 0;
    }
    return sum;
  });
  const most = Math.max(...covered);
  // At least 17 of the 81 points must hit. On a tie the first element wins, which is the larger
  // one in a list from `readScene`. An empty list gives -Infinity and therefore null.
  return most > 16 ? (elements[covered.indexOf(most)] ?? null) : null;
}

/**
 * Joins neighboring pixels into areas, the most similar first. Two areas are joined if the color step between them is
 * no larger than the steps within them. This keeps a wall together in uneven light, but separates it from a chair in
 * front of it.
 */
function findAreas(data: Uint8Array, width: number, height: number): number[][] {
  const count = width * height;
  // Each area is a tree of pixels, and a pixel that is its own parent is the root. `sizes`,
  // `steps` and `sums` are current only at roots, so look them up through `find`.
  const parents = Int32Array.from({ length: count }, (_, index) => index);
  const sizes = new Int32Array(count).fill(1);
  const steps = new Float32Array(count);
  // A copy with room for large totals: `join` adds up the colors here, while `data` must keep the
  // original pixels.
  const sums = Float64Array.from(data);
  const find = (index: number): number => {
    let root = index;
    while (parents[root] !== root) root = parents[root] ?? root;
    parents[index] = root;
    return root;
  };
  // Both arguments must be different roots, otherwise sizes and colors would be counted twice.
  // `one` remains the root.
  const join = (one: number, other: number, step: number) => {
    parents[other] = one;
    sizes[one] = (sizes[one] ?? 0) + (sizes[other] ?? 0);
    steps[one] = Math.max(step, steps[one] ?? 0, steps[other] ?? 0);
    for (let part = 0; part < 3; part += 1)
      sums[one * 3 + part] = (sums[one * 3 + part] ?? 0) + (sums[other * 3 + part] ?? 0);
  };
  /** Compares average colors, because a soft edge connects two different objects in small steps. */
  const areAlike = (one: number, other: number) => {
    const sizeOf = (root: number) => sizes[root] ?? 1;
    // Small areas pass without a color check, so that single pixels can grow into areas first. At
    // 176 by 117 pixels this applies up to 41 pixels.
    if (Math.min(sizeOf(one), sizeOf(other)) < count * MIN_SHARE * 0.25) return true;
    const mean = (root: number, part: number) => (sums[root * 3 + part] ?? 0) / sizeOf(root);
    // Two color balances, red against green and yellow against blue. Both are 0 for any gray, so a
    // shadow on a gray wall changes only the brightness.
    const tint = (root: number) => [mean(root, 0) - mean(root, 1), (mean(root, 0) + mean(root, 1)) / 2 - mean(root, 2)];
    const [[redOne = 0, blueOne = 0], [redOther = 0, blueOther = 0]] = [tint(one), tint(other)];
    const brightness = Math.abs(mean(one, 1) - mean(other, 1));
    return Math.abs(redOne - redOther) + Math.abs(blueOne - blueOther) + brightness * 0.35 < MAX_DIFFERENCE;
  };
  const borders: (readonly [one: number, other: number, step: number])[] = [];
  for (let index = 0; index < count; index += 1) {
    const x = index % width;
    // Looks only right and down, including diagonals, so each pair of neighbors is listed once.
    // The checks on `x` prevent a pair across the left and right sides, and `other < count` drops
    // the row below the picture.
    const neighbours = [
      x < width - 1 && index + 1,
      index + width,
      x < width - 1 && index + width + 1,
      x > 0 && index + width - 1,
    ];
    for (const other of neighbours) {
      if (other !== false && other < count) borders.push([index, other, distance(data, data, index * 3, other * 3)]);
    }
  }
  // Both passes below depend on this order. Similar pixels must join first, so that an area's
  // largest inner step is known before stronger edges are tested.
  borders.sort((one, other) => one[2] - other[2]);
  for (const [from, to, step] of borders) {
    const [one, other] = [find(from), find(to)];
    // The allowance shrinks as an area grows. With no larger inner step, a single pixel allows
    // 511, an area of 100 pixels allows 16 and one of 5000 allows 11.1.
    const allowed = (root: number) => Math.max(steps[root] ?? 0, SHADING) + TOLERANCE / (sizes[root] ?? 1);
    if (one !== other && step <= Math.min(allowed(one), allowed(other)) && areAlike(one, other)) {
      join(one, other, step);
    }
  }
  // Join areas that are too small to be named with their most similar neighbor.
  for (const [from, to, step] of borders) {
    const [one, other] = [find(from), find(to)];
    const smaller = Math.min(sizes[one] ?? 0, sizes[other] ?? 0);
    // There is no color check here, so every area reaches the minimum size, even one that
    // resembles none of its neighbors.
    if (one !== other && smaller < count * MIN_SHARE) join(one, other, step);
  }
  const areas = new Map<number, number[]>();
  for (let index = 0; index < count; index += 1) {
    const root = find(index);
    const area = areas.get(root);
    if (area) area.push(index);
    else areas.set(root, [index]);
  }
  return [...areas.values()];
}

/**
 * Splits an area that contains both wall and floor because of their similar colors. They meet at the strongest
 * horizontal line in the lower half of the picture.
 */
function splitAtFloor(area: number[], data: Uint8Array, width: number, height: number): number[][] {
  const rows = new Float32Array(height);
  let [top, bottom] = [height, 0];
  for (const index of area) {
    const y = Math.floor(index / width);
    [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
    const step = index >= width ? distance(data, data, index * 3, (index - width) * 3) : 0;
    // The cap lets a long faint line beat a few strong edges: 100 pixels with a step of 12 add up
    // to 1200, but 10 pixels with a step of 200 only to 400.
    rows[y] = (rows[y] ?? 0) + Math.min(step, 40);
  }
  // Only a large area that starts in the upper part and nearly reaches the lower edge can hold
  // both. These limits also guarantee pixels on both sides of the line, so neither part is empty.
  if (top > height * 0.35 || bottom < height * 0.88 || area.length < width * height * 0.3) return [area];
  const [from, to] = [Math.round(height * 0.48), Math.round(height * 0.84)];
  const lineLengths = rows.slice(from, to);
  // Each row was compared with the one above it, so the strongest row is already the first row of
  // the floor.
  const line = from + lineLengths.indexOf(Math.max(...lineLengths));
  const isAbove = (index: number) => index < line * width;
  return [area.filter(isAbove), area.filter((index) => !isAbove(index))];
}

/**
 * The area must not be empty: the averages divide by its length, and `reduce` has no starting
 * value.
 */
function describe(area: number[], data: Uint8Array, width: number, height: number, isExterior: boolean): SceneElement {
  const values = new Uint8Array(width * height);
  const sum = [0, 0, 0];
  let [left, right, top, bottom, sumX, sumY] = [width, 0, height, 0, 0, 0];
  for (const index of area) {
    values[index] = 255;
    const [x, y] = [index % width, Math.floor(index / width)];
    [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), Math.max(bottom, y)];
    sumX += x;
    sumY += y;
    for (let part = 0; part < 3; part += 1) sum[part] = (sum[part] ?? 0) + (data[index * 3 + part] ?? 0);
  }
  const color = sum.map((part) => part / area.length) as unknown as Rgb;
  const middle = { x: sumX / area.length, y: sumY / area.length };
  // The center of a bent or hollow area can lie outside it, so the pin is the area's own pixel
  // closest to that center.
  const pin = area.reduce((best, index) => (far(index, middle, width) < far(best, middle, width) ? index : best));
  const [wide, high] = [(right - left + 1) / width, (bottom - top + 1) / height];
  const facts = {
    color,
    wide,
    high,
    share: area.length / values.length,
    center: middle.y / height,
    touchesTop: top < 3,
    touchesBottom: bottom > height - 4,
  };
  const surface = isExterior ? nameOutdoors(facts) : nameIndoors(facts);
  const isWhole = area.length / ((right - left + 1) * (bottom - top + 1)) > 0.6;
  const isInside = left > 2 && right < width - 3 && top > 2 && bottom < height - 3;
  // An object fills over 60 percent of its box, keeps clear of the picture's edges and stands out
  // from its surroundings. `isInside` must be tested before `contrastOf`, which relies on that
  // distance.
  const isObject = isWhole && isInside && facts.share < 0.25 && contrastOf(area, values, data, width) > 70;
  const thousandths = (value: number, whole: number) => Math.round((value / whole) * 1000);
  return {
    surface,
    material: materialOf(color, surface),
    color: colorOf(color),
    box: [
      thousandths(top, height),
      thousandths(left, width),
      thousandths(bottom + 1, height),
      thousandths(right + 1, width),
    ],
    pin: { x: thousandths((pin % width) + 0.5, width), y: thousandths(Math.floor(pin / width) + 0.5, height) },
    mask: { values, width, height },
    share: facts.share,
    isCertain:
      isExterior || isObject || isSurelySurface(surface, { ...facts, top: top / height, bottom: bottom / height }),
  };
}

/** Returns the average color difference between an area and its surroundings. */
function contrastOf(area: number[], values: Uint8Array, data: Uint8Array, width: number): number {
  let [sum, count] = [0, 0];
  for (const index of area) {
    // Looks three pixels away to get past the blurred edge. Sideways steps cannot slip into
    // another row, because the caller admits only areas at least three pixels from the left and
    // right sides.
    for (const step of [-3, 3, -3 * width, 3 * width]) {
      const other = index + step;
      if (other < 0 || other >= values.length || values[other]) continue;
      sum += distance(data, data, index * 3, other * 3);
      count += 1;
    }
  }
  // Without any surrounding pixels the contrast is 0, so the area does not count as an object.
  return count ? sum / count : 0;
}

/**
 * Asked only for indoor areas that are not clear objects. Names other than floor, ceiling and wall
 * are never certain by position alone.
 */
function isSurelySurface(
  surface: string,
  { color, wide, share, top, bottom }: AreaFacts & { top: number; bottom: number },
) {
  switch (surface) {
    case 'floor':
      return top > 0.6 && bottom > 0.97 && wide > 0.3;
    case 'ceiling':
      return bottom < 0.4 && wide > 0.45;
    case 'wall':
      // A very bright area may be a large window.
      return share > 0.1 && top < 0.3 && bottom < 0.95 && Math.min(...color) < 215;
    default:
      return false;
  }
}

/**
 * Squared distance, which is enough for comparing.
 */
function far(index: number, middle: { x: number; y: number }, width: number): number {
  return (Math.floor(index / width) - middle.y) ** 2 + ((index % width) - middle.x) ** 2;
}

interface AreaFacts {
  color: Rgb;
  wide: number;
  high: number;
  share: number;
  /** Vertical center in the picture, from 0 at the top to 1. */
  center: number;
  touchesTop: boolean;
  touchesBottom: boolean;
}

/**
 * The first match wins, so the order matters. A bright area with a share of 0.12 would also pass
 * as a wall, and a flat rug low in the picture as a sofa.
 */
function nameIndoors({ color, wide, high, share, center, touchesTop, touchesBottom }: AreaFacts): string {
  const brightness = (color[0] + color[1] + color[2]) / 3;
  if (isGreen(color)) return 'plant';
  if (touchesTop && center < 0.2 && wide > 0.35) return 'ceiling';
  if (center > 0.62 && (wide > 0.8 || (wide > 0.35 && (touchesBottom || share > 0.1)))) return 'floor';
  if (brightness > 222 && share < 0.16 && center < 0.62 && !touchesBottom) return 'window';
  if (share > 0.09 && center < 0.66) return 'wall';
  if (center > 0.72 && high < 0.2 && wide > 0.25) return 'rug';
  if (wide > 0.22 && center > 0.45) return 'sofa';
  return 'furniture';
}

function nameOutdoors({ color, wide, share, center, touchesTop, touchesBottom }: AreaFacts): string {
  if (touchesTop && center < 0.42 && wide > 0.3 && !isGreen(color)) return 'sky';
  if (isGreen(color)) return touchesBottom && wide > 0.4 ? 'landscape' : 'tree';
  if (touchesBottom && center > 0.75) return 'road';
  if (share > 0.045) return 'facade';
  return center < 0.35 ? 'roof' : 'window';
}

function looksOutdoors(data: Uint8Array, width: number, height: number): boolean {
  let sky = 0;
  // Only the top fifth is examined: 23 rows or 4048 pixels at 176 by 117, of which 1822 must look
  // like sky.
  const looked = Math.floor(height / 5) * width;
  for (let at = 0; at < looked * 3; at += 3) {
    const [red, blue] = [data[at] ?? 0, data[at + 2] ?? 0];
    // White walls look slightly blue in daylight, but less than the sky.
    if (blue > 130 && blue - red > 16) sky += 1;
  }
  return sky > looked * 0.45;
}

function isGreen([red, green, blue]: Rgb): boolean {
  // The margins keep grays and yellowish tones out. For example, 120, 130, 100 is green, but 125,
  // 130, 100 is not.
  return green > red + 9 && green > blue + 12;
}

function materialOf([red, green, blue]: Rgb, surface: string): string {
  if (['plant', 'tree', 'landscape'].includes(surface)) return 'foliage';
  if (surface === 'sky') return 'sky';
  if (surface === 'window') return 'glass';
  if (surface === 'sofa' || surface === 'rug') return 'fabric';
  // Clearly warm colors count as wood: 150, 100, 60 gives wood, and 100, 70, 50 with a sum of 220
  // gives dark wood.
  if (red - blue > 38 && red > green) return red + green + blue > 260 ? 'wood' : 'dark wood';
  const brightness = (red + green + blue) / 3;
  if (brightness > 190) return 'painted';
  return brightness > 95 ? 'concrete' : 'stone';
}
