/** Reads Korean and English prompts: the room, its light and furniture, and the colors and materials of its parts. */

export type Finish = 'paint' | 'wood' | 'stone' | 'marble' | 'tile' | 'brick' | 'concrete' | 'fabric';

/**
 * Color is a hex value such as "#c29a6b". Both fields are set even if the prompt names just one of
 * them; findLook fills in the other.
 */
export interface Look {
  color: string;
  finish: Finish;
}

/**
 * "living" has no entry in ROOMS, because it is the fallback for prompts that name no other room.
 */
export type RoomKind = 'living' | 'bedroom' | 'kitchen' | 'dining' | 'bathroom' | 'office' | 'facade';
/**
 * "day" is the fallback and therefore has no entry in LIGHTS.
 */
export type Light = 'day' | 'evening' | 'night';
/** Parts of a room that can have a color or material; "main" is the main piece of furniture. */
export type Part = 'wall' | 'floor' | 'main' | 'rug' | 'table' | 'curtain';
/**
 * "rug" and "curtain" are also parts. A prompt can ask for a rug without naming its color; then it
 * is in the extras but has no look.
 */
export type Extra = 'lamp' | 'pendant' | 'plant' | 'art' | 'rug' | 'shelf' | 'fireplace' | 'curtain' | 'mirror';

export interface RoomDescription {
  room: RoomKind;
  light: Light;
  extras: ReadonlySet<Extra>;
  /**
   * Parts without a color or material in the prompt are absent here.
   */
  looks: Readonly<Partial<Record<Part, Look>>>;
  /** Color or material that belongs to no named part. */
  accent: Look | null;
}

/**
 * The patterns must not have the flag "g". They are shared by all calls, and with that flag test
 * would remember a position and skip matches in the next text.
 */
type Entry<Value> = readonly [RegExp, Value];

/**
 * The first match in the whole prompt wins, wherever the word stands: "kitchen with a dining
 * table" is a kitchen. Korean words stand outside \b, which knows only Latin letters, digits and
 * underscores as parts of words. The lookahead after 카페 keeps 카페트 (carpet) from turning the room
 * into a cafe.
 */
const ROOMS: readonly Entry<RoomKind>[] = [
  [/\b(facade|exterior|building|house front|villa)\b|외관|외부|건물|파사드|주택/i, 'facade'],
  [/\b(kitchen|pantry)\b|주방|부엌|키친/i, 'kitchen'],
  [/\b(bathroom|bath|shower|spa)\b|욕실|화장실|욕조/i, 'bathroom'],
  [/\b(bedroom|bed|hotel room)\b|침실|침대|안방/i, 'bedroom'],
  [/\b(dining|restaurant|cafe|café)\b|식당|다이닝|식탁|카페(?!트)|레스토랑/i, 'dining'],
  [/\b(office|study|workspace|desk)\b|사무실|오피스|서재|책상/i, 'office'],
];

/**
 * Night comes before evening, so "moody sunset" is night. The lookahead after 밤 excludes 밤색, which
 * is a brown and not a time of day.
 */
const LIGHTS: readonly Entry<Light>[] = [
  [/\b(night|moody|dark room)\b|밤(?!색)|야간|어두운/i, 'night'],
  [/\b(evening|sunset|dusk|golden hour|candle|cozy|cosy)\b|저녁|노을|석양|아늑/i, 'evening'],
];

/**
 * Here every match counts, not just the first, so the order has no influence on what is found.
 * "lighting" stands in two entries and adds both a lamp and a pendant.
 */
const EXTRAS: readonly Entry<Extra>[] = [
  [/\b(lamps?|floor lamp|lighting)\b|조명|램프|스탠드/i, 'lamp'],
  [/\b(pendants?|chandelier|lighting)\b|펜던트|샹들리에|조명/i, 'pendant'],
  [/\b(plants?|greenery|biophilic|tree|monstera)\b|식물|화분|플랜트|나무 화분/i, 'plant'],
  [/\b(art|painting|picture|poster|gallery)\b|그림|액자|포스터|갤러리/i, 'art'],
  [/\b(rugs?|carpet)\b|러그|카펫|카페트/i, 'rug'],
  [/\b(shelf|shelves|bookcase|books?|library)\b|선반|책장|책|서가/i, 'shelf'],
  [/\b(fireplace|hearth)\b|벽난로/i, 'fireplace'],
  [/\b(curtains?|drapes|linen)\b|커튼/i, 'curtain'],
  [/\bmirrors?\b|거울/i, 'mirror'],
];

/**
 * The first match wins within a clause. "kitchen island" is therefore a table, although "kitchen"
 * alone means the main piece. The lookahead after 벽 keeps 벽난로 (fireplace) from counting as a wall.
 */
const PARTS: readonly Entry<Part>[] = [
  [/\b(walls?|wallpaper|panell?ing|facade|exterior)\b|벽(?!난로)|벽지|외관|외벽/i, 'wall'],
  [/\b(floors?|flooring|parquet)\b|바닥|마루/i, 'floor'],
  [/\b(rugs?|carpet)\b|러그|카펫|카페트/i, 'rug'],
  [/\b(tables?|desk|island|countertop|worktop)\b|테이블|식탁|책상|아일랜드|상판/i, 'table'],
  [/\b(curtains?|drapes)\b|커튼/i, 'curtain'],
  [
    /\b(sofas?|couch|armchairs?|chairs?|beds?|bedding|cabinets?|kitchen|bathtub|tub|door)\b|소파|의자|침대|침구|캐비닛|싱크대|수납장|주방|욕조/i,
    'main',
  ],
];

/** The first match wins, so specific words come before general ones. */
const COLORS: readonly Entry<string>[] = [
  [/\bsage\b|세이지/i, '#9caa8b'],
  [/\bolive\b|올리브/i, '#7b7a45'],
  [/\b(emerald|forest green|dark green|deep green)\b|에메랄드|짙은 (초록|녹)|딥 ?그린/i, '#1f5a47'],
  [/\bmint\b|민트/i, '#a9d3c1'],
  [/\bgreen\b|초록|녹색|그린/i, '#56805f'],
  [/\b(navy|midnight blue)\b|네이비|남색/i, '#27374f'],
  [/\b(sky blue|light blue|pale blue)\b|하늘색|연한 파란/i, '#a5c3d6'],
  [/\b(teal|turquoise)\b|청록|터쿼이즈/i, '#2f7c7d'],
  [/\bblue\b|파란|파랑|블루|청색/i, '#4d7197'],
  [/\b(terracotta|rust|burnt orange)\b|테라코타|벽돌색/i, '#b9653f'],
  [/\b(burgundy|wine|maroon)\b|버건디|와인/i, '#6e2836'],
  [/\b(coral|salmon)\b|코랄|산호/i, '#e08a70'],
  [/\b(pink|blush|rose)\b|핑크|분홍|로즈/i, '#dba9a4'],
  [/\bred\b|빨간|빨강|레드|붉은/i, '#a83a34'],
  [/\borange\b|주황|오렌지/i, '#d9813f'],
  [/\b(mustard|ochre)\b|머스터드|겨자/i, '#c5952f'],
  [/\byellow\b|노란|노랑|옐로/i, '#e0b94a'],
  [/\b(lavender|lilac)\b|라벤더|연보라/i, '#b7aacb'],
  [/\b(purple|violet)\b|보라|퍼플/i, '#74598c'],
  [/\b(charcoal|anthracite)\b|차콜|먹색/i, '#3b3c3e'],
  [/\bblack\b|검정|검은|블랙/i, '#2a2928'],
  [/\b(greige|taupe)\b|그레이지|토프/i, '#a99d8f'],
  [/\b(gr[ae]y|silver)\b|회색|그레이|은색/i, '#9a9b9b'],
  [/\b(cream|ivory|off-white)\b|크림|아이보리/i, '#efe6d5'],
  [/\b(beige|sand|linen)\b|베이지|모래/i, '#d7c5a9'],
  [/\b(white|snow)\b|흰|하얀|화이트|백색/i, '#f3f1ec'],
  [/\b(gold|brass)\b|금색|골드|황동/i, '#b99247'],
  [/\b(brown|chocolate|coffee)\b|갈색|브라운|밤색/i, '#765239'],
];

/**
 * The first match wins, so "dark wood" and "light wood" must stay above the entry with the plain
 * "wood". The color is the usual one of the material and applies if the text names no other.
 */
const MATERIALS: readonly Entry<Look>[] = [
  [/\b(walnut|teak|mahogany|dark wood)\b|월넛|호두나무|티크|짙은 나무/i, { color: '#6f4a32', finish: 'wood' }],
  [/\b(birch|maple|ash|light wood)\b|자작|단풍나무|밝은 나무/i, { color: '#dcc29b', finish: 'wood' }],
  [
    /\b(oak|wood|wooden|timber|parquet|herringbone)\b|오크|참나무|원목|나무|우드/i,
    { color: '#c29a6b', finish: 'wood' },
  ],
  [/\bmarble\b|대리석|마블/i, { color: '#ece8e2', finish: 'marble' }],
  [/\b(concrete|cement|microcement|industrial)\b|콘크리트|시멘트|노출/i, { color: '#a9a7a2', finish: 'concrete' }],
  [/\bbricks?\b|벽돌|파벽/i, { color: '#a9644a', finish: 'brick' }],
  [/\b(tiles?|terrazzo|zellige)\b|타일|테라조/i, { color: '#dcd9d1', finish: 'tile' }],
  [/\b(stone|travertine|slate|granite)\b|석재|트래버틴|화강석/i, { color: '#cbbda6', finish: 'stone' }],
  [/\b(leather)\b|가죽/i, { color: '#9a6238', finish: 'fabric' }],
  [/\b(velvet|boucl[eé]|wool)\b|벨벳|부클레/i, { color: '#e6ddcf', finish: 'fabric' }],
];

/** Separators between the parts of a prompt. */
const CLAUSE_ENDS = /[,.;:·/\n]|\b(?:with|and|beside|under|on|in front of)\b|(?<=[가-힣])(?:와|과|하고|이랑) |그리고/i;

/**
 * Each clause gives at most one look to one part. "sage walls, oak floor and a velvet sofa in
 * blue" makes the wall sage with paint, the floor oak-colored wood, and the main piece blue
 * fabric. Room, light and extras are searched in the whole prompt instead, because they don't
 * depend on the clause.
 */
export function readRoomDescription(prompt: string): RoomDescription {
  const looks: Partial<Record<Part, Look>> = {};
  let accent: Look | null = null;
  for (const clause of prompt.split(CLAUSE_ENDS)) {
    // The separators have no capturing group; otherwise split would return them as clauses too.
    const look = findLook(clause);
    if (!look) continue;
    const part = firstOf(PARTS, clause);
    // The first mention wins: in "white wall, blue wall" the wall stays white. The same holds for
    // the accent.
    if (part) looks[part] ??= look;
    else accent ??= look;
  }
  return {
    room: firstOf(ROOMS, prompt) ?? 'living',
    light: firstOf(LIGHTS, prompt) ?? 'day',
    extras: new Set(EXTRAS.filter(([word]) => word.test(prompt)).map(([, extra]) => extra)),
    looks,
    accent,
  };
}

/** Returns the color and material in a text. A named color replaces the usual color of the material. */
export function findLook(text: string): Look | null {
  const color = firstOf(COLORS, text);
  const material = firstOf(MATERIALS, text);
  // Null if the text names neither. A material is returned as the object from the table itself, so
  // callers must not change it.
  if (!color) return material;
  // "navy marble" keeps the finish marble and becomes navy. A color without a material counts as
  // paint, also for furniture.
  return { color, finish: material?.finish ?? 'paint' };
}

/** Returns the part of the room that a text is about. */
export function findRoomPart(text: string): Part | null {
  return firstOf(PARTS, text);
}

/**
 * Goes through the entries in their order and not by the position of the words in the text, so the
 * order of a table decides between several matches.
 */
function firstOf<Value>(entries: readonly Entry<Value>[], text: string): Value | null {
  return entries.find(([word]) => word.test(text))?.[1] ?? null;
}
