/** Finds the surfaces and things of a photograph by colour and place. */
import sharp from 'sharp';
import { colourOf, type Rgb } from './colours.ts';
import { fromPicture, type Layer, type Picture, resizeLayer } from './pictures.ts';

export interface SceneElement {
  surface: string;
  material: string;
  colour: string;
  /** Top, left, bottom and right, in thousandths of the picture. */
  box: readonly [number, number, number, number];
  /** A point that surely lies on it, in thousandths. */
  pin: { x: number; y: number };
  /** Coarse: as large as the picture was looked at. */
  mask: Layer;
  share: number;
}

export interface Scene {
  isExterior: boolean;
  elements: SceneElement[];
}

const LOOKED_AT = 176;
const COLOURS = 7;
const MIN_SHARE = 0.012;
const MAX_ELEMENTS = 14;

export async function readScene(picture: Picture): Promise<Scene> {
  const small = fromPicture(picture).resize(LOOKED_AT, LOOKED_AT, { fit: 'inside' }).removeAlpha().blur(1.2);
  const { data, info } = await small.raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const labels = smooth(groupColours(data, width, height), width, height);
  const isExterior = looksOutdoors(data, width, height);
  const elements = findAreas(labels, width, height)
    .filter((area) => area.length >= width * height * MIN_SHARE)
    .sort((one, other) => other.length - one.length)
    .slice(0, MAX_ELEMENTS)
    .map((area) => describe(area, data, width, height, isExterior));
  return { isExterior, elements };
}

/** The outline of what lies in each box, as a white place on a black picture. Null for boxes that show nothing clear. */
export async function segmentScene(
  picture: Picture,
  boxes: readonly (readonly number[] | null)[],
): Promise<(Uint8Array | null)[]> {
  const { elements } = await readScene(picture);
  return Promise.all(
    boxes.map(async (box) => {
      const found = box && elementIn(elements, box);
      if (!found) return null;
      const { values, width, height } = found.mask;
      const [top = 0, left = 0, bottom = 0, right = 0] = box;
      const inside = values.map((value, index) => {
        const [x, y] = [((index % width) / width) * 1000, (Math.floor(index / width) / height) * 1000];
        return x >= left - 8 && x <= right + 8 && y >= top - 8 && y <= bottom + 8 ? value : 0;
      });
      const mask = await resizeLayer({ values: inside, width, height }, picture, 2);
      const sharpened = mask.values.map((value) => Math.min(255, Math.max(0, (value - 96) * 4)));
      return sharp(sharpened, { raw: { width: mask.width, height: mask.height, channels: 1 } })
        .png()
        .toBuffer();
    }),
  );
}

/** The one that fills most of the middle of the box. */
function elementIn(elements: readonly SceneElement[], box: readonly number[]): SceneElement | null {
  const [top = 0, left = 0, bottom = 0, right = 0] = box;
  const covered = elements.map(({ mask }) => {
    let sum = 0;
    for (let step = 0; step < 81; step += 1) {
      const x = left + (right - left) * (0.2 + (step % 9) * 0.075);
      const y = top + (bottom - top) * (0.2 + Math.floor(step / 9) * 0.075);
      const index = Math.floor((y / 1000) * mask.height) * mask.width + Math.floor((x / 1000) * mask.width);
      sum += mask.values[index] ? 1 : 0;
    }
    return sum;
  });
  const most = Math.max(...covered);
  return most > 16 ? (elements[covered.indexOf(most)] ?? null) : null;
}

/** The number of the nearest of a few colours for each pixel; height in the picture counts a little too. */
function groupColours(data: Uint8Array, width: number, height: number): Uint8Array {
  const count = width * height;
  const valueAt = (index: number): [number, number, number, number] => {
    const [red, green, blue] = [data[index * 3] ?? 0, data[index * 3 + 1] ?? 0, data[index * 3 + 2] ?? 0];
    // Brightness counts less than colour, since shadows cross every surface.
    return [(red + green + blue) / 5, red - green, (red + green) / 2 - blue, (Math.floor(index / width) / height) * 60];
  };
  let centres = Array.from({ length: COLOURS }, (_, turn) => valueAt(Math.floor(((turn + 0.5) / COLOURS) * count)));
  const labels = new Uint8Array(count);
  for (let round = 0; round < 8; round += 1) {
    const sums = centres.map(() => [0, 0, 0, 0, 0]);
    for (let index = 0; index < count; index += 1) {
      const value = valueAt(index);
      let [best, nearest] = [0, Number.POSITIVE_INFINITY];
      centres.forEach((centre, label) => {
        const far = centre.reduce((sum, part, at) => sum + (part - (value[at] ?? 0)) ** 2, 0);
        if (far < nearest) [best, nearest] = [label, far];
      });
      labels[index] = best;
      const sum = sums[best] ?? [];
      value.forEach((part, at) => {
        sum[at] = (sum[at] ?? 0) + part;
      });
      sum[4] = (sum[4] ?? 0) + 1;
    }
    centres = centres.map((centre, label) => {
      const [a = 0, b = 0, c = 0, d = 0, size = 0] = sums[label] ?? [];
      return size ? [a / size, b / size, c / size, d / size] : centre;
    });
  }
  return labels;
}

/** Each pixel takes the label that most of its neighbours have. */
function smooth(labels: Uint8Array, width: number, height: number): Uint8Array {
  const result = new Uint8Array(labels);
  for (let y = 2; y < height - 2; y += 1) {
    for (let x = 2; x < width - 2; x += 1) {
      const votes = new Uint8Array(COLOURS);
      for (let dy = -2; dy <= 2; dy += 1) {
        for (let dx = -2; dx <= 2; dx += 1) {
          const label = labels[(y + dy) * width + x + dx] ?? 0;
          votes[label] = (votes[label] ?? 0) + 1;
        }
      }
      result[y * width + x] = votes.indexOf(Math.max(...votes));
    }
  }
  return result;
}

/** Pixels of one label that touch each other. */
function findAreas(labels: Uint8Array, width: number, height: number): number[][] {
  const seen = new Uint8Array(labels.length);
  const areas: number[][] = [];
  for (let start = 0; start < labels.length; start += 1) {
    if (seen[start]) continue;
    const area = [start];
    seen[start] = 1;
    for (let next = 0; next < area.length; next += 1) {
      const index = area[next] ?? 0;
      const x = index % width;
      const around = [x > 0 ? index - 1 : -1, x < width - 1 ? index + 1 : -1, index - width, index + width];
      for (const neighbour of around) {
        if (neighbour < 0 || neighbour >= width * height || seen[neighbour]) continue;
        if (labels[neighbour] !== labels[start]) continue;
        seen[neighbour] = 1;
        area.push(neighbour);
      }
    }
    areas.push(area);
  }
  return areas;
}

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
  const colour = sum.map((part) => part / area.length) as unknown as Rgb;
  const middle = { x: sumX / area.length, y: sumY / area.length };
  const pin = area.reduce((best, index) => (far(index, middle, width) < far(best, middle, width) ? index : best));
  const [wide, high] = [(right - left + 1) / width, (bottom - top + 1) / height];
  const facts = {
    colour,
    wide,
    high,
    share: area.length / values.length,
    centre: middle.y / height,
    touchesTop: top < 3,
    touchesBottom: bottom > height - 4,
  };
  const surface = isExterior ? nameOutdoors(facts) : nameIndoors(facts);
  const thousandths = (value: number, whole: number) => Math.round((value / whole) * 1000);
  return {
    surface,
    material: materialOf(colour, surface),
    colour: colourOf(colour),
    box: [
      thousandths(top, height),
      thousandths(left, width),
      thousandths(bottom + 1, height),
      thousandths(right + 1, width),
    ],
    pin: { x: thousandths((pin % width) + 0.5, width), y: thousandths(Math.floor(pin / width) + 0.5, height) },
    mask: { values, width, height },
    share: facts.share,
  };
}

function far(index: number, middle: { x: number; y: number }, width: number): number {
  return (Math.floor(index / width) - middle.y) ** 2 + ((index % width) - middle.x) ** 2;
}

interface AreaFacts {
  colour: Rgb;
  wide: number;
  high: number;
  share: number;
  /** Of its height in the picture, from 0 at the top. */
  centre: number;
  touchesTop: boolean;
  touchesBottom: boolean;
}

function nameIndoors({ colour, wide, high, share, centre, touchesTop, touchesBottom }: AreaFacts): string {
  const brightness = (colour[0] + colour[1] + colour[2]) / 3;
  if (isGreen(colour)) return 'plant';
  if (touchesTop && centre < 0.2 && wide > 0.35) return 'ceiling';
  if (touchesBottom && centre > 0.62 && wide > 0.35) return 'floor';
  if (brightness > 222 && share < 0.16 && centre < 0.62 && !touchesBottom) return 'window';
  if (share > 0.09 && centre < 0.66) return 'wall';
  if (centre > 0.72 && high < 0.2 && wide > 0.25) return 'rug';
  if (wide > 0.22 && centre > 0.45) return 'sofa';
  return 'furniture';
}

function nameOutdoors({ colour, wide, share, centre, touchesTop, touchesBottom }: AreaFacts): string {
  if (touchesTop && centre < 0.42 && wide > 0.3 && !isGreen(colour)) return 'sky';
  if (isGreen(colour)) return touchesBottom && wide > 0.4 ? 'landscape' : 'tree';
  if (touchesBottom && centre > 0.75) return 'road';
  if (share > 0.045) return 'facade';
  return centre < 0.35 ? 'roof' : 'window';
}

function looksOutdoors(data: Uint8Array, width: number, height: number): boolean {
  let sky = 0;
  const looked = Math.floor(height / 5) * width;
  for (let at = 0; at < looked * 3; at += 3) {
    const [red, blue] = [data[at] ?? 0, data[at + 2] ?? 0];
    if (blue > 130 && blue - red > 10) sky += 1;
  }
  return sky > looked * 0.4;
}

function isGreen([red, green, blue]: Rgb): boolean {
  return green > red + 9 && green > blue + 12;
}

function materialOf([red, green, blue]: Rgb, surface: string): string {
  if (['plant', 'tree', 'landscape'].includes(surface)) return 'foliage';
  if (surface === 'sky') return 'sky';
  if (surface === 'window') return 'glass';
  if (surface === 'sofa' || surface === 'rug') return 'fabric';
  if (red - blue > 38 && red > green) return red + green + blue > 260 ? 'wood' : 'dark wood';
  const brightness = (red + green + blue) / 3;
  if (brightness > 190) return 'painted';
  return brightness > 95 ? 'concrete' : 'stone';
}
