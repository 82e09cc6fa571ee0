/** Close-up patterns of each material, without joints. */
import { addOctaves, createNoise, wrap } from './noise.ts';

/** A point on the surface, in shares of the picture's side. */
export interface SurfacePoint {
  x: number;
  y: number;
  /** False for planks and tiles, whose noise needn't repeat seamlessly. */
  repeats: boolean;
}

/**
 * `accent` is the share of the second color, or the index of one of several colors. `light` is the brightness; 1 is
 * neutral.
 */
export interface SurfaceLook {
  accent: number;
  light: number;
  /** Index of one of the further colors, for surfaces that have them. */
  color?: number;
}

type Surface = (point: SurfacePoint) => SurfaceLook;

/**
 * Noise period for surfaces that needn't repeat. Even at 260 cells per side, the highest frequency
 * used here, the noise would start over after about 4,000 picture sides.
 */
const ENDLESS = 2 ** 20;

/**
 * Builds the whole set of surfaces for one seed. They share the noise functions made here, and
 * `satisfies` keeps the method names as exact keys, from which `SurfaceName` is derived.
 */
function surfacesOf(seed: number) {
  const plain = createNoise(seed);
  const [two, three, five] = [addOctaves(plain, 2), addOctaves(plain, 3), addOctaves(plain, 5)];
  // Turns shares of the side into noise cells: `across` and `down` are the cells per side. On a
  // repeating surface they are also the period, so they must be whole numbers for opposite edges
  // to match. Unequal values stretch the pattern: 7 by 150 gives long horizontal fibers.
  const sample = (noise: typeof plain, { x, y, repeats }: SurfacePoint, across: number, down = across) =>
    noise(x * across, y * down, repeats ? across : ENDLESS, repeats ? down : ENDLESS);
  const chips = (point: SurfacePoint, count: number) => nearestTwo(point, count, seed);

  return {
    wood(point) {
      const bend = sample(three, point, 2, 5);
      // Fourteen rings fit the height, a whole number so that the sine closes at the top and
      // bottom edges. The low-frequency bend shifts them by up to about three rings, which makes
      // the grain wavy.
      const ring = 0.5 + 0.5 * Math.sin(2 * Math.PI * (point.y * 14 + bend * 3.2));
      const fiber = sample(three, point, 7, 150);
      const pore = sample(two, point, 16, 260);
      return { accent: 0.5 * ring * ring + 0.42 * fiber, light: 1.03 - (pore > 0.7 ? 0.13 : 0) - 0.05 * bend };
    },
    marble(point) {
      const cloud = sample(five, point, 3);
      const bent = { ...point, x: point.x + cloud * 0.22, y: point.y + cloud * 0.3 };
      // A vein lies where the noise crosses 0.5, since the term is 1 there and falls to both
      // sides. The high power below keeps a narrow line: noise of 0.45 gives 0.9, and 0.9 ** 16 is
      // about 0.19.
      const vein = 1 - Math.abs(2 * sample(five, bent, 3, 4) - 1);
      const thin = 1 - Math.abs(2 * sample(five, bent, 8, 6) - 1);
      return { accent: vein ** 16 * 0.95 + thin ** 22 * 0.3 + cloud * 0.14, light: 1 };
    },
    travertine(point) {
      const bend = sample(three, point, 2, 3);
      const band = sample(five, { ...point, y: point.y + bend * 0.06 }, 2, 26);
      const hole = sample(two, point, 50, 110);
      return { accent: 0.2 + 0.75 * (band - 0.25), light: hole > 0.83 ? 0.74 : 1.01 - 0.05 * bend };
    },
    terrazzo(point) {
      const small = chips(point, 26);
      // The shift keeps the large chips from lining up with the cells of the small ones.
      const large = chips({ ...point, x: point.x + 0.013, y: point.y + 0.021 }, 11);
      const ground = 0.98 + 0.04 * sample(two, point, 60);
      // Large chips go first, but about 38% of their cells are dropped by `chance`. Small chips
      // fill the places left, and points too near an edge of both layers show the ground.
      const chip = large.gap > 0.42 && large.chance < 0.62 ? large : small.gap > 0.34 ? small : null;
      if (!chip) return { accent: 0, light: ground };
      return { accent: 1, light: 0.93 + 0.14 * chip.chance, color: chip.chance * 97 };
    },
    granite(point) {
      const grain = chips(point, 70);
      // Squaring keeps strong grains rare: a chance of 0.5 adds 0.21 to the accent, a chance of 1
      // adds 0.85.
      return { accent: 0.85 * grain.chance ** 2 + 0.15 * sample(three, point, 6), light: 0.96 + 0.08 * grain.chance };
    },
    ceramic(point) {
      return { accent: 0.25 * sample(three, point, 4), light: 0.97 + 0.06 * sample(two, point, 7) };
    },
    glaze(point) {
      const wave = sample(three, point, 9);
      const shine = Math.max(0, sample(two, point, 14) - 0.66) * 0.7;
      return { accent: 0.85 * wave, light: 0.94 + 0.1 * wave + shine };
    },
    brick(point) {
      const rough = sample(five, point, 26);
      return { accent: 0.8 * rough, light: 0.84 + 0.32 * sample(three, point, 90) };
    },
    plaster(point) {
      const stroke = sample(five, { ...point, x: point.x + sample(two, point, 3) * 0.12 }, 5, 11);
      return { accent: 0.75 * stroke, light: 0.97 + 0.06 * sample(two, point, 110) };
    },
    concrete(point) {
      const cloud = sample(five, point, 4);
      const hole = sample(plain, point, 75);
      return { accent: 0.95 * cloud, light: (hole > 0.965 ? 0.72 : 1) * (0.98 + 0.04 * sample(two, point, 120)) };
    },
    linen(point) {
      const [across, down] = [weave(point.x, 56), weave(point.y, 56)];
      // Over and under alternate like a chessboard. The noise is stretched along the thread on
      // top, and the light follows the weave along that thread, so it darkens where the thread
      // dips under the next one.
      const isOver = (Math.floor(point.x * 56) + Math.floor(point.y * 56)) % 2 === 0;
      const thread = isOver ? sample(two, point, 56, 7) : sample(two, point, 7, 56);
      return { accent: 0.75 * thread, light: 0.78 + 0.26 * (isOver ? down : across) };
    },
    boucle(point) {
      const loop = chips(point, 44);
      const curl = sample(three, point, 38);
      return { accent: 0.9 * curl, light: 0.86 + 0.12 * Math.min(1, loop.gap * 1.5) + 0.1 * curl };
    },
    velvet(point) {
      const fall = sample(five, point, 3, 2);
      return { accent: 0.95 * fall, light: 0.86 + 0.26 * fall + 0.05 * sample(plain, point, 160) };
    },
    striped(point) {
      // In a period of four units, the second color covers 0 to 1.25 and 2 to 3, so wider and
      // narrower stripes alternate. Sixteen units hold four whole periods, which keeps the edges
      // seamless.
      const isSecond = wrap(point.x * 16, 2) < 1 || wrap(point.x * 16, 4) < 1.25;
      return { accent: isSecond ? 0.95 : 0.05, light: 0.9 + 0.12 * weave(point.y, 72) * weave(point.x, 72) };
    },
    checked(point) {
      const [across, down] = [wrap(point.x * 6, 1) < 0.5, wrap(point.y * 6, 1) < 0.5];
      const twill = wrap((point.x + point.y) * 60, 1) < 0.5;
      // Crossing bands give the full color and the spaces between bands none. Where a single band
      // runs, diagonal twill mixes the two, with opposite shares for the two directions.
      const accent = across && down ? 1 : across ? (twill ? 0.9 : 0.2) : down ? (twill ? 0.2 : 0.9) : 0;
      return { accent, light: 0.93 + 0.08 * sample(two, point, 80) };
    },
    leather(point) {
      const grain = chips(point, 62);
      const soft = sample(three, point, 4);
      // Grooves are darkest at the cell edges, where `gap` is 0 and the light 0.76. It levels off
      // at 1.06 once `gap` reaches about 0.42.
      return { accent: 0.55 * soft, light: 0.76 + 0.3 * Math.min(1, grain.gap * 2.4) ** 0.6 };
    },
    carpet(point) {
      const loop = chips(point, 80);
      return { accent: 0.8 * loop.chance, light: 0.66 + 0.46 * Math.min(1, loop.gap * 1.3) };
    },
    brushed(point) {
      return { accent: 0.7 * sample(two, point, 2, 260), light: 0.93 + 0.16 * sample(three, point, 2, 3) };
    },
    hammered(point) {
      const dent = chips(point, 17);
      // Unlike the other chip surfaces, this one is brightest at the edges, which read as rims
      // between dents. `slope` changes sign across the center of a dent, so one side looks lit and
      // the other shaded.
      return { accent: 0.4 * dent.chance, light: 0.82 + 0.34 * (1 - Math.min(1, dent.gap)) * (0.6 + dent.slope) };
    },
    /** Rows of arches, each above the gap between two lower ones. */
    scallops({ x, y }) {
      const size = 6;
      // Goes from the lowest row that can reach the point upwards and stops at the first circle
      // that contains it, so lower arches cover the ones above. Reversing the loop would turn the
      // overlap around.
      for (let row = Math.ceil(y * size * 2) + 1; row > y * size * 2 - 2; row -= 1) {
        const shift = row % 2 ? 0.5 : 0;
        const right = wrap(x * size + shift, 1) - 0.5;
        const distance = Math.hypot(right, y * size - row / 2);
        if (distance < 0.5) return { accent: wrap(distance * 10, 1) < 0.22 ? 1 : 0, light: 1 };
      }
      // Reached where circles merely touch, at a distance of exactly 0.5.
      return { accent: 0, light: 1 };
    },
    dots({ x, y }) {
      // Sum and difference of the coordinates turn the grid by 45 degrees. The distance below then
      // describes upright squares: a filled one up to 0.17 and a thin frame from 0.42 to 0.47.
      const [right, down] = [wrap((x + y) * 8, 1) - 0.5, wrap((x - y) * 8, 1) - 0.5];
      const distance = Math.abs(right) + Math.abs(down);
      return { accent: distance < 0.17 || (distance > 0.42 && distance < 0.47) ? 1 : 0, light: 1 };
    },
  } satisfies Record<string, Surface>;
}

export type SurfaceName = keyof ReturnType<typeof surfacesOf>;

/**
 * Each call builds the noise and all surfaces again, so call it once per picture and reuse the
 * returned function for the points.
 */
export function createSurface(name: SurfaceName, seed: number): Surface {
  return surfacesOf(seed)[name];
}

/**
 * Returns 1 in the middle of a thread and 0 between two threads.
 */
function weave(at: number, threads: number): number {
  return Math.abs(Math.sin(Math.PI * at * threads));
}

/** Finds the chip that contains a point. `gap` is 0 at its edge and grows towards its center. */
function nearestTwo({ x, y, repeats }: SurfacePoint, count: number, seed: number) {
  const [column, row] = [Math.floor(x * count), Math.floor(y * count)];
  // The distances start at 9, more than any center in the searched 3 by 3 cells can be away, so
  // the first cells replace them.
  let [nearest, second, chance, slope] = [9, 9, 0, 0];
  for (let down = row - 1; down <= row + 1; down += 1) {
    for (let across = column - 1; across <= column + 1; across += 1) {
      // Wrapping gives cells at opposite edges the same number and so the same chip. The factor
      // 4099 is larger than the counts used, so a row and a column can't add up to the number of
      // another cell.
      const cell = repeats ? wrap(across, count) + wrap(down, count) * 4099 : across + down * 4099;
      // Uses the unwrapped column, because a wrapped one would put the center at the far side of
      // the picture.
      const right = across + jitter(cell, seed) - x * count;
      const below = down + jitter(cell, seed + 7) - y * count;
      const distance = Math.hypot(right, below);
      if (distance < nearest) {
        // The old nearest must move to second place before it is overwritten.
        second = nearest;
        nearest = distance;
        chance = jitter(cell, seed + 13);
        slope = (right + below) / 2;
      } else if (distance < second) second = distance;
    }
  }
  // On the border between two chips both distances are equal, hence 0.
  return { gap: second - nearest, chance, slope };
}

/**
 * Hashes a cell to a fixed number from 0 to just below 1. Callers add different offsets to the
 * seed, so that the two coordinates and the chance of a chip don't follow each other.
 */
function jitter(cell: number, seed: number): number {
  let hash = Math.imul(cell ^ Math.imul(seed, 2654435761), 2246822519);
  hash = Math.imul(hash ^ (hash >>> 15), 3266489917);
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32;
}
