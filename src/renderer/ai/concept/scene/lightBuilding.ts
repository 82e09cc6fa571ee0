/**
 * Calculates the light on a building and the ground around it: from the sky, and from the sun with the shadow of the
 * building.
 */
import {
  type Point3,
  pointOn,
  SURFACE_IDS,
  type SurfaceFrame,
  type SurfaceId,
  surfaceFrames,
} from '../room/roomShape.ts';
import { dot, isBlocked, type LightMap, type LightRequest, readyBlocker, unit } from './bakeLight.ts';

const MOST_CELLS = 220;
/** The sun is to the left of the camera, so that the front and the side have different brightness. */
const SUN_SIDE = -0.62;
/** The sun is sampled at several angles, because it has soft shadows. */
const SUN_SPREAD = [-0.02, 0, 0.02];
const SKY_SHARE = 0.62;

export function lightBuilding({ room: building, light, cell }: LightRequest): Record<SurfaceId, LightMap> {
  const frames = surfaceFrames(building);
  const { widthM, depthM, heightM } = building;
  const walls = readyBlocker({ x: 0, y: 0, z: -depthM / 2, yaw: 0, widthM, heightM, depthM });
  const hasSun = light.sun.some((part) => part > 0);
  const rays = hasSun ? SUN_SPREAD.map((spread) => unit([SUN_SIDE + spread, light.sunHeight, 0.8])) : [];
  const [sky, sun] = [tint(light.sky), tint(light.sun)];

  const mapOf = (frame: SurfaceFrame): LightMap => {
    // Few cells are enough, because the shadow on the ground is large and the facades are plain.
    const cellsOf = (length: number) => Math.max(8, Math.min(MOST_CELLS, Math.round(length / (cell * 3))));
    const [width, height] = [cellsOf(frame.width), cellsOf(frame.height)];
    const values = new Float32Array(width * height * 4);
    // Vertical surfaces only see half of the sky.
    const open = SKY_SHARE * (0.72 + 0.28 * frame.normal[1]);
    for (let index = 0; index < width * height; index += 1) {
      const [column, row] = [index % width, Math.floor(index / width)];
      const point = pointOn(frame, ((column + 0.5) / width) * frame.width, ((row + 0.5) / height) * frame.height, 0.02);
      const lit = rays.filter((ray) => !isBlocked(point, ray, 1000, walls)).length / (rays.length || 1);
      const facing = Math.max(0, rays[1] ? dot(rays[1], frame.normal) : 0);
      const contact = 1 - 0.4 * Math.exp(-distanceTo(point, frame, building) / (0.12 * heightM));
      for (let part = 0; part < 3; part += 1) {
        const value = (sky[part] ?? 0) * open * contact + (sun[part] ?? 0) * 0.75 * facing * lit;
        values[index * 4 + part] = value * light.brightness * (hasSun ? 1 : 1.5);
      }
      values[index * 4 + 3] = 1;
    }
    return { width, height, values };
  };
  return Object.fromEntries(SURFACE_IDS.map((id) => [id, mapOf(frames[id])])) as Record<SurfaceId, LightMap>;
}

/** The area where the ground and the building meet is darker. */
function distanceTo([x, y, z]: Point3, { normal }: SurfaceFrame, { widthM, depthM }: LightRequest['room']): number {
  if (normal[1] === 0) return y;
  if (y > 0.1) return Number.POSITIVE_INFINITY;
  return Math.hypot(Math.max(0, Math.abs(x) - widthM / 2), Math.max(0, z, -depthM - z));
}

/** Returns only the color of the light. Its strength is calculated separately. */
function tint(color: Point3): Point3 {
  const most = Math.max(...color) || 1;
  return [color[0] / most, color[1] / most, color[2] / most];
}
