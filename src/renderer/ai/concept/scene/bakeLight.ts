/**
 * Calculates the light on each surface of the room and stores it in a small texture. It includes windows, the sun,
 * lamps, light reflected by the walls, and the shadows of the furniture. It is only calculated after a change, so that
 * the room can be drawn quickly on computers without a graphics card.
 */
import type { Opening } from '../room/openings.ts';
import {
  type Point3,
  pointOn,
  type Space,
  SURFACE_IDS,
  type SurfaceFrame,
  type SurfaceId,
  surfaceFrames,
} from '../room/roomShape.ts';
import type { RoomLight } from './roomLights.ts';

/** A box that casts a shadow. `y` is its lower side, and `yaw` is in degrees. */
export interface Blocker {
  x: number;
  y: number;
  z: number;
  yaw: number;
  widthM: number;
  heightM: number;
  depthM: number;
}

export interface Lamp {
  at: Point3;
  /** 1 is the strength of a normal lamp. */
  strength: number;
}

export interface LightRequest {
  room: Space;
  openings: readonly Opening[];
  blockers: readonly Blocker[];
  lamps: readonly Lamp[];
  light: RoomLight;
  /** The side length of a cell, in meters. */
  cell: number;
}

/** Red, green, blue and 1 for each cell, starting at the lower left corner. */
export interface LightMap {
  width: number;
  height: number;
  values: Float32Array<ArrayBuffer>;
}

/** The cell size of the fast first calculation, and of the precise one that follows. */
export const ROUGH_CELL = 0.16;
export const FINE_CELL = 0.05;
const MOST_CELLS = 110;
const WINDOW_SAMPLES = [4, 3] as const;
/** The sun is sampled at several angles, because it has soft shadows. */
const SUN_SPREAD = [
  [-0.012, -0.006],
  [0.012, -0.006],
  [0, 0.012],
] as const;

export function bakeLight({
  room,
  openings,
  blockers,
  lamps,
  light,
  cell: side,
}: LightRequest): Record<SurfaceId, LightMap> {
  const frames = surfaceFrames(room);
  const boxes = blockers.map(readyBlocker);
  const windows = openings.filter(({ kind }) => kind !== 'door').map((opening) => readyWindow(frames, opening));
  const sun = sunRays(light, windows);
  const surfaces = SURFACE_IDS.map((id) => {
    const frame = frames[id];
    const [width, height] = [cellsOf(frame.width, side), cellsOf(frame.height, side)];
    const [direct, shade] = [new Float32Array(width * height * 3), new Float32Array(width * height)];
    for (let row = 0; row < height; row += 1) {
      for (let column = 0; column < width; column += 1) {
        const [across, high] = [((column + 0.5) / width) * frame.width, ((row + 0.5) / height) * frame.height];
        const point = pointOn(frame, across, high, 0.004);
        const cell = row * width + column;
        shade[cell] = openness(frame, across, high, id) * contact(point, boxes);
        for (const window of windows) {
          add(direct, cell, light.sky, skyLight(point, frame.normal, window, boxes) * (window.isDim ? 0.3 : 1));
        }
        for (const ray of sun) {
          const facing = dot(ray, frame.normal);
          if (facing <= 0 || !windows.some((window) => !window.isDim && leavesThrough(point, ray, window))) continue;
          if (boxes.some((box) => isBlocked(point, ray, 50, box))) continue;
          add(direct, cell, light.sun, facing / sun.length);
        }
        for (const lamp of lamps) add(direct, cell, light.lamp, lampLight(point, frame.normal, lamp, boxes));
      }
    }
    return { id, width, height, direct, shade };
  });

  // Indirect light: the surfaces reflect their average light in all directions.
  const bounce = [0, 1, 2].map((part) => {
    let [sum, count] = [0, 0];
    for (const { direct } of surfaces) {
      for (let at = part; at < direct.length; at += 3) sum += direct[at] ?? 0;
      count += direct.length / 3;
    }
    return (light.ambient[part] ?? 0) + (sum / count) * 1.1;
  });
  const brightness = (light.brightness * 3) / averageOf(surfaces, bounce);
  return Object.fromEntries(
    surfaces.map(({ id, width, height, direct, shade }) => {
      const values = new Float32Array(width * height * 4);
      for (let cell = 0; cell < width * height; cell += 1) {
        for (let part = 0; part < 3; part += 1) {
          const value = (direct[cell * 3 + part] ?? 0) + (bounce[part] ?? 0) * (shade[cell] ?? 0);
          values[cell * 4 + part] = value * brightness;
        }
        values[cell * 4 + 3] = 1;
      }
      return [id, { width, height, values: softened({ width, height, values }) }];
    }),
  ) as Record<SurfaceId, LightMap>;
}

function cellsOf(length: number, side: number): number {
  return Math.max(8, Math.min(MOST_CELLS, Math.round(length / side)));
}

function add(direct: Float32Array, cell: number, color: Point3, share: number): void {
  for (let part = 0; part < 3; part += 1) {
    direct[cell * 3 + part] = (direct[cell * 3 + part] ?? 0) + (color[part] ?? 0) * share;
  }
}

/**
 * The exposure is adapted to the room, as a photographer would do, so that rooms with small windows are not too dark.
 */
function averageOf(surfaces: readonly { direct: Float32Array; shade: Float32Array }[], bounce: number[]): number {
  let [sum, count] = [0, 0];
  for (const { direct, shade } of surfaces) {
    for (let cell = 0; cell < shade.length; cell += 1) {
      // Very bright values are limited. Otherwise, patches of sunlight would make the rest of the room too dark.
      for (let part = 0; part < 3; part += 1) {
        sum +=
          Math.min(direct[cell * 3 + part] ?? 0, 2 * (bounce[part] ?? 0)) + (bounce[part] ?? 0) * (shade[cell] ?? 0);
      }
      count += 1;
    }
  }
  return sum / count || 1;
}

/** Corners receive less indirect light. */
function openness({ width, height }: SurfaceFrame, across: number, high: number, id: SurfaceId): number {
  const dim = (distance: number, share = 0.24) => 1 - share * Math.exp(-distance / 0.3);
  const isOpen = { frontWall: [], leftWall: ['left'], rightWall: ['right'], ceiling: ['top'], floor: ['bottom'] }[id];
  return (
    (isOpen.includes('left' as never) ? 1 : dim(across)) *
    (isOpen.includes('right' as never) ? 1 : dim(width - across)) *
    (isOpen.includes('bottom' as never) ? 1 : dim(high)) *
    (isOpen.includes('top' as never) ? 1 : dim(height - high))
  );
}

type ReadyBlocker = ReturnType<typeof readyBlocker>;

export function readyBlocker({ x, y, z, yaw, widthM, heightM, depthM }: Blocker) {
  const turn = (yaw * Math.PI) / 180;
  return {
    center: [x, y + heightM / 2, z] as Point3,
    half: [widthM / 2, heightM / 2, depthM / 2] as Point3,
    cos: Math.cos(turn),
    sin: Math.sin(turn),
  };
}

/** Converts a point to the box's own coordinates. */
function turned([x, y, z]: Point3, { cos, sin }: ReadyBlocker): Point3 {
  return [x * cos - z * sin, y, x * sin + z * cos];
}

/** Darkens surfaces where furniture stands on them or is very close. */
function contact(point: Point3, boxes: readonly ReadyBlocker[]): number {
  let open = 1;
  for (const box of boxes) {
    const local = turned(minus(point, box.center), box);
    const away = Math.hypot(...local.map((value, axis) => Math.max(0, Math.abs(value) - (box.half[axis] ?? 0))));
    if (away < 1.2) open *= 1 - 0.62 * Math.exp(-away / 0.17);
  }
  return open;
}

export function isBlocked(from: Point3, ray: Point3, length: number, box: ReadyBlocker): boolean {
  const [start, step] = [turned(minus(from, box.center), box), turned(ray, box)];
  let [near, far] = [0.02, length];
  for (const axis of [0, 1, 2] as const) {
    if (Math.abs(step[axis]) < 1e-6) {
      if (Math.abs(start[axis]) > box.half[axis]) return false;
      continue;
    }
    const [one, other] = [(-box.half[axis] - start[axis]) / step[axis], (box.half[axis] - start[axis]) / step[axis]];
    near = Math.max(near, Math.min(one, other));
    far = Math.min(far, Math.max(one, other));
    if (near > far) return false;
  }
  return true;
}

function readyWindow(frames: Record<SurfaceId, SurfaceFrame>, opening: Opening) {
  const frame = frames[opening.wall];
  const { centerM, widthM, heightM, sillM, kind } = opening;
  const [columns, rows] = WINDOW_SAMPLES;
  const samples: Point3[] = [];
  for (let column = 0; column < columns; column += 1) {
    for (let row = 0; row < rows; row += 1) {
      const across = centerM + ((column + 0.5) / columns - 0.5) * widthM;
      samples.push(pointOn(frame, across, sillM + ((row + 0.5) / rows) * heightM));
    }
  }
  // A passage leads to another room, so it only lets in little light.
  return { frame, opening, samples, area: widthM * heightM, isDim: kind === 'passage' };
}
type ReadyWindow = ReturnType<typeof readyWindow>;

function skyLight(
  point: Point3,
  normal: Point3,
  { frame, samples, area }: ReadyWindow,
  boxes: readonly ReadyBlocker[],
): number {
  let sum = 0;
  for (const sample of samples) {
    const way = minus(sample, point);
    const [facing, leaving] = [dot(way, normal), -dot(way, frame.normal)];
    if (facing <= 0 || leaving <= 0) continue;
    const square = dot(way, way);
    if (boxes.some((box) => isBlocked(point, way, 1, box))) continue;
    sum += (facing * leaving) / (square * square + 0.05);
  }
  return (sum / samples.length) * area;
}

function leavesThrough(point: Point3, ray: Point3, { frame, opening }: ReadyWindow): boolean {
  const out = -dot(ray, frame.normal);
  if (out <= 0.0001) return false;
  const far = dot(minus(point, frame.origin), frame.normal) / out;
  const hit = minus([point[0] + ray[0] * far, point[1] + ray[1] * far, point[2] + ray[2] * far], frame.origin);
  const [across, high] = [dot(hit, frame.right) - opening.centerM, dot(hit, frame.up) - opening.sillM];
  // The frame and the bars of the window block the light.
  const bar = Math.abs(Math.abs(across) % 0.9) < 0.03 && opening.widthM > 1.2;
  return !bar && Math.abs(across) < opening.widthM / 2 - 0.06 && high > 0.06 && high < opening.heightM - 0.06;
}

/** The sun always shines through the largest window, whatever its direction is. */
function sunRays({ sunHeight, sun }: RoomLight, windows: readonly ReadyWindow[]): Point3[] {
  const [first] = windows.filter(({ isDim }) => !isDim).toSorted((one, other) => other.area - one.area);
  if (!first || !sun.some((part) => part > 0)) return [];
  const { normal, right } = first.frame;
  return SUN_SPREAD.map(([side, up]) =>
    unit([right[0] * (0.45 + side) - normal[0], sunHeight + up, right[2] * (0.45 + side) - normal[2]]),
  );
}

function lampLight(point: Point3, normal: Point3, { at, strength }: Lamp, boxes: readonly ReadyBlocker[]): number {
  const way = minus(at, point);
  const square = dot(way, way);
  const facing = dot(way, normal) / Math.sqrt(square);
  if (facing <= 0 || boxes.some((box) => isBlocked(point, way, 0.9, box))) return 0;
  return (strength * facing) / (square + 0.35);
}

/** Smooths the steps between the samples. */
function softened({ width, height, values }: LightMap): Float32Array<ArrayBuffer> {
  const soft = new Float32Array(values.length);
  for (let row = 0; row < height; row += 1) {
    for (let column = 0; column < width; column += 1) {
      for (let part = 0; part < 4; part += 1) {
        let [sum, weight] = [0, 0];
        for (let down = Math.max(0, row - 1); down <= Math.min(height - 1, row + 1); down += 1) {
          for (let side = Math.max(0, column - 1); side <= Math.min(width - 1, column + 1); side += 1) {
            const share = (down === row ? 2 : 1) * (side === column ? 2 : 1);
            sum += share * (values[(down * width + side) * 4 + part] ?? 0);
            weight += share;
          }
        }
        soft[(row * width + column) * 4 + part] = sum / weight;
      }
    }
  }
  return soft;
}

function minus(one: Point3, other: Point3): Point3 {
  return [one[0] - other[0], one[1] - other[1], one[2] - other[2]];
}

export function dot(one: Point3, other: Point3): number {
  return one[0] * other[0] + one[1] * other[1] + one[2] * other[2];
}

export function unit(vector: Point3): Point3 {
  const length = Math.hypot(...vector);
  return [vector[0] / length, vector[1] / length, vector[2] / length];
}
