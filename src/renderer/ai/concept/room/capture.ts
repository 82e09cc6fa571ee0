/** Calculates the format of the captured view, and the position of the surfaces in it. */
import type { Size } from '../../../../shared/board/model.ts';
import { type CameraControls, gatePoint, poseOf, toCameraSpace } from './camera.ts';
import {
  type Domain,
  faceVertices3D,
  type Point3,
  type Space,
  SURFACE_IDS,
  type SurfaceFrame,
  type SurfaceId,
  surfaceFrames,
} from './roomShape.ts';

export interface AspectPreset {
  id: string;
  label: string;
  captureSize: Size;
}

/** Both sides are multiples of 16, which image models require. */
export const ASPECT_PRESETS: readonly AspectPreset[] = [
  preset('3:2', 1536, 1024),
  preset('16:9', 1536, 864),
  preset('4:3', 1408, 1056),
  preset('1:1', 1024, 1024),
  preset('4:5', 1024, 1280),
  preset('2:3', 1024, 1536),
];

const LONG_EDGES: Readonly<Record<string, number>> = { '1K': 1024, '2K': 2048, '4K': 3840 };

export interface CaptureContract {
  aspectPresetId: string;
  sourceAspectRatio: string;
  captureSize: Size;
}

function preset(label: string, width: number, height: number): AspectPreset {
  return { id: label, label, captureSize: { width, height } };
}

export function aspectPreset(id: unknown): AspectPreset {
  return ASPECT_PRESETS.find((each) => each.id === id) ?? (ASPECT_PRESETS[0] as AspectPreset);
}

/** The capture is never smaller than the preset, because details of the room would be lost. */
export function captureSizeFor(aspectPresetId: string, outputSize: string): CaptureContract {
  const { id, label, captureSize: base } = aspectPreset(aspectPresetId);
  const scale = Math.max(1, (LONG_EDGES[outputSize] ?? 0) / Math.max(base.width, base.height));
  return {
    aspectPresetId: id,
    sourceAspectRatio: label,
    captureSize: { width: Math.round(base.width * scale), height: Math.round(base.height * scale) },
  };
}

/** The part of the camera's square that becomes the picture, in pixels of the picture. */
export interface CropGate {
  fullGateSize: number;
  offsetX: number;
  offsetY: number;
}

/** Pictures of buildings show more of the area above the horizon, like a lens that is shifted upwards. */
export function cropGateOf({ width, height }: Size, domain: Domain): CropGate {
  const fullGateSize = Math.max(width, height);
  const [offsetX, offsetY] = [(fullGateSize - width) / 2, (fullGateSize - height) / 2];
  return { fullGateSize, offsetX, offsetY: domain === 'interior' ? offsetY : Math.max(0, offsetY - height * 0.2) };
}

export type Polygon = readonly (readonly [number, number])[];
export type SurfacePolygons = Partial<Record<SurfaceId, Polygon>>;

/** Returns the outlines of the visible surfaces, in pixels of the picture. */
export function surfacePolygonsOf(space: Space, controls: CameraControls, size: Size): SurfacePolygons {
  const [faces, frames] = [faceVertices3D(space), surfaceFrames(space)];
  const { fullGateSize, offsetX, offsetY } = cropGateOf(size, space.domain);
  const polygons = SURFACE_IDS.flatMap((id) => {
    if (!isFacing(frames[id], controls)) return [];
    const places =
      space.domain === 'architecture' && id === 'floor'
        ? groundOutline(space, controls)
        : clip(faces[id], (point) => toCameraSpace(controls, point)[2] - NEAR).map((point) =>
            gatePoint(controls, point),
          );
    const seen = places.flatMap((place) =>
      place ? [[place[0] * fullGateSize - offsetX, place[1] * fullGateSize - offsetY, 0] as const] : [],
    );
    const inside = [
      ([x]: Point3) => x,
      ([x]: Point3) => size.width - x,
      ([, y]: Point3) => y,
      ([, y]: Point3) => size.height - y,
    ].reduce<readonly Point3[]>(clip, seen);
    const outline = inside.map(([x, y]) => [Math.round(x * 10) / 10, Math.round(y * 10) / 10] as const);
    return areaOf(outline) < LEAST_AREA ? [] : [[id, outline] as const];
  });
  return Object.fromEntries(polygons);
}

function isFacing({ origin, normal }: SurfaceFrame, controls: CameraControls): boolean {
  const { position } = poseOf(controls);
  return position.reduce((sum, value, axis) => sum + (value - (origin[axis] ?? 0)) * (normal[axis] ?? 0), 0) > 0;
}

/** Returns the area below the horizon without the building, as shares of the camera's square. */
function groundOutline({ widthM, depthM }: Space, controls: CameraControls): (readonly [number, number])[] {
  const half = widthM / 2;
  const base: Point3[] = [
    ...(controls.x < -half ? [[-half, 0, -depthM] as const] : []),
    [-half, 0, 0],
    [half, 0, 0],
    ...(controls.x > half ? [[half, 0, -depthM] as const] : []),
  ];
  const edge = base.flatMap((point) => {
    const place = gatePoint(controls, point);
    return place ? [place] : [];
  });
  const horizon = 0.5;
  const [first, last] = [edge[0]?.[0] ?? horizon, edge.at(-1)?.[0] ?? horizon];
  return [[-FAR, horizon], [first, horizon], ...edge, [last, horizon], [FAR, horizon], [FAR, FAR], [-FAR, FAR]];
}

/** A coordinate outside of every picture, as a share of the camera's square. */
const FAR = 9;
const NEAR = 0.05;
/** The minimum area in pixels. A surface that is seen exactly from the side covers nothing. */
const LEAST_AREA = 4;

/** Clips a polygon to the side where `distance` is positive. */
function clip(polygon: readonly Point3[], distance: (point: Point3) => number): Point3[] {
  return polygon.flatMap((point, index) => {
    const next = polygon[(index + 1) % polygon.length] ?? point;
    const [from, to] = [distance(point), distance(next)];
    const kept = from >= 0 ? [point] : [];
    if (from >= 0 === to >= 0) return kept;
    const share = from / (from - to);
    const between = (axis: 0 | 1 | 2) => point[axis] + (next[axis] - point[axis]) * share;
    return [...kept, [between(0), between(1), between(2)]];
  });
}

function areaOf(polygon: Polygon): number {
  const doubled = polygon.reduce((sum, [x, y], index) => {
    const [nextX = 0, nextY = 0] = polygon[(index + 1) % polygon.length] ?? [];
    return sum + x * nextY - nextX * y;
  }, 0);
  return Math.abs(doubled) / 2;
}

/** Returns the vanishing point of lines along the depth of the room, or null if the camera looks sideways. */
export function projectDepthVanishingPoint(
  controls: CameraControls,
  size: Size,
  domain: Domain,
): readonly [number, number] | null {
  const { fullGateSize, offsetX, offsetY } = cropGateOf(size, domain);
  const ahead = Math.cos(controls.yaw);
  if (Math.abs(ahead) < 0.0001) return null;
  const far = gatePoint({ ...controls, x: 0, z: 0, height: 0 }, [0, 0, -Math.sign(ahead)]);
  return far && [far[0] * fullGateSize - offsetX, far[1] * fullGateSize - offsetY];
}
