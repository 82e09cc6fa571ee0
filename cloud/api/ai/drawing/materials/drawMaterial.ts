/** Draws a material as a square, seamlessly repeating picture. */
import sharp from 'sharp';
import { rgbOf } from '../colors.ts';
import { type Layout, locate, type PiecePosition } from './layouts.ts';
import { createSurface, type SurfaceName } from './surfaces.ts';

export interface MaterialLook {
  surface: SurfaceName;
  /** The base color, the color it blends into, and further colors for chips. */
  colors: readonly string[];
  layout: Layout;
  /** Color of the joints between planks or tiles. */
  joint: string;
  /** As a share of the picture's side. */
  jointWidth: number;
  /** How much planks or tiles differ in color, from 0 to 1. */
  play: number;
  seed: number;
}

export async function drawMaterial(look: MaterialLook, side: number, format: 'webp' | 'jpeg'): Promise<Uint8Array> {
  const picture = sharp(paintMaterial(look, side), { raw: { width: side, height: side, channels: 3 } });
  return format === 'webp' ? picture.webp({ quality: 78 }).toBuffer() : picture.jpeg({ quality: 88 }).toBuffer();
}

export function paintMaterial(
  { surface: name, colors, layout, joint, jointWidth, play, seed }: MaterialLook,
  side: number,
) {
  const surface = createSurface(name, seed);
  const [ground = [128, 128, 128], accent = ground, ...others] = colors.map(rgbOf);
  const jointColor = rgbOf(joint);
  const spot: PiecePosition = { piece: 0, along: 0, across: 0, edge: 0, isWhole: true };
  const pixels = new Uint8Array(side * side * 3);
  for (let row = 0; row < side; row += 1) {
    for (let column = 0; column < side; column += 1) {
      locate(spot, layout, (column + 0.5) / side, (row + 0.5) / side, seed);
      // Give every plank or tile another part of the noise, so that they don't look the same.
      const shift = spot.isWhole ? 0 : spot.piece * 50;
      const look = surface({ x: spot.along + shift, y: spot.across + shift * 3, repeats: spot.isWhole });
      const color = look.color === undefined ? accent : (others[Math.floor(look.color) % others.length] ?? accent);
      const share = Math.min(1, Math.max(0, look.accent));
      const rim = spot.isWhole ? 1 : 0.86 + 0.14 * Math.min(1, (spot.edge - jointWidth) / (jointWidth * 1.5));
      const light = look.light * rim * (1 + (spot.piece - 0.5) * play * 0.5);
      // Joints narrower than a pixel are blended with the color of the material.
      const jointShare = spot.isWhole ? 0 : Math.min(1, Math.max(0, (jointWidth - spot.edge) * side + 0.5));
      const at = (row * side + column) * 3;
      for (let part = 0; part < 3; part += 1) {
        const base = ground[part] ?? 0;
        const own = Math.min(255, (base + ((color[part] ?? 0) - base) * share) * light);
        pixels[at + part] = own + ((jointColor[part] ?? 0) - own) * jointShare;
      }
    }
  }
  return pixels;
}
