/**
 * Applies a material to the selected pixels of a picture, with the perspective of their planes and the light of the
 * photo.
 */
import type { Pixels } from '../../retouch/pixels/filters.ts';
import { distanceFromPlane, type MappedPlane } from '../planes/texturePlanes.ts';
import type { ShadingMaps } from './shadingMaps.ts';
import { readShading } from './shadingMaps.ts';
import { type Footprint, readTexture, type TexturePyramid } from './texturePyramid.ts';

export interface LaidTexture {
  pyramid: TexturePyramid;
  /** The real size of the texture in meters, which is the same on every plane. */
  tileWorldM: { width: number; height: number };
  /** In degrees, clockwise. */
  rotation: number;
  /** As shares of the texture. */
  offsetX: number;
  offsetY: number;
}

export interface LaidSurface {
  planes: readonly MappedPlane[];
  /** One byte for each pixel of the picture. */
  alpha: Uint8Array;
  texture: LaidTexture;
  shading: ShadingMaps;
}

/** Changes the picture in place. Pixels outside the selection stay exactly the same. */
export function layMaterial(picture: Pixels, { planes, alpha, texture, shading }: LaidSurface): void {
  const { data, width, height } = picture;
  const maps = planes.map((plane) => ({ plane, map: textureMapOf(plane, texture) }));
  const spot: Footprint = { u: 0, v: 0, ux: 0, vx: 0, uy: 0, vy: 0 };
  const color = new Float64Array(3);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const share = (alpha[y * width + x] as number) / 255;
      if (share === 0) continue;
      const map = maps.length === 1 ? maps[0]?.map : nearest(maps, x + 0.5, y + 0.5);
      if (!map || !locate(map, x + 0.5, y + 0.5, spot)) continue;
      readTexture(texture.pyramid, spot, color);
      const light =
        readShading(shading.highlightMap, (x + 0.5) / width, (y + 0.5) / height) *
        readShading(shading.lowFrequencyMap, (x + 0.5) / width, (y + 0.5) / height);
      const at = (y * width + x) * 4;
      for (let channel = 0; channel < 3; channel += 1) {
        const before = data[at + channel] as number;
        const after = Math.min(255, (color[channel] as number) * light);
        data[at + channel] = before + (after - before) * share;
      }
    }
  }
}

interface TextureMap {
  centerX: number;
  centerY: number;
  /** Maps pixels of the picture, relative to the center, to pixels of the texture. */
  rows: Float64Array;
}

/** Rotates and scales the material around the center of the plane, so that a larger scale doesn't shift it. */
function textureMapOf({ center, homography, worldSize }: MappedPlane, texture: LaidTexture): TextureMap {
  const { pyramid, tileWorldM, rotation, offsetX, offsetY } = texture;
  const [largest] = pyramid.levels;
  const [wide, high] = [largest?.width ?? 1, largest?.height ?? 1];
  const [cosine, sine] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)];
  const [scaleX, scaleY] = [wide / tileWorldM.width, high / tileWorldM.height];
  const [middleX, middleY] = [worldSize.widthM / 2, worldSize.heightM / 2];
  const forX = [cosine * scaleX, sine * scaleX, (-cosine * middleX - sine * middleY) * scaleX - offsetX * wide];
  const forY = [-sine * scaleY, cosine * scaleY, (sine * middleX - cosine * middleY) * scaleY - offsetY * high];
  const rows = new Float64Array(9);
  for (let column = 0; column < 3; column += 1) {
    const [x = 0, y = 0, w = 0] = [homography[column], homography[3 + column], homography[6 + column]];
    rows[column] = (forX[0] ?? 0) * x + (forX[1] ?? 0) * y + (forX[2] ?? 0) * w;
    rows[3 + column] = (forY[0] ?? 0) * x + (forY[1] ?? 0) * y + (forY[2] ?? 0) * w;
    rows[6 + column] = w;
  }
  return { centerX: center.x, centerY: center.y, rows };
}

/** Returns false for points beyond the horizon. */
function locate({ centerX, centerY, rows }: TextureMap, x: number, y: number, spot: Footprint): boolean {
  const dx = x - centerX;
  const dy = y - centerY;
  const g = rows[6] as number;
  const h = rows[7] as number;
  const divisor = g * dx + h * dy + (rows[8] as number);
  if (divisor <= 1e-6) return false;
  spot.u = ((rows[0] as number) * dx + (rows[1] as number) * dy + (rows[2] as number)) / divisor;
  spot.v = ((rows[3] as number) * dx + (rows[4] as number) * dy + (rows[5] as number)) / divisor;
  spot.ux = ((rows[0] as number) - spot.u * g) / divisor;
  spot.uy = ((rows[1] as number) - spot.u * h) / divisor;
  spot.vx = ((rows[3] as number) - spot.v * g) / divisor;
  spot.vy = ((rows[4] as number) - spot.v * h) / divisor;
  return true;
}

function nearest(maps: readonly { plane: MappedPlane; map: TextureMap }[], x: number, y: number): TextureMap | null {
  let found: TextureMap | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const { plane, map } of maps) {
    const distance = distanceFromPlane(plane, { x, y });
    if (distance < least) {
      least = distance;
      found = map;
    }
    if (distance === 0) break;
  }
  return found;
}
