/**
 * Calculates the maps that 3D renderers need in addition to the colors of a material. If the picture can be tiled, so
 * can its maps.
 */
export type PbrMapKind = 'normal' | 'metallic' | 'roughness' | 'ao';

interface PbrOptions {
  normalStrength?: number;
  metallicIntensity?: number;
  roughnessIntensity?: number;
  aoIntensity?: number;
  /** The maximum reach of the ambient occlusion, in pixels. */
  aoRadius?: number;
}

export const PBR_LABELS: Readonly<Record<PbrMapKind, string>> = {
  normal: 'Normal Map',
  metallic: 'Metallic Map',
  roughness: 'Roughness Map',
  ao: 'Ambient Occlusion',
};
export const PBR_KINDS = Object.keys(PBR_LABELS) as PbrMapKind[];
/** The size of the grain that makes a surface rough, in pixels. */
const GRAIN_RADIUS = 3;

interface Pixels {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/** Returns the height of the surface as gray levels. Bright areas are assumed to be high. */
export function bumpPixelsOf({ data }: Pixels): Uint8ClampedArray<ArrayBuffer> {
  const heights = new Uint8ClampedArray(data.length);
  for (let index = 0; index < data.length; index += 4) {
    const [red = 0, green = 0, blue = 0] = [data[index], data[index + 1], data[index + 2]];
    heights.fill(0.2126 * red + 0.7152 * green + 0.0722 * blue, index, index + 3);
    heights[index + 3] = 255;
  }
  return heights;
}

/** Bright areas are assumed to be high. */
export function pbrPixelsOf(
  { data, width, height }: Pixels,
  {
    normalStrength = 10,
    metallicIntensity = 2,
    roughnessIntensity = 5,
    aoIntensity = 5,
    aoRadius = 50,
  }: PbrOptions = {},
): Record<PbrMapKind, Uint8ClampedArray<ArrayBuffer>> {
  const count = width * height;
  const heights = new Float32Array(count);
  const grays = new Float32Array(count);
  for (let index = 0; index < count; index += 1) {
    const [red = 0, green = 0, blue = 0] = [data[index * 4], data[index * 4 + 1], data[index * 4 + 2]];
    heights[index] = (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255;
    grays[index] = 1 - (Math.max(red, green, blue) - Math.min(red, green, blue)) / 255;
  }
  const size = { width, height };
  const around = averages(heights, size, aoRadius);
  const near = averages(heights, size, GRAIN_RADIUS);
  const grain = averages(
    heights.map((value, index) => Math.abs(value - (near[index] ?? 0))),
    size,
    GRAIN_RADIUS * 2,
  );
  const newMap = () => new Uint8ClampedArray(count * 4).fill(255);
  const maps = { normal: newMap(), metallic: newMap(), roughness: newMap(), ao: newMap() };
  const setGray = (map: Uint8ClampedArray, index: number, value: number) =>
    map.fill(Math.round(Math.min(1, Math.max(0, value)) * 255), index * 4, index * 4 + 3);
  for (let y = 0; y < height; y += 1) {
    const [above, below] = [((y + height - 1) % height) * width, ((y + 1) % height) * width];
    for (let x = 0; x < width; x += 1) {
      const index = y * width + x;
      const own = heights[index] ?? 0;
      const across =
        (heights[y * width + ((x + width - 1) % width)] ?? 0) - (heights[y * width + ((x + 1) % width)] ?? 0);
      const down = (heights[below + x] ?? 0) - (heights[above + x] ?? 0);
      const slope = [across * normalStrength * 0.5, down * normalStrength * 0.5, 1];
      const length = Math.hypot(...slope);
      maps.normal.set(
        slope.map((part) => Math.round((part / length / 2 + 0.5) * 255)),
        index * 4,
      );
      // Metals are assumed to be bright and nearly gray.
      setGray(maps.metallic, index, ((grays[index] ?? 0) ** 4 * own - 0.5) * metallicIntensity);
      setGray(maps.roughness, index, 0.75 - own * 0.35 + (grain[index] ?? 0) * roughnessIntensity);
      setGray(maps.ao, index, 1 - Math.max(0, (around[index] ?? 0) - own) * aoIntensity * 0.5);
    }
  }
  return maps;
}

/** Returns the average of the square around each pixel. The square continues at the opposite edge. */
function averages(values: Float32Array, { width, height }: Omit<Pixels, 'data'>, radius: number): Float32Array {
  const across = slide(values, radius, { lines: height, length: width, step: 1, next: width });
  return slide(across, radius, { lines: width, length: height, step: width, next: 1 });
}

function slide(
  values: Float32Array,
  wanted: number,
  { lines, length, step, next }: { lines: number; length: number; step: number; next: number },
): Float32Array {
  const radius = Math.min(wanted, Math.floor((length - 1) / 2));
  const result = new Float32Array(values.length);
  for (let line = 0; line < lines; line += 1) {
    const at = (place: number) => values[line * next + ((place + length) % length) * step] ?? 0;
    let sum = 0;
    for (let place = -radius; place <= radius; place += 1) sum += at(place);
    for (let place = 0; place < length; place += 1) {
      result[line * next + place * step] = sum / (radius * 2 + 1);
      sum += at(place + radius + 1) - at(place - radius);
    }
  }
  return result;
}
