/** The planes to which a material is applied. Each maps pixels of the picture to meters on the wall or floor. */
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { PlaneId, RoomCage } from '../../../../shared/vision/roomCage.ts';
import { homographyOf, type Quad } from '../../retouch/perspective/geometry.ts';
import { planeQuads } from './cage.ts';
import { planeWorldSizes, type WorldSize } from './worldSizes.ts';

export interface MappedPlane {
  /** In pixels. */
  center: Point;
  /** Nine numbers, row by row, for pixels relative to `center`. The divisor is positive on the visible side. */
  homography: readonly number[];
  worldSize: WorldSize;
}

export interface TexturePlane extends MappedPlane {
  id: PlaneId;
}

/** How far a plane extends beyond its corners in the cage, as a share of its sides. */
const MARGIN = 0.02;

/** Leaves out planes that the cage shows from the side or from behind. */
export function listTexturePlanes(cage: RoomCage, activePlaneIds: readonly PlaneId[], size: Size): TexturePlane[] {
  const faces = planeQuads(cage);
  const worldSizes = planeWorldSizes(cage, size);
  return activePlaneIds.flatMap((id) => {
    const worldSize = worldSizes.get(id);
    const plane = worldSize && mappedPlane(faces[id], worldSize, size);
    return plane ? [{ id, ...plane }] : [];
  });
}

/** `face` contains the corners as shares of the picture. Returns null if they are on one line. */
export function mappedPlane(face: Quad, worldSize: WorldSize, size: Size): MappedPlane | null {
  const center = {
    x: (face.reduce((sum, { x }) => sum + x, 0) / face.length) * size.width,
    y: (face.reduce((sum, { y }) => sum + y, 0) / face.length) * size.height,
  };
  const quad = face.map(({ x, y }) => ({ x: x * size.width - center.x, y: y * size.height - center.y }));
  const homography = homographyOf(quad as [Point, Point, Point, Point], rectangleOf(worldSize));
  return homography && { center, homography, worldSize };
}

function rectangleOf({ widthM, heightM }: WorldSize): Quad {
  return [
    { x: 0, y: 0 },
    { x: widthM, y: 0 },
    { x: widthM, y: heightM },
    { x: 0, y: heightM },
  ];
}

/** Returns the position in meters from the first corner of the plane, or null beyond the horizon. */
export function pointOnPlane({ center, homography }: MappedPlane, { x, y }: Point): Point | null {
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 1] = homography;
  const [dx, dy] = [x - center.x, y - center.y];
  const divisor = g * dx + h * dy + i;
  if (divisor <= 1e-6) return null;
  return { x: (a * dx + b * dy + c) / divisor, y: (d * dx + e * dy + f) / divisor };
}

export function isPointOnPlane(plane: MappedPlane, point: Point): boolean {
  return distanceFromPlane(plane, point) <= MARGIN;
}

/** Returns the distance in multiples of the plane's sides: 0 on the plane, and infinity beyond the horizon. */
export function distanceFromPlane(plane: MappedPlane, point: Point): number {
  const place = pointOnPlane(plane, point);
  if (!place) return Number.POSITIVE_INFINITY;
  const { widthM, heightM } = plane.worldSize;
  const beyond = (value: number, length: number) => Math.max(0, -value, value - length) / length;
  return Math.max(beyond(place.x, widthM), beyond(place.y, heightM));
}
