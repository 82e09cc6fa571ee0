/**
 * Describes a room in a photo as a box that is seen from inside: the back wall, and the near edges of the side walls,
 * the floor and the ceiling.
 */
import type { Point } from '../board/model.ts';

export const CAGE_POINT_KEYS = [
  'leftTop',
  'backTopLeft',
  'backTopRight',
  'rightTop',
  'rightBottom',
  'backBottomRight',
  'backBottomLeft',
  'leftBottom',
] as const;
export type CagePointKey = (typeof CAGE_POINT_KEYS)[number];

/** Points are fractions of the image's width and height. */
export type RoomCage = Readonly<Record<CagePointKey, Point>>;

/** "front" is the back wall, which faces the camera. */
export const PLANE_IDS = ['front', 'right', 'left', 'floor', 'ceiling'] as const;
export type PlaneId = (typeof PLANE_IDS)[number];

export const MEASURED_KINDS = ['floor', 'ceiling', 'wall'] as const;

/** A wall, the floor or the ceiling, measured in the photo. */
export type MeasuredPlane = {
  kind: (typeof MEASURED_KINDS)[number];
  /** Top left, top right, bottom right and bottom left, as fractions of the image's width and height. */
  points: readonly [Point, Point, Point, Point];
  widthM: number;
  heightM: number;
};
