/**
 * The camera in the room, or in front of the building. It is always level, so that vertical edges stay vertical, as in
 * architectural photos. It captures a square from which the picture is cropped, so that every format shows the same
 * room.
 */
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import type { Point3, RoomDimensions, Space } from './roomShape.ts';

/** `yaw` is the angle to the right of the room's depth axis, in radians. */
export type CameraControls = { x: number; z: number; height: number; yaw: number };

export interface CameraPose {
  position: Point3;
  /** The direction on the floor plan: dx and dz. */
  direction: readonly [number, number];
}

/** The angle of view of the square in degrees, which corresponds to a 24 mm lens. */
export const GATE_ANGLE = 72;
const HALF_ANGLE = (GATE_ANGLE * Math.PI) / 360;
const REACH = Math.tan(HALF_ANGLE);
const WALL_GAP = 0.25;
const FRONT_GAP = 0.6;
const LEAST_HEIGHT = 0.3;
const EYE_HEIGHT = 1.3;
const STREET_EYE_HEIGHT = 1.6;
/** The minimum distance between the camera and the front of a building. */
const STREET_GAP = 1.5;
const CORNER_ANGLE = 0.6;
const STILL = 1e-9;

export function firstCamera(space: Space): CameraControls {
  return space.domain === 'interior'
    ? clampCamera(space, { x: 0, z: space.depthM, height: EYE_HEIGHT, yaw: 0 })
    : cameraAtCorner(space);
}

/** Places the camera on the street, so that two sides of the building are fully visible. */
function cameraAtCorner(building: Space): CameraControls {
  const { widthM, depthM, heightM } = building;
  const radius = Math.hypot(widthM, depthM) / 2;
  const away = radius * 0.8 + Math.max((heightM - STREET_EYE_HEIGHT) / 0.74, radius * 1.15) / REACH;
  return clampCamera(building, {
    x: Math.sin(CORNER_ANGLE) * away,
    z: Math.cos(CORNER_ANGLE) * away - depthM / 2,
    height: STREET_EYE_HEIGHT,
    yaw: -CORNER_ANGLE,
  });
}

/** Adapts the camera to a new room size. Until the user moves it, it stays at the position that shows the most. */
export function resizeCamera(from: Space, to: Space, controls: CameraControls): CameraControls {
  const isFirst = JSON.stringify(clampCamera(from, controls)) === JSON.stringify(firstCamera(from));
  if (isFirst) return firstCamera(to);
  const furthest = clampCamera(from, { ...controls, z: from.depthM }).z;
  const isAtBack = from.domain === 'interior' && controls.z >= furthest;
  return clampCamera(to, isAtBack ? { ...controls, z: to.depthM } : controls);
}

export function readCamera(value: unknown, room: Space): CameraControls {
  const { x, z, height, yaw } = recordOf(value);
  const first = firstCamera(room);
  return clampCamera(room, {
    x: finiteNumber(x, first.x),
    z: finiteNumber(z, first.z),
    height: finiteNumber(height, first.height),
    yaw: finiteNumber(yaw, first.yaw),
  });
}

export function cameraHeights({ domain, heightM }: Space): readonly [lowest: number, highest: number] {
  return [LEAST_HEIGHT, domain === 'interior' ? heightM - LEAST_HEIGHT : Math.max(12, heightM * 1.5)];
}

/**
 * Returns the length of one camera step in meters. Steps are longer for buildings, which are larger and further away.
 */
export function cameraStepLength({ domain, widthM, depthM, heightM }: Space): number {
  return domain === 'interior' ? 1 : Math.max(widthM, depthM, heightM) / 2;
}

export function clampCamera(space: Space, wanted: CameraControls): CameraControls {
  return space.domain === 'interior' ? clampInside(space, wanted) : clampOutside(space, wanted);
}

/** Keeps the camera in front of the building, with the building in view. Its back must never be visible. */
function clampOutside(building: Space, wanted: CameraControls): CameraControls {
  const { widthM, depthM, heightM } = building;
  const furthest = 20 + 6 * Math.max(widthM, depthM, heightM);
  const x = clampNumber(wanted.x, -furthest, furthest);
  const z = clampNumber(wanted.z, STREET_GAP, furthest);
  const toBuilding = Math.atan2(-x, z + depthM / 2);
  return {
    x,
    z,
    height: clampNumber(wanted.height, ...cameraHeights(building)),
    yaw: clampNumber(wanted.yaw, toBuilding - HALF_ANGLE, toBuilding + HALF_ANGLE),
  };
}

/** Keeps the camera inside the room. The open back of the room must never be visible. */
function clampInside(room: RoomDimensions, wanted: CameraControls): CameraControls {
  const half = room.widthM / 2;
  const x = clampNumber(wanted.x, WALL_GAP - half, half - WALL_GAP);
  const height = clampNumber(wanted.height, LEAST_HEIGHT, room.heightM - LEAST_HEIGHT);
  // The distance at which the floor and the ceiling become visible.
  const ahead = Math.min(height, room.heightM - height) / REACH;
  const z = clampNumber(wanted.z, FRONT_GAP, Math.max(FRONT_GAP, room.depthM));
  const behind = z - room.depthM;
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

/** Returns the changed controls, or an empty object if the camera can't move there. */
export function moveCamera(
  room: Space,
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

/**
 * Returns the position as shares of the square, from its upper left corner. Returns null for a point behind the camera.
 */
export function gatePoint(controls: CameraControls, point: Point3): readonly [number, number] | null {
  const [across, up, ahead] = toCameraSpace(controls, point);
  return ahead <= 0 ? null : [0.5 + across / (2 * REACH * ahead), 0.5 - up / (2 * REACH * ahead)];
}

/** Returns the position relative to the camera: to the right, above and ahead. */
export function toCameraSpace(controls: CameraControls, [px, py, pz]: Point3): Point3 {
  const {
    position: [x, y, z],
    direction: [dx, dz],
  } = poseOf(controls);
  return [-(px - x) * dz + (pz - z) * dx, py - y, (px - x) * dx + (pz - z) * dz];
}
