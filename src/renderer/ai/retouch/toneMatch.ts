/** Measures a picture, in order to match the look of another picture and to adjust it automatically. */
import type { CurvePoint, Histogram } from './curves.ts';
import { autoLevelsCurve } from './curves.ts';
import type { Pixels } from './pixels/filters.ts';
import type { RetouchSettings } from './settings.ts';

type Three = [number, number, number];

/** Values in the Lab color space: lightness (from 0 to 255), green to magenta, and blue to yellow. */
export interface ImageStats {
  count: number;
  mean: Three;
  std: Three;
  /** From 0 to 255. */
  saturation: number;
}

export type ToneMatch = Pick<
  RetouchSettings,
  'exposure' | 'contrast' | 'temperature' | 'tint' | 'saturation' | 'vibrance'
>;

export interface AutoAdjustment {
  temperature: number;
  tint: number;
  curve: CurvePoint[];
}

export function measureImageStats({ data }: Pick<Pixels, 'data'>): ImageStats {
  const [sum, squares]: [Three, Three] = [
    [0, 0, 0],
    [0, 0, 0],
  ];
  let [count, saturation] = [0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if ((data[at + 3] as number) < 128) continue;
    const [red, green, blue] = [data[at], data[at + 1], data[at + 2]] as Three;
    for (const [channel, value] of labOf(red, green, blue).entries()) {
      sum[channel as 0] += value;
      squares[channel as 0] += value * value;
    }
    saturation += Math.max(red, green, blue) - Math.min(red, green, blue);
    count += 1;
  }
  const mean = sum.map((total) => (count ? total / count : 0)) as Three;
  const std = squares.map((total, channel) =>
    count ? Math.sqrt(Math.max(0, total / count - (mean[channel] as number) ** 2)) : 0,
  ) as Three;
  return { count, mean, std, saturation: count ? saturation / count : 0 };
}

/** Returns null if one of the pictures has no pixels. */
export function computeToneMatch(source: ImageStats, reference: ImageStats): ToneMatch | null {
  if (!source.count || !reference.count) return null;
  const limited = (value: number, most: number) => Math.min(most, Math.max(-most, Math.round(value))) + 0;
  const difference = (key: 'mean' | 'std', channel: 0 | 1 | 2) => reference[key][channel] - source[key][channel];
  const saturation = limited((reference.saturation - source.saturation) * 0.8, 25);
  return {
    exposure: limited(difference('mean', 0) * 0.8, 35),
    contrast: limited(difference('std', 0) * 0.4, 10),
    temperature: limited(difference('mean', 2) * 0.8, 30),
    tint: limited(difference('mean', 1) * 0.5, 15),
    saturation,
    vibrance: limited(saturation * 0.4, 15),
  };
}

/** Stretches the contrast, and makes colors gray that are nearly gray. */
export function autoAdjustmentOf({ data }: Pick<Pixels, 'data'>): AutoAdjustment {
  const hist = new Uint32Array(256);
  const histogram: Histogram = { hist, sampleCount: data.length / 4 };
  let [magenta, yellow, grays] = [0, 0, 0];
  for (let at = 0; at < data.length; at += 4) {
    const [red, green, blue] = [data[at], data[at + 1], data[at + 2]] as Three;
    const level = Math.round(0.2126 * red + 0.7152 * green + 0.0722 * blue);
    hist[level] = (hist[level] ?? 0) + 1;
    const [lightness, a, b] = labOf(red, green, blue);
    // Only bright, pale areas such as walls and ceilings show the color of the light. Colorful objects and dark corners
    // don't.
    if (lightness < 100 || Math.hypot(a, b) > 22) continue;
    magenta += a;
    yellow += b;
    grays += 1;
  }
  const isTelling = grays > histogram.sampleCount / 20;
  const correction = (sum: number, most: number) =>
    isTelling ? Math.min(most, Math.max(-most, Math.round((-sum / grays) * 1.2))) + 0 : 0;
  return { temperature: correction(yellow, 25), tint: correction(magenta, 12), curve: autoLevelsCurve(histogram) };
}

const LINEAR = Float32Array.from({ length: 256 }, (_, level) => {
  const value = level / 255;
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
});

function labOf(redLevel: number, greenLevel: number, blueLevel: number): Three {
  const [red, green, blue] = [LINEAR[redLevel], LINEAR[greenLevel], LINEAR[blueLevel]] as Three;
  const root = (value: number) => (value > 0.008856 ? Math.cbrt(value) : 7.787 * value + 16 / 116);
  const x = root((0.4124 * red + 0.3576 * green + 0.1805 * blue) / 0.9505);
  const y = root(0.2126 * red + 0.7152 * green + 0.0722 * blue);
  const z = root((0.0193 * red + 0.1192 * green + 0.9505 * blue) / 1.089);
  return [(116 * y - 16) * 2.55, 500 * (x - y), 200 * (y - z)];
}
