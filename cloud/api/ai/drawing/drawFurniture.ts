/** Renders the catalog picture of a piece of furniture from its 3D model. */
import sharp from 'sharp';
import { lighter, rgbOf } from './colors.ts';
import { type FurnitureLook, shapeFurniture, skinsOf } from './furniture3d/furnitureModel.ts';
import { photographModel } from './furniture3d/photographModel.ts';

/**
 * The piece decides the shape, and the remaining fields are the paints. The result is a square of
 * the given side.
 */
export async function drawFurniture(
  { piece, ...paints }: FurnitureLook,
  side: number,
  format: 'webp' | 'jpeg',
): Promise<Uint8Array> {
  // The background is a light tint of the wood, so it follows the chosen paints.
  const ground = rgbOf(lighter(paints.wood, 0.84));
  const pixels = photographModel(shapeFurniture(piece), skinsOf(paints), side, ground);
  // Raw input has no header, so these values must match the bytes rendered above: three per pixel.
  const picture = sharp(pixels, { raw: { width: side, height: side, channels: 3 } });
  return format === 'webp' ? picture.webp({ quality: 80 }).toBuffer() : picture.jpeg({ quality: 88 }).toBuffer();
}
