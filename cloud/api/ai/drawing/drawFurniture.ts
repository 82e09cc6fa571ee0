/** One piece of furniture before a plain wall, as shops photograph it. */
import sharp from 'sharp';
import { lighter } from './colours.ts';
import { armchair, bathtub, bed, coffeeTable, desk, diningSet, floorLamp, pendant, plant, sofa } from './furniture.ts';
import { definitions } from './room.ts';
import { createShades } from './svg.ts';

/** With the width and height of each, in halves of a meter. */
const PIECES = {
  sofa: [sofa, 5.6, 2],
  armchair: [armchair, 2.2, 2],
  coffeeTable: [coffeeTable, 3.2, 1.4],
  floorLamp: [floorLamp, 2.2, 4],
  pendant: [pendant, 3, 1],
  bed: [bed, 7.6, 2.8],
  diningSet: [diningSet, 6, 2.6],
  desk: [desk, 4.4, 3.2],
  bathtub: [bathtub, 4.6, 2],
  plant: [plant, 2.6, 3],
} as const;

export type FurniturePiece = keyof typeof PIECES;

export interface FurnitureLook {
  piece: FurniturePiece;
  main: string;
  wood: string;
  metal: string;
}

export async function drawFurniture(
  { piece, ...paints }: FurnitureLook,
  side: number,
  format: 'webp' | 'jpeg',
): Promise<Uint8Array> {
  const [draw, width, height] = PIECES[piece];
  const u = (side * 0.76) / Math.max(width, height);
  const shades = createShades();
  const y = side / 2 + (height * u) / 2;
  const drawn = draw({ x: side / 2, y, u }, { ...paints, shades });
  const ground = lighter(paints.wood, 0.84);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}"><defs>${definitions(u, 'day')}${shades.definitions()}</defs><rect width="100%" height="100%" fill="${ground}"/>${drawn}</svg>`;
  const picture = sharp(Buffer.from(svg)).removeAlpha();
  return format === 'webp' ? picture.webp({ quality: 80 }).toBuffer() : picture.jpeg({ quality: 88 }).toBuffer();
}
