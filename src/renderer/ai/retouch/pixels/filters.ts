/** Adjustments that run on the processor, for computers without WebGL and for saved files. */
import { hasNeutralColors, type Tones } from './toneTables.ts';

export interface Pixels {
  data: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
}

const RED = 0.2126;
const GREEN = 0.7152;
const BLUE = 0.0722;

export function applyTones({ data }: Pixels, tones: Tones): void {
  const { tables, saturation, vibrance } = tones;
  const isNeutral = hasNeutralColors(tones);
  for (let at = 0; at < data.length; at += 4) {
    const red = tables[data[at] as number] as number;
    const green = tables[256 + (data[at + 1] as number)] as number;
    const blue = tables[512 + (data[at + 2] as number)] as number;
    if (isNeutral) {
      data[at] = red;
      data[at + 1] = green;
      data[at + 2] = blue;
      continue;
    }
    const gray = RED * red + GREEN * green + BLUE * blue;
    const spread = (Math.max(red, green, blue) - Math.min(red, green, blue)) / 255;
    const share = Math.max(0, saturation + vibrance * (1 - spread));
    data[at] = gray + (red - gray) * share;
    data[at + 1] = gray + (green - gray) * share;
    data[at + 2] = gray + (blue - gray) * share;
  }
}

/** Returns the distance between the red and blue channels, for an amount from 0 to 100. */
export function fringeShift(amount: number, scale = 1): number {
  return Math.round(amount * 0.05 * scale);
}

/** Shifts red and blue in opposite directions, which imitates the color fringes of a simple lens. */
export function applyColorFringe({ data, width, height }: Pixels, shift: number): void {
  if (shift === 0) return;
  const row = new Uint8ClampedArray(width * 4);
  for (let y = 0; y < height; y += 1) {
    const start = y * width * 4;
    row.set(data.subarray(start, start + width * 4));
    for (let x = 0; x < width; x += 1) {
      data[start + x * 4] = row[Math.max(0, x - shift) * 4] as number;
      data[start + x * 4 + 2] = row[Math.min(width - 1, x + shift) * 4 + 2] as number;
    }
  }
}

/** Mixes each pixel with the average of the square around it. */
export interface MeanMix {
  radius: number;
  /** The weight of the average. A negative value moves the pixel away from the average, which sharpens the picture. */
  share: number;
  /** If true, pixels near the border stay unchanged, because their square would extend beyond the picture. */
  keepsBorder: boolean;
}

const SHARPENING = 1.5;

/** `amount` is from 0 to 1. `scale` is above 1 for pictures that are larger than a preview. */
export function sharpening(amount: number, scale = 1, strength = SHARPENING): MeanMix {
  return { radius: Math.max(1, Math.round(scale)), share: -amount * strength, keepsBorder: true };
}

export function blurring(amount: number, scale = 1): MeanMix {
  const radius = Math.max(1, Math.round(amount * 3));
  return { radius: Math.round(radius * scale), share: amount, keepsBorder: false };
}

export function sharpenPixels(pixels: Pixels, ...how: Parameters<typeof sharpening>): void {
  mixWithMean(pixels, sharpening(...how));
}

export function blurPixels(pixels: Pixels, ...how: Parameters<typeof blurring>): void {
  mixWithMean(pixels, blurring(...how));
}

/** A moving sum is used, so that the time does not depend on the radius. */
function mixWithMean({ data, width, height }: Pixels, { radius, share, keepsBorder }: MeanMix): void {
  const source = data.slice();
  const stride = width * 4;
  const count = (2 * radius + 1) ** 2;
  /** The sum of each column, from `radius` rows above to `radius` rows below. */
  const columns = new Float64Array(stride);
  const addRow = (y: number, sign: 1 | -1) => {
    const start = Math.min(height - 1, Math.max(0, y)) * stride;
    for (let at = 0; at < stride; at += 1)
      columns[at] = (columns[at] as number) + sign * (source[start + at] as number);
  };
  const columnAt = (x: number, channel: number) => columns[Math.min(width - 1, Math.max(0, x)) * 4 + channel] as number;
  for (let y = -radius; y <= radius; y += 1) addRow(y, 1);
  for (let y = 0; y < height; y += 1) {
    const isBorderRow = keepsBorder && (y < radius || y >= height - radius);
    for (let channel = 0; channel < 3 && !isBorderRow; channel += 1) {
      let sum = 0;
      for (let x = -radius; x <= radius; x += 1) sum += columnAt(x, channel);
      for (let x = 0; x < width; x += 1) {
        const at = y * stride + x * 4 + channel;
        const value = source[at] as number;
        if (!keepsBorder || (x >= radius && x < width - radius)) data[at] = value + (sum / count - value) * share;
        sum += columnAt(x + radius + 1, channel) - columnAt(x - radius, channel);
      }
    }
    addRow(y + radius + 1, 1);
    addRow(y - radius, -1);
  }
}

/** The share of the distance to the corners at which the vignette starts. */
const CLEAR = 0.3;

export interface Vignette {
  /** Black for darker edges, white for lighter ones. */
  color: 0 | 255;
  opacity: number;
}

/** `amount` is from -1 to 1. */
export function vignetteOf(amount: number): Vignette {
  return amount >= 0
    ? { color: 0, opacity: Math.min(1, amount * 0.7) }
    : { color: 255, opacity: Math.min(1, -amount * 0.4) };
}

export function drawVignette({ data, width, height }: Pixels, amount: number): void {
  const { color, opacity } = vignetteOf(amount);
  if (opacity === 0) return;
  const [middleX, middleY] = [width / 2, height / 2];
  const radius = Math.hypot(middleX, middleY);
  for (let y = 0; y < height; y += 1) {
    const dy = y + 0.5 - middleY;
    for (let x = 0; x < width; x += 1) {
      const dx = x + 0.5 - middleX;
      const way = (Math.sqrt(dx * dx + dy * dy) / radius - CLEAR) / (1 - CLEAR);
      if (way <= 0) continue;
      const share = opacity * Math.min(1, way);
      const at = (y * width + x) * 4;
      data[at] = (data[at] as number) * (1 - share) + color * share;
      data[at + 1] = (data[at + 1] as number) * (1 - share) + color * share;
      data[at + 2] = (data[at + 2] as number) * (1 - share) + color * share;
    }
  }
}
