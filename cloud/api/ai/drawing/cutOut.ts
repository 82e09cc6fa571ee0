/** Removes the background of a picture. The colors along the edges of the picture define the background. */
import { distance, fromPicture, type Layer, type Picture, resizeLayer } from './pictures.ts';
import { readScene } from './scene.ts';

const LOOKED_AT = 420;
/** Color tolerances to try, from high to low, until a large enough part of the picture remains. */
const TOLERANCES = [96, 70, 48, 30, 150];
/** Maximum color difference between neighboring background pixels. */
const STEP = 26;

export async function cutOut(picture: Picture): Promise<Picture> {
  const { width, height } = picture;
  const soft = (await resizeLayer(await findForeground(picture), picture, Math.max(width, height) / 1100)).values;
  const pixels = new Uint8Array(picture.pixels);
  for (let index = 0; index < soft.length; index += 1) {
    // Make the soft edge narrower, but keep a little softness.
    const opacity = Math.min(255, Math.max(0, ((soft[index] ?? 0) - 96) * 2.4));
    pixels[index * 4 + 3] = Math.round((opacity * (pixels[index * 4 + 3] ?? 0)) / 255);
  }
  return { pixels, width, height };
}

export async function findForeground(picture: Picture): Promise<Layer> {
  const small = fromPicture(picture).resize(LOOKED_AT, LOOKED_AT, { fit: 'inside' }).flatten({ background: '#ffffff' });
  const { data, info } = await small.removeAlpha().blur(0.8).raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const colors = edgeColors(data, width, height);
  if (!isPlain(data, width, height, colors)) {
    const things = await findThings(picture);
    if (things) return things;
  }
  let found: Layer = { values: new Uint8Array(width * height).fill(255), width, height };
  for (const tolerance of TOLERANCES) {
    const values = removeSmallAreas(flood(data, width, height, colors, tolerance), width, height);
    const share = values.reduce((sum, value) => sum + (value ? 1 : 0), 0) / values.length;
    if (share > 0.03) found = { values, width, height };
    if (share > 0.05 && share < 0.82) break;
  }
  return found;
}

/** Returns true if most of the picture's edge has one color, as in product photos. */
function isPlain(data: Uint8Array, width: number, height: number, [commonest = 0]: number[]): boolean {
  let [alike, all] = [0, 0];
  for (let index = 0; index < width * height; index += 1) {
    const [x, y] = [index % width, Math.floor(index / width)];
    if (x !== 1 && y !== 1 && x !== width - 2) continue;
    all += 1;
    if (distance(data, data, index * 3, commonest) < 75) alike += 1;
  }
  return alike > all * 0.7;
}

/** Surfaces that are removed. People want the furniture of a room, or the building in an outdoor picture. */
const SURROUNDINGS = ['wall', 'floor', 'ceiling', 'window', 'sky', 'road', 'landscape', 'tree'];

async function findThings(picture: Picture): Promise<Layer | null> {
  const { elements, isExterior } = await readScene(picture);
  /** Ignore curtains and ends of walls at the side of the picture. */
  const isStrip = ([, left, , right]: readonly number[]) =>
    (left ?? 0) < 8 !== (right ?? 0) > 992 && (right ?? 0) - (left ?? 0) < 110;
  const things = elements.filter(
    ({ surface, box }) => (!SURROUNDINGS.includes(surface) || (isExterior && surface === 'window')) && !isStrip(box),
  );
  const [first] = things;
  if (!first) return null;
  return {
    ...first.mask,
    values: first.mask.values.map((_, index) => Math.max(...things.map(({ mask }) => mask.values[index] ?? 0))),
  };
}

/**
 * Returns the data positions of the most common edge colors. The lower edge counts less, because it often cuts through
 * the object.
 */
function edgeColors(data: Uint8Array, width: number, height: number): number[] {
  const bins = new Map<number, { count: number; at: number }>();
  const add = (x: number, y: number, weight: number) => {
    const at = (y * width + x) * 3;
    const bin = ((data[at] ?? 0) >> 5) * 64 + ((data[at + 1] ?? 0) >> 5) * 8 + ((data[at + 2] ?? 0) >> 5);
    const known = bins.get(bin) ?? { count: 0, at };
    bins.set(bin, { count: known.count + weight, at: known.at });
  };
  for (let x = 0; x < width; x += 1) {
    add(x, 1, 3);
    add(x, height - 2, 1);
  }
  for (let y = 0; y < height; y += 1) {
    add(1, y, 2);
    add(width - 2, y, 2);
  }
  const total = (width + height) * 4;
  const common = [...bins.values()].sort((one, other) => other.count - one.count);
  return common.filter(({ count }, index) => index === 0 || count > total * 0.035).map(({ at }) => at);
}

/** Flood-fills the background from the edges. Returns 255 for each pixel that was not reached. */
function flood(data: Uint8Array, width: number, height: number, colors: number[], tolerance: number): Uint8Array {
  const left = new Uint8Array(width * height).fill(255);
  const isBackground = (index: number) => colors.some((at) => distance(data, data, index * 3, at) < tolerance);
  const queue: number[] = [];
  const take = (index: number) => {
    left[index] = 0;
    queue.push(index);
  };
  for (let index = 0; index < left.length; index += 1) {
    const [x, y] = [index % width, Math.floor(index / width)];
    const isEdge = x === 0 || y === 0 || x === width - 1 || y === height - 1;
    if (isEdge && isBackground(index)) take(index);
  }
  for (let next = 0; next < queue.length; next += 1) {
    const index = queue[next] ?? 0;
    const x = index % width;
    for (const neighbour of [x > 0 ? index - 1 : -1, x < width - 1 ? index + 1 : -1, index - width, index + width]) {
      if (!left[neighbour]) continue;
      if (distance(data, data, neighbour * 3, index * 3) < STEP && isBackground(neighbour)) take(neighbour);
    }
  }
  return left;
}

/** Removes small separate pieces, and fills small holes. */
function removeSmallAreas(values: Uint8Array, width: number, height: number): Uint8Array {
  const pieces: number[][] = [];
  const seen = new Uint8Array(values.length);
  for (let start = 0; start < values.length; start += 1) {
    if (seen[start]) continue;
    const piece = [start];
    seen[start] = 1;
    for (let next = 0; next < piece.length; next += 1) {
      const index = piece[next] ?? 0;
      const x = index % width;
      for (const neighbour of [x > 0 ? index - 1 : -1, x < width - 1 ? index + 1 : -1, index - width, index + width]) {
        if (neighbour < 0 || neighbour >= width * height || seen[neighbour] || values[neighbour] !== values[start])
          continue;
        seen[neighbour] = 1;
        piece.push(neighbour);
      }
    }
    pieces.push(piece);
  }
  const sizeOf = (kept: boolean) =>
    Math.max(0, ...pieces.filter(([start = 0]) => Boolean(values[start]) === kept).map(({ length }) => length));
  const [things, grounds] = [sizeOf(true), sizeOf(false)];
  const result = new Uint8Array(values);
  for (const piece of pieces) {
    const isThing = Boolean(values[piece[0] ?? 0]);
    if (piece.length < (isThing ? things * 0.08 : grounds * 0.004))
      for (const index of piece) result[index] = isThing ? 0 : 255;
  }
  return result;
}
