/** Windows and doors. `centerM` is measured along the wall from its left end, as seen from inside. */
import { listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import { type RoomDimensions, surfaceFrames, WALL_IDS, type WallId } from './roomShape.ts';

export const OPENING_KINDS = ['window', 'door', 'passage'] as const;
export type OpeningKind = (typeof OPENING_KINDS)[number];

export type Opening = {
  id: string;
  kind: OpeningKind;
  wall: WallId;
  centerM: number;
  widthM: number;
  heightM: number;
  /** From the floor to its lower edge. */
  sillM: number;
};

export const MOST_OPENINGS = 12;
const LEAST_SIDE = 0.3;
/** Between an opening and the end of its wall. */
const REST = 0.05;
const USUAL = {
  window: { widthM: 1.8, heightM: 1.5, sillM: 0.8 },
  door: { widthM: 0.9, heightM: 2.1, sillM: 0 },
  passage: { widthM: 1.4, heightM: 2.2, sillM: 0 },
} as const;

/** Within its wall. */
export function fitOpening(opening: Opening, room: RoomDimensions): Opening {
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

/** Where the wall has the most room for it. */
export function newOpening(
  kind: OpeningKind,
  wall: WallId,
  { openings, room }: { openings: readonly Opening[]; room: RoomDimensions },
): Opening {
  const { width } = surfaceFrames(room)[wall];
  const taken = openings
    .filter((each) => each.wall === wall)
    .map(({ centerM, widthM }) => [centerM - widthM / 2, centerM + widthM / 2] as const)
    .toSorted(([one], [other]) => one - other);
  const ends = [...taken.map(([from]) => from), width];
  const gaps = ends.map((end, index) => [taken[index - 1]?.[1] ?? 0, end] as const);
  const [from, to] = gaps.reduce((best, gap) => (gap[1] - gap[0] > best[1] - best[0] ? gap : best));
  const usual = USUAL[kind];
  const widthM = Math.max(LEAST_SIDE, Math.min(usual.widthM, to - from - 4 * REST));
  return fitOpening({ ...usual, id: crypto.randomUUID(), kind, wall, centerM: (from + to) / 2, widthM }, room);
}

export function readOpenings(value: unknown, room: RoomDimensions): Opening[] {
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
    .slice(0, MOST_OPENINGS);
}
