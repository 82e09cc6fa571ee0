/** Filters that imitate drawing techniques: pencil, watercolor, cardboard model, film and others. */
import sharp from 'sharp';
import { fromPicture, type Picture } from './pictures.ts';
import { createSeededRandom } from './seededRandom.ts';

/**
 * Returns a new picture of the same size; the given one stays unchanged.
 */
export type DrawingTechnique = (picture: Picture) => Promise<Picture>;

/** Graphite on cream paper: lines at edges, with light shading. */
export const pencil: DrawingTechnique = async (picture) => {
  const { gray, lines } = await trace(picture);
  return paint(picture, (index) => {
    const tone = 0.74 + 0.26 * ((gray[index] ?? 0) / 255);
    // The exponent darkens faint lines: a half-strength value of 0.5 drops to about 0.35. White
    // areas end at the paper color 248, 242, 228.
    const dark = ((lines[index] ?? 0) / 255) ** 1.5 * tone;
    return [52 + 196 * dark, 50 + 192 * dark, 48 + 180 * dark];
  });
};

/** Soft areas of color under fine lines. The edges of the paper stay white. */
export const watercolor: DrawingTechnique = async (picture) => {
  const { lines } = await trace(picture);
  const washes = await plain(picture, 9);
  const { width, height } = picture;
  const paper = await cloud(width, height, Math.max(width, height) / 34);
  return paint(picture, (index) => {
    const [x, y] = [(index % width) / width, Math.floor(index / width) / height];
    // Shifts the border by at most about 0.025 of the picture's size, so that it looks uneven.
    const ragged = ((paper[index] ?? 128) - 128) / 5200;
    // 0 is bare paper and 1 is full paint. Without noise, paint starts at 3% from the nearest edge
    // and is complete at 5.5%.
    const open = Math.min(1, Math.max(0, (Math.min(x, 1 - x, y, 1 - y) + ragged - 0.03) * 40));
    const line = 0.45 + 0.55 * ((lines[index] ?? 0) / 255);
    const pigment = 0.94 + ((paper[index] ?? 128) - 128) / 2000;
    return [0, 1, 2].map((part) => {
      // Thins the paint: even black becomes a wash of about 46.
      const wash = 255 - (255 - (washes[index * 3 + part] ?? 0)) * 0.82;
      return 250 + (wash * pigment * line - 250) * open;
    });
  });
};

/** A model of white cardboard: only light and edges show the shapes. */
export const whiteModel: DrawingTechnique = async (picture) => {
  const { lines } = await trace(picture);
  const shapes = await plain(picture, 7);
  return paint(picture, (index) => {
    const at = index * 3;
    const light = ((shapes[at] ?? 0) * 0.3 + (shapes[at + 1] ?? 0) * 0.6 + (shapes[at + 2] ?? 0) * 0.1) / 255;
    // Without lines, black gives 142 and white 254, so dark materials still look like pale
    // cardboard. The darkest line lowers this to 62%.
    const value = (142 + 112 * light ** 0.8) * (0.62 + 0.38 * ((lines[index] ?? 0) / 255));
    return [value, value * 0.992, value * 0.978];
  });
};

export const film: DrawingTechnique = async (picture) => {
  // The seed depends only on the size, so repeating a job gives the same grain.
  const random = createSeededRandom(picture.width * 7 + picture.height);
  return paint(picture, (index) => {
    // The sum of two random numbers makes weak grain more frequent than strong grain. All three
    // channels share it, so it adds no color.
    const grain = (random() + random() - 1) * 20;
    // Lifts black to 14 and lowers white to about 246, before grain.
    return [0, 1, 2].map((part) => 14 + (picture.pixels[index * 4 + part] ?? 0) * 0.91 + grain);
  });
};

/** Returns the picture in gray, and its outlines as dark lines on white. */
async function trace(picture: Picture): Promise<{ gray: Uint8Array; lines: Uint8Array }> {
  const raw = { width: picture.width, height: picture.height, channels: 1 as const };
  const gray = await fromPicture(picture).removeAlpha().greyscale().extractChannel(0).raw().toBuffer();
  // The blur grows with the picture, so that lines look alike at any resolution.
  const soft = await blurred(gray, raw, Math.max(picture.width, picture.height) / 260);
  // Pixels as bright as their surroundings become white.
  const lines = gray.map((value, index) => Math.min(255, (value * 255) / Math.max(1, soft[index] ?? 1)));
  // Strengthens the lines: 200 becomes 112, and anything below about 157 becomes black. Without
  // the limit at 0, negative values would wrap around to bright ones in the byte array.
  return { gray, lines: lines.map((value) => Math.max(0, 255 - (255 - value) * 2.6)) };
}

async function blurred(
  values: Uint8Array,
  raw: { width: number; height: number; channels: 1 },
  by: number,
): Promise<Uint8Array> {
  // One channel must remain, because callers look up values by pixel index.
  return sharp(values, { raw }).blur(Math.max(0.5, by)).extractChannel(0).raw().toBuffer();
}

/** Smooths the picture, so that textures disappear. */
function plain(picture: Picture, by: number): Promise<Uint8Array> {
  // The median runs on a copy of at most 900 pixels, which limits its cost and makes its reach
  // relative to the picture.
  const { width, height } = picture;
  const small = fromPicture(picture)
    .removeAlpha()
    .resize(900, 900, { fit: 'inside', withoutEnlargement: true })
    .median(by);
  // A pipeline keeps just one resize, so scaling back needs a second one. The result has three
  // bytes per pixel.
  return small
    .png({ compressionLevel: 1 })
    .toBuffer()
    .then((bytes) => sharp(bytes).resize(width, height, { fit: 'fill' }).raw().toBuffer());
}

/** Returns soft noise that looks like paper. */
async function cloud(width: number, height: number, grain: number): Promise<Uint8Array> {
  const random = createSeededRandom(11);
  // One random value covers about grain pixels each way: 3400 by 1700 with grain 100 gives 34 by
  // 17 values, which the cubic resize smooths.
  const size = { width: Math.max(2, Math.round(width / grain)), height: Math.max(2, Math.round(height / grain)) };
  const values = Uint8Array.from({ length: size.width * size.height }, () => random() * 255);
  return sharp(values, { raw: { ...size, channels: 1 } })
    .resize(width, height, { fit: 'fill', kernel: 'cubic' })
    .extractChannel(0)
    .raw()
    .toBuffer();
}

/**
 * Replaces the colors but keeps the opacity. Colors are limited to 0 to 255 here, so techniques
 * may return values beyond that.
 */
function paint(picture: Picture, colorAt: (index: number) => readonly number[]): Picture {
  const pixels = new Uint8Array(picture.pixels);
  for (let index = 0; index < pixels.length / 4; index += 1) {
    const color = colorAt(index);
    for (let part = 0; part < 3; part += 1) pixels[index * 4 + part] = Math.min(255, Math.max(0, color[part] ?? 0));
  }
  return { ...picture, pixels };
}
