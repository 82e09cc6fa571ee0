/** The kinds of furniture that can be placed as plain volumes. Sizes are in millimeters: width, depth and height. */

export interface FurnitureKind {
  /** The English name for the image model. */
  english: string;
  size: readonly [width: number, depth: number, height: number];
  /** Matches the names and tags of library items of this kind. */
  words: RegExp;
  /** For sets of several pieces: their positions and sizes, as shares of the set's size. */
  blocks?: readonly SetBlock[];
  /** The piece hangs from the ceiling. Its height does not include the cord. */
  hangs?: true;
  /** The piece is a lamp, and its light source is at this share of its height. */
  shines?: number;
  /** Light passes below or through the piece. */
  isOpen?: true;
  /** The piece lies flat on the floor, such as a rug, so other pieces can stand on it. */
  isFlat?: true;
}

export interface SetBlock {
  x: number;
  z: number;
  yaw: number;
  width: number;
  depth: number;
  height: number;
}

const chairAt = (x: number, z: number): SetBlock => ({
  x,
  z,
  yaw: z > 0 ? 180 : 0,
  width: 0.26,
  depth: 0.3,
  height: 1,
});

export const FURNITURE_KINDS = {
  sofa: { english: 'sofa', size: [2200, 920, 850], words: /sofa|couch|소파/i },
  armchair: { english: 'armchair', size: [790, 790, 840], words: /lounge chair|armchair|라운지|암체어/i },
  chair: { english: 'chair', size: [480, 510, 800], words: /chair|stool|의자|스툴/i, isOpen: true },
  coffeeTable: { english: 'coffee table', size: [1160, 780, 420], words: /coffee|side table|커피|소파 테이블/i },
  diningSet: {
    english: 'dining table with four chairs',
    size: [1800, 1720, 800],
    words: /dining set|식탁 세트/i,
    isOpen: true,
    blocks: [
      { x: 0, z: 0, yaw: 0, width: 1, depth: 0.52, height: 0.92 },
      ...[-0.24, 0.24].flatMap((x) => [-0.35, 0.35].map((z) => chairAt(x, z))),
    ],
  },
  table: { english: 'dining table', size: [1800, 900, 740], words: /table|테이블|식탁/i, isOpen: true },
  desk: { english: 'desk', size: [1400, 700, 740], words: /desk|책상/i, isOpen: true },
  sideboard: { english: 'sideboard', size: [1800, 440, 600], words: /sideboard|tv|cabinet|사이드보드|거실장/i },
  shelf: { english: 'bookcase', size: [1000, 340, 1900], words: /shelf|bookcase|책장|선반/i },
  wardrobe: { english: 'wardrobe', size: [1600, 600, 2200], words: /wardrobe|closet|옷장|장롱/i },
  bed: { english: 'double bed', size: [1800, 2130, 1060], words: /bed|침대/i },
  nightstand: { english: 'nightstand', size: [480, 400, 500], words: /nightstand|bedside|협탁/i },
  kitchen: { english: 'kitchen line with wall units', size: [2700, 620, 2220], words: /kitchen|주방|싱크/i },
  floorLamp: {
    english: 'floor lamp',
    size: [420, 420, 1550],
    words: /floor lamp|lamp|스탠드|램프/i,
    isOpen: true,
    shines: 0.85,
  },
  pendant: {
    english: 'pendant lamp',
    size: [450, 450, 600],
    words: /pendant|펜던트/i,
    hangs: true,
    isOpen: true,
    shines: 0,
  },
  plant: { english: 'potted plant', size: [800, 800, 1350], words: /plant|화분|식물/i, isOpen: true },
  rug: { english: 'rug', size: [2400, 1700, 14], words: /rug|러그/i, isFlat: true },
  bathtub: { english: 'bathtub', size: [1700, 800, 600], words: /bath|욕조/i },
} as const satisfies Record<string, FurnitureKind>;

export type FurnitureKindId = keyof typeof FURNITURE_KINDS;

export const KIND_IDS = Object.keys(FURNITURE_KINDS) as FurnitureKindId[];

export function furnitureKind(id: FurnitureKindId): FurnitureKind {
  return FURNITURE_KINDS[id];
}

/** The more specific kinds come first, because names like "coffee table" and "floor lamp" also match other kinds. */
const BY_PRECISION: readonly FurnitureKindId[] = [
  'pendant',
  'diningSet',
  'coffeeTable',
  'armchair',
  'nightstand',
  'bathtub',
  ...KIND_IDS,
];

/** Returns null if the kind is unknown. The item is then placed as a plain volume. */
export function kindOfNames(names: readonly string[]): FurnitureKindId | null {
  return BY_PRECISION.find((id) => names.some((name) => FURNITURE_KINDS[id].words.test(name))) ?? null;
}
