/** Turns a picture of a material into a seamlessly repeating texture. */
import sharp from 'sharp';
import { fromPicture, type Picture } from './pictures.ts';

const SIDE = 1024;

export async function makeTexture(picture: Picture): Promise<Picture> {
  // The picture is cropped to a square. Transparent areas become white, and dropping the alpha
  // channel leaves the three bytes per pixel that evenOut counts on.
  const square = fromPicture(picture)
    .resize(SIDE, SIDE, { fit: 'cover' })
    .flatten({ background: '#ffffff' })
    .removeAlpha();
  const { data } = await square.raw().toBuffer({ resolveWithObject: true });
  const even = await evenOut(data);
  // The second pass works on the result of the first. It mixes pixels of the same column only, so
  // the left and right edges still match afterwards.
  return { pixels: joinEdges(joinEdges(even, 'across'), 'down'), width: SIDE, height: SIDE };
}

/** Removes uneven light. Otherwise it would be visible in every repetition. */
async function evenOut(data: Uint8Array): Promise<Uint8Array> {
  const raw = { width: SIDE, height: SIDE, channels: 3 as const };
  const light = await sharp(data, { raw })
    .blur(SIDE / 9)
    .raw()
    .toBuffer();
  const usual = (await sharp(data, { raw }).stats()).channels.map(({ mean }) => mean);
  // The loop writes only three of four bytes per pixel. The fill makes the fourth, alpha, opaque.
  const pixels = new Uint8Array(SIDE * SIDE * 4).fill(255);
  for (let index = 0; index < SIDE * SIDE; index += 1) {
    for (let part = 0; part < 3; part += 1) {
      const at = index * 3 + part;
      // The blurred copy stands for the local light, which is moved towards the mean of the
      // channel. A value of 120 where the light is 150 and the mean 130 becomes 120 - 20 * 0.9 =
      // 102.
      const wanted = (data[at] ?? 0) + ((usual[part] ?? 0) - (light[at] ?? 0)) * 0.9;
      // A Uint8Array would wrap around instead of clamping: 260 would become 4.
      pixels[index * 4 + part] = Math.min(255, Math.max(0, wanted));
    }
  }
  return pixels;
}

/** Blends the edges with a copy that is shifted by half, so that opposite edges match. */
function joinEdges(pixels: Uint8Array, way: 'across' | 'down'): Uint8Array {
  // Reading from the input and writing to a copy keeps pixels that are already blended out of
  // later blends.
  const result = new Uint8Array(pixels);
  const half = SIDE / 2;
  for (let y = 0; y < SIDE; y += 1) {
    for (let x = 0; x < SIDE; x += 1) {
      const along = way === 'across' ? x : y;
      const nearness = Math.abs(along - half) / half;
      // The middle stays unchanged up to a nearness of 0.62. From 0.96 on, the shifted copy
      // replaces the pixel completely: column 0 takes column 512 and column 1023 takes column 511,
      // which are neighbors in the input.
      const share = smoothStep((nearness - 0.62) / 0.34);
      if (share === 0) continue;
      const moved = way === 'across' ? y * SIDE + ((x + half) % SIDE) : ((y + half) % SIDE) * SIDE + x;
      const [at, from] = [(y * SIDE + x) * 4, moved * 4];
      for (let part = 0; part < 3; part += 1) {
        const own = pixels[at + part] ?? 0;
        result[at + part] = own + ((pixels[from + part] ?? 0) - own) * share;
      }
    }
  }
  return result;
}

function smoothStep(value: number): number {
  const share = Math.min(1, Math.max(0, value));
  return share * share * (3 - 2 * share);
}
