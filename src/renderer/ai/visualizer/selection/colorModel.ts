/** Distinguishes a surface from the objects on it by their colors. */
import type { Pixels } from '../../retouch/pixels/filters.ts';

/** The number of bits for each color channel. With more, every single plank would have a color of its own. */
const BITS = 4;
const SIDE = 1 << BITS;
const CELLS = SIDE ** 3;
/** A color only counts as an object if it is this many times more frequent outside the surface than on it. */
const SURFACE_WEIGHT = 2;

/**
 * Returns for each color how likely it belongs to the surface. `weights` has one number for each pixel: positive values
 * show the surface, negative values show something else, and 0 is ignored.
 */
export function colorModel(picture: Pixels, weights: Int8Array): Float32Array {
  const surface = new Float64Array(CELLS);
  const others = new Float64Array(CELLS);
  let surfaceCount = 1;
  let otherCount = 1;
  for (let pixel = 0; pixel < weights.length; pixel += 1) {
    const weight = weights[pixel] as number;
    if (weight === 0) continue;
    const cell = colorCell(picture.data, pixel);
    if (weight > 0) {
      surface[cell] = (surface[cell] as number) + 1;
      surfaceCount += 1;
    } else {
      others[cell] = (others[cell] as number) + 1;
      otherCount += 1;
    }
  }
  const [own, other] = [blurred(surface), blurred(others)];
  const shares = new Float32Array(CELLS);
  for (let cell = 0; cell < CELLS; cell += 1) {
    const forSurface = (SURFACE_WEIGHT * (own[cell] as number)) / surfaceCount;
    const against = (other[cell] as number) / otherCount;
    shares[cell] = forSurface + against > 0 ? forSurface / (forSurface + against) : 0.5;
  }
  return shares;
}

export function colorCell(data: Uint8ClampedArray, pixel: number): number {
  const at = pixel * 4;
  const shift = 8 - BITS;
  return (
    ((((data[at] as number) >> shift) << BITS) | ((data[at + 1] as number) >> shift)) * SIDE +
    ((data[at + 2] as number) >> shift)
  );
}

/** Blurs the histogram, so that similar colors get similar values. */
function blurred(cells: Float64Array): Float64Array {
  let from = cells;
  for (const step of [1, SIDE, SIDE * SIDE]) {
    const to = new Float64Array(CELLS);
    for (let cell = 0; cell < CELLS; cell += 1) {
      const place = Math.floor(cell / step) % SIDE;
      const lower = place > 0 ? (from[cell - step] as number) : 0;
      const higher = place < SIDE - 1 ? (from[cell + step] as number) : 0;
      to[cell] = (from[cell] as number) * 0.5 + (lower + higher) * 0.25;
    }
    from = to;
  }
  return from;
}
