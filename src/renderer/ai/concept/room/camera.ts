/**
 * The camera in the room. It always looks level, so that upright edges stay upright, as in photographs of interiors. It
 * sees a square, and the picture is cut out of that; so a picture of another format shows the same room.
 */
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import { builtDepth, type Point3, type RoomDimensions } from './roomShape.ts';

/** `yaw` is the angle in radians from the depth of the room, to the right. */
export type CameraControls = { x: number; z: number; height: number; yaw: number };

export interface CameraPose {
  position: Point3;
  /** On the floor plan: dx and dz. */
  direction: readonly [number, number];
}

/** Of the square, in degrees: a 24 mm lens. */
export const GATE_ANGLE = 72;
const HALF_ANGLE = (GATE_ANGLE * Math.PI) / 360;
const REACH = Math.tan(HALF_ANGLE);
const WALL_GAP = 0.25;
const FRONT_GAP = 0.6;
const LEAST_HEIGHT = 0.3;
const EYE_HEIGHT = 1.3;
const STILL = 1e-9;

export function firstCamera(room: RoomDimensions): CameraControls {
  return clampCamera(room, { x: 0, z: room.depthM, height: EYE_HEIGHT, yaw: 0 });
}

export function readCamera(value: unknown, room: RoomDimensions): CameraControls {
  const { x, z, height, yaw } = recordOf(value);
  const first = firstCamera(room);
  return clampCamera(room, {
    x: finiteNumber(x, first.x),
    z: finiteNumber(z, first.z),
    height: finiteNumber(height, first.height),
    yaw: finiteNumber(yaw, first.yaw),
  });
}

/** In the room, and looking so that its open back is never seen. */
export function clampCamera(room: RoomDimensions, wanted: CameraControls): CameraControls {
  const half = room.widthM / 2;
  const x = clampNumber(wanted.x, WALL_GAP - half, half - WALL_GAP);
  const height = clampNumber(wanted.height, LEAST_HEIGHT, room.heightM - LEAST_HEIGHT);
  // Floor and ceiling come into view this far ahead.
  const ahead = Math.min(height, room.heightM - height) / REACH;
  const built = builtDepth(room);
  const furthest = built + Math.min(ahead, (half - Math.abs(x)) / REACH) * 0.98;
  const z = clampNumber(wanted.z, FRONT_GAP, Math.max(FRONT_GAP, Math.min(room.depthM, furthest)));
  const behind = z - built;
  const alongFloor = Math.acos(clampNumber((behind * Math.cos(HALF_ANGLE)) / ahead, -1, 1));
  const limit = (toWall: number) => Math.max(0, Math.min(Math.atan2(toWall, behind), alongFloor) - HALF_ANGLE);
  return { x, z, height, yaw: clampNumber(wanted.yaw, -limit(half + x), limit(half - x)) };
}

export function poseOf({ x, z, height, yaw }: CameraControls): CameraPose {
  return { position: [x, height, z], direction: [Math.sin(yaw), -Math.cos(yaw)] };
}

export interface CameraMove {
  forward?: number;
  right?: number;
  up?: number;
}

/** Returns the changed controls, or nothing if the camera can't move there. */
export function moveCamera(
  room: RoomDimensions,
  controls: CameraControls,
  { forward = 0, right = 0, up = 0 }: CameraMove,
): Partial<CameraControls> {
  const from = clampCamera(room, controls);
  const [dx, dz] = poseOf(from).direction;
  const moved = clampCamera(room, {
    x: from.x + dx * forward - dz * right,
    z: from.z + dz * forward + dx * right,
    height: from.height + up,
    yaw: from.yaw,
  });
  const distance = Math.hypot(moved.x - from.x, moved.z - from.z, moved.height - from.height);
  return distance < STILL ? {} : moved;
}

/** In shares of the square, from its upper left corner; null for a point behind the camera. */
export function gatePoint(controls: CameraControls, point: Point3): readonly [number, number] | null {
  const [across, up, ahead] = seenFrom(controls, point);
  return ahead <= 0 ? null : [0.5 + across / (2 * REACH * ahead), 0.5 - up / (2 * REACH * ahead)];
}

/** To the right of the camera, above it, and ahead of it. */
export function seenFrom(controls: CameraControls, [px, py, pz]: Point3): Point3 {
  const {
    position: [x, y, z],
    direction: [dx, dz],
  } = poseOf(controls);
  return [-(px - x) * dz + (pz - z) * dx, py - y, (px - x) * dx + (pz - z) * dz];
}
