/** The volumes that represent the furniture in the room. */
import { listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import type { RoomDimensions } from '../room/roomShape.ts';
import { type FurnitureKindId, furnitureKind, KIND_IDS } from './kinds.ts';

export type Mockup = {
  id: string;
  kind: FurnitureKindId;
  /** The position on the floor plan, in meters. */
  x: number;
  z: number;
  /** The rotation in degrees, from -180 to 180. At 0, the back faces the front wall. */
  yaw: number;
  widthMm: number;
  depthMm: number;
  heightMm: number;
  /** The height above the floor, or the distance below the ceiling for hanging pieces. */
  liftMm: number;
  mirror: boolean;
  /** The library item that the volume represents. */
  itemId: string | null;
  /** True if the volume uses the user's own photo. Only allowed without an item. */
  ownPhoto: boolean;
};

export interface Footprint {
  x: number;
  z: number;
  yaw: number;
  /** The height of the lower side. */
  y: number;
  widthM: number;
  depthM: number;
  heightM: number;
  plan?: 'round';
}

export const MOST_MOCKUPS = 40;
export const SIDES_MM = [10, 6000] as const;
const LONGEST_ID = 64;
const GAP = 0.05;
const ASIDE = 0.3;

export function normalizeMockups(value: unknown): Mockup[] {
  const ids = new Set<string>();
  return listOf(value)
    .flatMap((each) => {
      const { id: givenId, kind: givenKind, x, z, ...rest } = recordOf(each);
      const id = textOf(givenId).slice(0, LONGEST_ID);
      const kind = KIND_IDS.find((known) => known === givenKind);
      if (!id || ids.has(id) || !kind || !isPlace(x) || !isPlace(z)) return [];
      ids.add(id);
      const [width, depth, height] = furnitureKind(kind).size;
      return [
        {
          id,
          kind,
          x: round(x),
          z: round(z),
          yaw: normalizeYaw(finiteNumber(rest.yaw, 0)),
          widthMm: fitSide(finiteNumber(rest.widthMm, width)),
          depthMm: fitSide(finiteNumber(rest.depthMm, depth)),
          heightMm: fitSide(finiteNumber(rest.heightMm, height)),
          liftMm: Math.max(0, Math.round(finiteNumber(rest.liftMm, 0))),
          mirror: rest.mirror === true,
          itemId: textOf(rest.itemId) || null,
          ownPhoto: !textOf(rest.itemId) && rest.ownPhoto === true,
        },
      ];
    })
    .slice(0, MOST_MOCKUPS);
}

function isPlace(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

const round = (meters: number) => Math.round(meters * 1000) / 1000 + 0;

export function fitSide(millimeters: number): number {
  return Math.round(clampNumber(millimeters, ...SIDES_MM));
}

export function normalizeYaw(degrees: number): number {
  const turned = (((degrees % 360) + 540) % 360) - 180;
  return Math.round((turned === -180 ? 180 : turned) * 10) / 10 + 0;
}

/** Returns half of the space that the piece occupies along the walls, depending on its rotation. */
export function halfExtents({ widthMm, depthMm, yaw }: Mockup): readonly [number, number] {
  const turn = (yaw * Math.PI) / 180;
  const [cos, sin] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  return [(widthMm * cos + depthMm * sin) / 2000, (widthMm * sin + depthMm * cos) / 2000];
}

/** Keeps the piece between the walls. If it is larger than the room, it is centered. */
export function clampMockup(mockup: Mockup, room: RoomDimensions): Mockup {
  const [hx, hz] = halfExtents(mockup);
  const [half, deep] = [room.widthM / 2, room.depthM];
  const space = Math.max(0, room.heightM * 1000 - mockup.heightMm);
  return {
    ...mockup,
    x: round(clampNumber(mockup.x, Math.min(0, hx - half), Math.max(0, half - hx))),
    z: round(hz * 2 > deep ? deep / 2 : clampNumber(mockup.z, hz, deep - hz)),
    liftMm: Math.round(clampNumber(mockup.liftMm, 0, space)),
  };
}

/** Returns the height of the lower side, in meters. */
export function bottomOf({ kind, liftMm, heightMm }: Mockup, { heightM }: RoomDimensions): number {
  return furnitureKind(kind).hangs ? Math.max(0, heightM - (liftMm + heightMm) / 1000) : liftMm / 1000;
}

/** Returns the boxes of a volume, relative to its position and rotation. */
export function mockupFootprints(mockup: Mockup, room: RoomDimensions): Footprint[] {
  const { blocks, hangs } = furnitureKind(mockup.kind);
  const [widthM, depthM, heightM] = [mockup.widthMm, mockup.depthMm, mockup.heightMm].map((side) => side / 1000) as [
    number,
    number,
    number,
  ];
  const y = bottomOf(mockup, room);
  if (hangs) return [{ x: 0, z: 0, yaw: 0, y, widthM, depthM: widthM, heightM, plan: 'round' }];
  if (!blocks) return [{ x: 0, z: 0, yaw: 0, y, widthM, depthM, heightM }];
  return blocks.map((block) => ({
    x: block.x * widthM,
    z: block.z * depthM,
    yaw: block.yaw,
    y,
    widthM: block.width * widthM,
    depthM: block.depth * depthM,
    heightM: block.height * heightM,
  }));
}

/** Furniture can stand on a rug, on other furniture, and below a lamp. */
function overlaps(one: Mockup, other: Mockup): boolean {
  if (one.id === other.id || layerOf(one) !== layerOf(other)) return false;
  const isAbove = one.liftMm >= other.liftMm + other.heightMm || other.liftMm >= one.liftMm + one.heightMm;
  if (isAbove) return false;
  const [[hx, hz], [otherX, otherZ]] = [halfExtents(one), halfExtents(other)];
  return Math.abs(one.x - other.x) < hx + otherX && Math.abs(one.z - other.z) < hz + otherZ;
}

function layerOf({ kind }: Mockup): 'ceiling' | 'rug' | 'furniture' {
  const { hangs, isFlat } = furnitureKind(kind);
  if (hangs) return 'ceiling';
  return isFlat ? 'rug' : 'furniture';
}

/**
 * Places a copy beside the original if there is room, otherwise slightly shifted. Returns null if the room already
 * contains the maximum number of pieces.
 */
export function duplicateMockup(mockups: readonly Mockup[], id: string, room: RoomDimensions): Mockup | null {
  const source = mockups.find((mockup) => mockup.id === id);
  if (!source || mockups.length >= MOST_MOCKUPS) return null;
  const copy = clampMockup({ ...source, id: crypto.randomUUID() }, room);
  const [hx, hz] = halfExtents(copy);
  const [across, along] = [2 * hx + GAP + 0.01, 2 * hz + GAP + 0.01];
  const places = [
    [across, 0],
    [-across, 0],
    [0, along],
    [0, -along],
  ] as const;
  const free = places
    .map(([x, z]) => clampMockup({ ...copy, x: copy.x + x, z: copy.z + z }, room))
    .find((placed) => mockups.every((other) => !overlaps(placed, other)));
  return free ?? clampMockup({ ...copy, x: source.x + ASIDE, z: source.z + ASIDE }, room);
}

/**
 * Finds a free place near the middle of the room, or along the front wall for furniture that usually stands at a wall.
 */
export function placeMockup(mockup: Mockup, mockups: readonly Mockup[], room: RoomDimensions): Mockup {
  const deep = room.depthM;
  const first = mockup.heightMm > 1600 || ['sofa', 'sideboard', 'bed'].includes(mockup.kind) ? 0 : deep * 0.45;
  const rows = [0, 0.35, -0.35, 0.7, -0.7, 1.05, 1.5, 2, 2.5, 3].map((row) => first + row);
  const columns = [0, 0.5, -0.5, 1, -1, 1.5, -1.5, 2, -2, 3, -3];
  for (const z of rows) {
    for (const x of columns) {
      const placed = clampMockup({ ...mockup, x, z }, room);
      if (mockups.every((other) => !overlaps(placed, other))) return placed;
    }
  }
  return clampMockup({ ...mockup, x: 0, z: first }, room);
}
