/**
 * The room of the wizard, in meters. x goes from wall to wall with 0 in the middle, y up from the floor, and z from the
 * front wall towards the camera. The room is open at the back, where the camera stands at first.
 *
 * A building is seen from outside. It has the same surfaces: its front is also at z = 0, but its sides lead away from the
 * camera, its ceiling is the roof, and its floor is the ground around it.
 */
export const DOMAINS = ['interior', 'architecture'] as const;
export type Domain = (typeof DOMAINS)[number];
export const SURFACE_IDS = ['frontWall', 'leftWall', 'rightWall', 'ceiling', 'floor'] as const;
export type SurfaceId = (typeof SURFACE_IDS)[number];
export const WALL_IDS = ['frontWall', 'leftWall', 'rightWall'] as const;
export type WallId = (typeof WALL_IDS)[number];
export type Point3 = readonly [x: number, y: number, z: number];

export type RoomDimensions = { widthM: number; depthM: number; heightM: number };

/** The object that is being planned: a room or a building of this size. */
export type Space = RoomDimensions & { domain: Domain };

export function faceVertices3D(space: Space): Record<SurfaceId, readonly Point3[]> {
  return space.domain === 'interior' ? roomVertices(space) : buildingVertices(space);
}

function buildingVertices(building: RoomDimensions): Record<SurfaceId, readonly Point3[]> {
  const corners = Object.entries(buildingFrames(building)).map(([id, frame]) => {
    const { width, height } = frame;
    return [
      id,
      [pointOn(frame, 0, 0), pointOn(frame, width, 0), pointOn(frame, width, height), pointOn(frame, 0, height)],
    ];
  });
  return Object.fromEntries(corners);
}

function roomVertices(room: RoomDimensions): Record<SurfaceId, readonly Point3[]> {
  const [half, high, deep] = [room.widthM / 2, room.heightM, room.depthM];
  const side = (x: number): Point3[] => [
    [x, 0, 0],
    [x, 0, deep],
    [x, high, deep],
    [x, high, 0],
  ];
  return {
    frontWall: [
      [-half, 0, 0],
      [half, 0, 0],
      [half, high, 0],
      [-half, high, 0],
    ],
    leftWall: side(-half),
    rightWall: side(half),
    ceiling: [
      [-half, high, 0],
      [half, high, 0],
      [half, high, deep],
      [-half, high, deep],
    ],
    floor: [
      [-half, 0, 0],
      [half, 0, 0],
      [half, 0, deep],
      [-half, 0, deep],
    ],
  };
}

/** The position of a surface in space, as the camera sees it. `right` and `up` start at its lower left corner. */
export interface SurfaceFrame {
  origin: Point3;
  right: Point3;
  up: Point3;
  /** Points towards the camera. */
  normal: Point3;
  width: number;
  height: number;
}

export function surfaceFrames(space: Space): Record<SurfaceId, SurfaceFrame> {
  return space.domain === 'interior' ? roomFrames(space) : buildingFrames(space);
}

/** Returns the width of the ground around a building, on each side. */
function groundAround({ widthM, depthM, heightM }: RoomDimensions): number {
  return 4 + Math.max(widthM, depthM, heightM);
}

function buildingFrames(building: RoomDimensions): Record<SurfaceId, SurfaceFrame> {
  const { widthM: width, depthM: deep, heightM: height } = building;
  const half = width / 2;
  const ground = groundAround(building);
  return {
    frontWall: {
      origin: [-half, 0, 0],
      right: [1, 0, 0],
      up: [0, 1, 0],
      normal: [0, 0, 1],
      width,
      height,
    },
    leftWall: {
      origin: [-half, 0, -deep],
      right: [0, 0, 1],
      up: [0, 1, 0],
      normal: [-1, 0, 0],
      width: deep,
      height,
    },
    rightWall: {
      origin: [half, 0, 0],
      right: [0, 0, -1],
      up: [0, 1, 0],
      normal: [1, 0, 0],
      width: deep,
      height,
    },
    ceiling: {
      origin: [-half, height, 0],
      right: [1, 0, 0],
      up: [0, 0, -1],
      normal: [0, 1, 0],
      width,
      height: deep,
    },
    floor: {
      origin: [-half - ground, 0, ground],
      right: [1, 0, 0],
      up: [0, 0, -1],
      normal: [0, 1, 0],
      width: width + 2 * ground,
      height: deep + 2 * ground,
    },
  };
}

function roomFrames(room: RoomDimensions): Record<SurfaceId, SurfaceFrame> {
  const { widthM: wide, heightM: high, depthM: deep } = room;
  const half = wide / 2;
  return {
    frontWall: {
      origin: [-half, 0, 0],
      right: [1, 0, 0],
      up: [0, 1, 0],
      normal: [0, 0, 1],
      width: wide,
      height: high,
    },
    leftWall: {
      origin: [-half, 0, deep],
      right: [0, 0, -1],
      up: [0, 1, 0],
      normal: [1, 0, 0],
      width: deep,
      height: high,
    },
    rightWall: {
      origin: [half, 0, 0],
      right: [0, 0, 1],
      up: [0, 1, 0],
      normal: [-1, 0, 0],
      width: deep,
      height: high,
    },
    ceiling: {
      origin: [-half, high, 0],
      right: [1, 0, 0],
      up: [0, 0, 1],
      normal: [0, -1, 0],
      width: wide,
      height: deep,
    },
    floor: {
      origin: [-half, 0, deep],
      right: [1, 0, 0],
      up: [0, 0, -1],
      normal: [0, 1, 0],
      width: wide,
      height: deep,
    },
  };
}

export function pointOn({ origin, right, up, normal }: SurfaceFrame, across: number, high: number, out = 0): Point3 {
  const along = (axis: 0 | 1 | 2) => origin[axis] + right[axis] * across + up[axis] * high + normal[axis] * out;
  return [along(0), along(1), along(2)];
}
