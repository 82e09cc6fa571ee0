/** Windows and doors. `centerM` is measured from the left end of the wall, as seen from inside. */
import { listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import { type Domain, type Space, surfaceFrames, WALL_IDS, type WallId } from './roomShape.ts';

export const OPENING_KINDS = ['window', 'door', 'passage'] as const;
export type OpeningKind = (typeof OPENING_KINDS)[number];

export type Opening = {
  id: string;
  kind: OpeningKind;
  wall: WallId;
  centerM: number;
  widthM: number;
  heightM: number;
  /** The height of the lower edge above the floor. */
  sillM: number;
};

/** Facades can have many more openings than walls of a room. */
export const MOST_OPENINGS: Readonly<Record<Domain, number>> = { interior: 12, architecture: 120 };
const LEAST_SIDE = 0.3;
/** The minimum distance between an opening and the end of its wall. */
const REST = 0.05;
const USUAL = {
  window: { widthM: 1.8, heightM: 1.5, sillM: 0.8 },
  door: { widthM: 0.9, heightM: 2.1, sillM: 0 },
  passage: { widthM: 1.4, heightM: 2.2, sillM: 0 },
} as const;

/** Moves and resizes the opening so that it fits into its wall. */
export function fitOpening(opening: Opening, room: Space): Opening {
  const { width, height } = surfaceFrames(room)[opening.wall];
  const widthM = clampNumber(opening.widthM, LEAST_SIDE, Math.max(LEAST_SIDE, width - 2 * REST));
  const heightM = clampNumber(opening.heightM, LEAST_SIDE, height - REST);
  const reach = widthM / 2 + REST;
  return {
    ...opening,
    widthM,
    heightM,
    centerM: clampNumber(opening.centerM, reach, Math.max(reach, width - reach)),
    sillM: opening.kind === 'window' ? clampNumber(opening.sillM, 0, height - heightM - REST) : 0,
  };
}

/** Places a new opening where the wall has the most free space. */
export function newOpening(
  kind: OpeningKind,
  wall: WallId,
  { openings, room }: { openings: readonly Opening[]; room: Space },
): Opening {
  const { width } = surfaceFrames(room)[wall];
  const usual = USUAL[kind];
  const taken = openings
    // Openings on higher floors of a building can be ignored.
    .filter(({ wall: other, sillM }) => other === wall && sillM < usual.sillM + usual.heightM)
    .map(({ centerM, widthM }) => [centerM - widthM / 2, centerM + widthM / 2] as const)
    .toSorted(([one], [other]) => one - other);
  const ends = [...taken.map(([from]) => from), width];
  const gaps = ends.map((end, index) => [taken[index - 1]?.[1] ?? 0, end] as const);
  const [from, to] = gaps.reduce((best, gap) => (gap[1] - gap[0] > best[1] - best[0] ? gap : best));
  const widthM = Math.max(LEAST_SIDE, Math.min(usual.widthM, to - from - 4 * REST));
  return fitOpening({ ...usual, id: crypto.randomUUID(), kind, wall, centerM: (from + to) / 2, widthM }, room);
}

export function readOpenings(value: unknown, room: Space): Opening[] {
  const ids = new Set<string>();
  return listOf(value)
    .flatMap((each) => {
      const { id, kind, wall, ...sizes } = recordOf(each);
      const known = { kind: OPENING_KINDS.find((one) => one === kind), wall: WALL_IDS.find((one) => one === wall) };
      if (!known.kind || !known.wall || !textOf(id) || ids.has(textOf(id))) return [];
      ids.add(textOf(id));
      const usual = USUAL[known.kind];
      const opening = {
        id: textOf(id),
        kind: known.kind,
        wall: known.wall,
        centerM: finiteNumber(sizes.centerM, 1),
        widthM: finiteNumber(sizes.widthM, usual.widthM),
        heightM: finiteNumber(sizes.heightM, usual.heightM),
        sillM: finiteNumber(sizes.sillM, usual.sillM),
      };
      return [fitOpening(opening, room)];
    })
    .slice(0, MOST_OPENINGS[room.domain]);
}

/**
 * The default openings. Without any, the light would be missing in a room, and the scale of a building would be
 * unclear.
 */
export function firstOpenings(space: Space): Opening[] {
  if (space.domain === 'architecture') return firstFacades(space);
  const window = { id: 'window', kind: 'window', wall: 'leftWall', widthM: 2.1, heightM: 1.7, sillM: 0.5 };
  const door = { id: 'door', kind: 'door', wall: 'rightWall', centerM: 0.9 };
  return readOpenings([{ ...window, centerM: space.depthM * 0.45 }, door], space);
}

const FLOOR_M = 3.2;
/** Taller buildings get one long window on each floor instead. */
const MOST_FLOORS_OF_WINDOWS = 5;

/** Adds windows on every floor, and an entrance in the middle of the front. */
function firstFacades(building: Space): Opening[] {
  const floors = Math.max(1, Math.round(building.heightM / FLOOR_M));
  const floorM = building.heightM / floors;
  const windows = WALL_IDS.flatMap((wall) => {
    const { width } = surfaceFrames(building)[wall];
    const columns = floors > MOST_FLOORS_OF_WINDOWS ? 1 : Math.max(1, Math.min(7, Math.floor(width / 3)));
    const widthM = columns === 1 ? width * 0.8 : Math.min(1.8, (width / columns) * 0.6);
    return Array.from({ length: floors * columns }, (_, index) => {
      const [floor, column] = [Math.floor(index / columns), index % columns];
      return {
        id: `${wall} ${floor} ${column}`,
        kind: 'window',
        wall,
        widthM,
        heightM: floorM * 0.5,
        centerM: ((column + 0.5) / columns) * width,
        sillM: floor * floorM + floorM * 0.28,
      };
    });
  });
  const middle = building.widthM / 2;
  const entrance = { id: 'door', kind: 'door', wall: 'frontWall', centerM: middle, widthM: 1.6, heightM: 2.3 };
  const isFree = ({ wall, sillM, centerM, widthM }: (typeof windows)[number]) =>
    wall !== 'frontWall' || sillM > entrance.heightM || Math.abs(centerM - middle) > (widthM + entrance.widthM) / 2;
  return readOpenings([entrance, ...windows.filter(isFree)], building);
}
