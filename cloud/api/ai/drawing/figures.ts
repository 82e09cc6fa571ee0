/** Draws simple people and things at a marked place. */
import { fromPicture, type Layer, type Picture, readPicture } from './pictures.ts';

const PERSON =
  '<circle cx="50" cy="14" r="11"/><path d="M30 30q20-10 40 0l4 62H62l-3 106H52V104h-4v94H41l-3-106H26z"/>';
const SEATED = '<circle cx="42" cy="30" r="13"/><path d="M24 50q18-10 34 0l4 56 30 4v84H80v-66l-52-8q-6-30-4-70z"/>';
const CAR =
  '<path d="M4 130q4-34 26-36l14-24h30q10 0 14 24 10 4 10 36z"/><circle cx="24" cy="132" r="10"/><circle cx="78" cy="132" r="10"/>';

/** Scales the figure to the size of the marked place. */
export async function addFigure(picture: Picture, place: Layer, figure: string, color = '#4b5563'): Promise<Picture> {
  let [left, right, top, bottom] = [place.width, 0, place.height, 0];
  for (const [index, value] of place.values.entries()) {
    if (value < 128) continue;
    const [x, y] = [index % place.width, Math.floor(index / place.width)];
    [left, right, top, bottom] = [Math.min(left, x), Math.max(right, x), Math.min(top, y), Math.max(bottom, y)];
  }
  const [width, height] = [right - left + 1, bottom - top + 1];
  const shape = figure.startsWith('car') ? CAR : figure === 'seated' ? SEATED : PERSON;
  const box = figure.startsWith('car') ? '0 66 100 80' : '0 0 100 200';
  const input = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${box}" fill="${color}">${shape}</svg>`,
  );
  const drawn = fromPicture(picture).composite([{ input, left, top }]);
  return readPicture(await drawn.png({ compressionLevel: 1 }).toBuffer());
}
