/** Creates the meshes of the surfaces, windows and doors. */
import {
  BackSide,
  BoxGeometry,
  BufferAttribute,
  CanvasTexture,
  Color,
  DataTexture,
  DataUtils,
  type Group,
  HalfFloatType,
  LinearFilter,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  MeshLambertMaterial,
  Path,
  RGBAFormat,
  Shape,
  ShapeGeometry,
  SRGBColorSpace,
  type Texture,
  Vector3,
} from 'three';
import type { Opening } from '../room/openings.ts';
import { type Domain, pointOn, type SurfaceFrame, type SurfaceId } from '../room/roomShape.ts';
import type { LightMap } from './bakeLight.ts';
import type { RoomLight } from './roomLights.ts';

/** Basic materials divide their light map by this value. */
const FULL_LIGHT = Math.PI;
/**
 * Depth of the recess behind a window or door in meters. Passages use 0.3 instead.
 */
const REVEAL = 0.16;
const FRAME = 0.05;
/**
 * Approximate pane width in meters for windows seen from inside. Seen from outside, it is doubled.
 */
const PANE = 0.95;
const SKIRTING = { height: 0.07, depth: 0.012 };

/** The first texture coordinates are in meters, the second ones are shares of the surface. */
export function surfaceMesh(id: SurfaceId, frame: SurfaceFrame, openings: readonly Opening[]): Mesh {
  const { width, height } = frame;
  const shape = new Shape().moveTo(0, 0).lineTo(width, 0).lineTo(width, height).lineTo(0, height).closePath();
  for (const { centerM, widthM, heightM, sillM } of openings) {
    // An opening that starts at the floor is lifted by 0.1 mm, so that its hole stays inside the
    // outline instead of sharing the bottom edge, which triangulation handles badly.
    const [left, right, low, high] = [
      centerM - widthM / 2,
      centerM + widthM / 2,
      Math.max(0.0001, sillM),
      sillM + heightM,
    ];
    shape.holes.push(
      new Path().moveTo(left, low).lineTo(left, high).lineTo(right, high).lineTo(right, low).closePath(),
    );
  }
  return flatMesh(id, frame, shape);
}

/** Extends the ground to the horizon. It has the same light as the edge of the ground around the building. */
export function horizonGround(frame: SurfaceFrame): Mesh {
  const { width, height } = frame;
  // For ground of 10 by 8 meters, this reaches 400 meters beyond each edge.
  const far = 40 * Math.max(width, height);
  const shape = new Shape()
    .moveTo(-far, -far)
    .lineTo(width + far, -far)
    .lineTo(width + far, height + far)
    .lineTo(-far, height + far)
    .closePath();
  // The hole has exactly the size of the building's own ground, so the two meshes meet without
  // overlapping and flickering.
  shape.holes.push(new Path().moveTo(0, 0).lineTo(0, height).lineTo(width, height).lineTo(width, 0).closePath());
  return flatMesh('floor', frame, shape);
}

/**
 * Expects a shape drawn in meters, with its origin at the corner of the surface. ShapeGeometry
 * copies these positions to `uv`, which is why material textures can repeat by real size.
 */
function flatMesh(id: SurfaceId, frame: SurfaceFrame, shape: Shape): Mesh {
  const { width, height } = frame;
  const geometry = new ShapeGeometry(shape);
  const places = geometry.getAttribute('uv');
  const shares = new Float32Array(places.count * 2);
  for (let index = 0; index < places.count; index += 1) {
    // On a wall of 4 by 2.5 meters, the point (1, 2) becomes (0.25, 0.8). Points of the horizon
    // fall outside 0 to 1, where the light map repeats its edge pixels.
    shares.set([places.getX(index) / width, places.getY(index) / height], index * 2);
  }
  geometry.setAttribute('uv1', new BufferAttribute(shares, 2));
  // The placement is baked into the vertices, so the mesh itself keeps an identity matrix. This
  // must come after the shares are computed from the flat shape.
  geometry.applyMatrix4(matrixOf(frame));
  const mesh = new Mesh(geometry, new MeshBasicMaterial({ lightMapIntensity: FULL_LIGHT }));
  mesh.userData.surface = id;
  return mesh;
}

/**
 * Maps local x, y and z to the right, up and normal axes of the surface. The offsets are in meters
 * from its origin, and a negative `out` lies behind the surface.
 */
function matrixOf(frame: SurfaceFrame, across = 0, high = 0, out = 0): Matrix4 {
  const [right, up, normal] = [frame.right, frame.up, frame.normal].map((axis) => new Vector3(...axis));
  const place = new Matrix4().makeBasis(right as Vector3, up as Vector3, normal as Vector3);
  return place.setPosition(new Vector3(...pointOn(frame, across, high, out)));
}

export function lightTexture({ width, height, values }: LightMap): Texture {
  // `values` needs four numbers per pixel for RGBA. Brighter values are cut off at 8.
  const halves = Uint16Array.from(values, (value) => DataUtils.toHalfFloat(Math.min(8, value)));
  const texture = new DataTexture(halves, width, height, RGBAFormat, HalfFloatType);
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearFilter;
  // Selects `uv1`, the shares that flatMesh writes, instead of the coordinates in meters.
  texture.channel = 1;
  texture.needsUpdate = true;
  return texture;
}

/** Adds the windows and doors of a wall, and the skirting board between the doors. */
export function addJoinery(
  room: Group,
  frame: SurfaceFrame,
  openings: readonly Opening[],
  { light, domain }: { light: RoomLight; domain: Domain },
): void {
  const white = new MeshLambertMaterial({ color: '#f6f4ef', emissive: shade(light, 0.34) });
  const metal = new MeshLambertMaterial({ color: '#6f6a63' });
  // Positions are the center of the box in wall coordinates, so callers add half a size to align
  // an edge.
  const box = (
    [width, height, depth]: readonly [number, number, number],
    [across, high, out]: readonly [number, number, number],
    material = white,
  ) => {
    const mesh = new Mesh(new BoxGeometry(width, height, depth), material);
    mesh.applyMatrix4(matrixOf(frame, across, high, out));
    room.add(mesh);
    return mesh;
  };

  for (const opening of openings) {
    const { kind, centerM, widthM, heightM, sillM } = opening;
    const middle = sillM + heightM / 2;
    const depth = kind === 'passage' ? 0.3 : REVEAL;
    // Only inner faces are drawn, because the viewer looks into the box from its open front.
    const reveal = new MeshBasicMaterial({ color: shade(light, 0.9), side: BackSide });
    const back = new MeshBasicMaterial({ side: BackSide });
    if (kind === 'window') back.map = domain === 'interior' ? outlook(light) : glass(light);
    else back.color.set(shade(light, kind === 'passage' ? 0.62 : 0.8));
    // BoxGeometry expects its materials in the order right, left, top, bottom, front, back.
    const recess = new Mesh(new BoxGeometry(widthM, heightM, depth), [
      ...[reveal, reveal, reveal, reveal],
      // The side that faces the room is open.
      new MeshBasicMaterial({ visible: false }),
      back,
    ]);
    // Moving the center back by half the depth puts the open front flush with the wall.
    recess.applyMatrix4(matrixOf(frame, centerM, middle, -depth / 2));
    recess.userData.opening = opening.id;
    room.add(recess);

    if (kind === 'window') {
      for (const side of [-1, 1]) {
        // The frame lies inside the opening: at a width of 1.2, the posts are centered 0.575 from
        // the middle and end at 0.6.
        box([FRAME, heightM, 0.06], [centerM + (side * (widthM - FRAME)) / 2, middle, -0.09]);
        box([widthM, FRAME, 0.06], [centerM, middle + (side * (heightM - FRAME)) / 2, -0.09]);
      }
      // A window of 2 meters gets two panes and one bar inside, but a single pane outside. Narrow
      // windows keep at least one pane.
      const panes = Math.max(1, Math.round(widthM / (domain === 'interior' ? PANE : 2 * PANE)));
      for (let bar = 1; bar < panes; bar += 1) {
        box([FRAME * 0.9, heightM, 0.05], [centerM + (bar / panes - 0.5) * widthM, middle, -0.09]);
      }
      if (sillM > 0.1) box([widthM + 0.08, 0.025, 0.16], [centerM, sillM - 0.0125, 0.0]);
      continue;
    }
    const rim = 0.06;
    // The side pieces are longer by `rim`, so they also fill the upper corners, and the top piece
    // only spans the opening.
    for (const side of [-1, 1])
      box([rim, heightM + rim, 0.02], [centerM + (side * (widthM + rim)) / 2, middle + rim / 2, 0.01]);
    box([widthM, rim, 0.02], [centerM, heightM + rim / 2, 0.01]);
    if (kind === 'door') {
      const leaf = box([widthM - 0.01, heightM - 0.01, 0.04], [centerM, middle, -0.03]);
      leaf.userData.opening = opening.id;
      // The two panels stand out 3 mm from the front of the leaf, which ends at -0.01.
      box([widthM - 0.24, heightM * 0.4, 0.006], [centerM, heightM * 0.73, -0.01]);
      box([widthM - 0.24, heightM * 0.34, 0.006], [centerM, heightM * 0.26, -0.01]);
      box([0.13, 0.018, 0.018], [centerM + widthM / 2 - 0.12, 1.02, 0.04], metal);
      box([0.018, 0.018, 0.05], [centerM + widthM / 2 - 0.065, 1.02, 0.015], metal);
    }
  }

  if (domain === 'architecture') return;
  // Windows that reach the floor interrupt the skirting board too. The pieces are built from left
  // to right, so the order matters.
  const doors = openings
    .filter(({ sillM }) => sillM < SKIRTING.height)
    .toSorted((one, other) => one.centerM - other.centerM);
  let from = 0;
  // The added last entry has its left edge at the end of the wall, which closes the final piece.
  // With a wall of 4 meters and a door of 0.9 centered at 1, the pieces run from 0 to 0.49 and
  // from 1.51 to 4.
  for (const { centerM, widthM } of [...doors, { centerM: frame.width + 1, widthM: 2 }]) {
    const to = Math.min(frame.width, centerM - widthM / 2 - (widthM === 2 ? 0 : 0.06));
    // Also skips negative lengths, which occur when openings touch or overlap.
    if (to - from > 0.05) {
      const { height, depth } = SKIRTING;
      box([to - from, height, depth], [(from + to) / 2, height / 2, depth / 2]);
    }
    from = centerM + widthM / 2 + 0.06;
  }
}

/**
 * Tints a gray with the combined light, but weakly: at brightness 1 and share 0.8, the strongest
 * channel becomes 188 and a channel without light still 141. At least one channel must be above
 * zero, because the largest one is the divisor.
 */
function shade({ brightness, lamp, sky }: RoomLight, share: number): string {
  const parts = [0, 1, 2].map((part) => (sky[part] ?? 0) + (lamp[part] ?? 0));
  const most = Math.max(...parts);
  const hex = parts.map((part) =>
    Math.round(235 * Math.min(1, brightness * 1.1) * share * (0.75 + (0.25 * part) / most)),
  );
  return `rgb(${hex.join()})`;
}

/** Windows as seen from outside: they reflect the sky, or glow if the lamps are on. */
function glass({ outside: [sky, haze], sun, sky: brightness }: RoomLight): Texture {
  // `brightness` is the sky color here, not the number of the same name in RoomLight. The lamp
  // look applies when no channel of sun or sky reaches 1.
  const isDark = Math.max(...sun, ...brightness) < 1;
  return gradientTexture(
    isDark
      ? [
          [0, '#ffe2ac'],
          [1, '#f0b765'],
        ]
      : [
          [0, mix(sky, '#2c3a44')],
          [0.6, mix(haze, '#38454d')],
          [1, '#3c4548'],
        ],
  );
}

function mix(one: string, other: string): string {
  return `#${new Color(one).lerp(new Color(other), 0.55).getHexString()}`;
}

/** The sky behind a building. */
export function skyTexture({ outside: [sky, haze] }: RoomLight): Texture {
  return gradientTexture([
    [0, sky],
    [0.7, haze],
    [1, haze],
  ]);
}

/** The blurred view through a window: sky, haze and greenery. */
function outlook({ outside: [sky, haze, ground] }: RoomLight): Texture {
  // Below the last stop, the ground color continues to the bottom edge.
  return gradientTexture([
    [0, sky],
    [0.55, haze],
    [0.72, haze],
    [0.84, ground],
  ]);
}

/** Creates a vertical gradient from top to bottom. */
function gradientTexture(stops: readonly (readonly [number, string])[]): Texture {
  // The colors only change vertically, so a few columns are enough.
  const canvas = new OffscreenCanvas(8, 128);
  const pen = canvas.getContext('2d');
  if (pen) {
    const gradient = pen.createLinearGradient(0, 0, 0, 128);
    for (const [at, color] of stops) gradient.addColorStop(at, color);
    pen.fillStyle = gradient;
    pen.fillRect(0, 0, 8, 128);
  }
  const texture = new CanvasTexture(canvas);
  // The stops are CSS colors, so three.js must decode them as sRGB before lighting and tone
  // mapping.
  texture.colorSpace = SRGBColorSpace;
  return texture;
}
