/** The symbols for plans and images, with keywords for the search. */
import {
  Accessibility,
  AirVent,
  AppWindow,
  Armchair,
  Bath,
  Bed,
  BedDouble,
  Blinds,
  BrickWall,
  Camera,
  CircleCheck,
  CircleHelp,
  CircleX,
  Columns2,
  Compass,
  CookingPot,
  DoorClosed,
  DoorOpen,
  Droplets,
  Eye,
  Fan,
  Flag,
  Flower2,
  Footprints,
  Hammer,
  Heart,
  Heater,
  LampCeiling,
  LampDesk,
  LampFloor,
  LampWallDown,
  LayoutGrid,
  Lightbulb,
  type LucideIcon,
  MapPin,
  Microwave,
  Moon,
  MoveHorizontal,
  MoveVertical,
  PaintRoller,
  Palette,
  Plug,
  Refrigerator,
  Ruler,
  ShowerHead,
  Sofa,
  Speaker,
  Star,
  Sun,
  Thermometer,
  ToggleLeft,
  Toilet,
  Trees,
  TriangleAlert,
  Tv,
  Wallpaper,
  WashingMachine,
  Wifi,
  Wind,
  Wrench,
} from 'lucide-react';

/**
 * Holds the symbols in one table, from which two views are built once when the module loads: the
 * groups with their ids in order, and a map from each id to its icon, names and keywords. The
 * search takes the order from the groups and the texts from the map, so a symbol added to the
 * table appears in both. Stickers refer to a symbol by its id. If an id is renamed or removed,
 * `SymbolView` shows a map pin without a name for the stickers that still use it.
 */
export type SymbolLanguage = 'ko' | 'en';

export interface BoardSymbol {
  icon: LucideIcon;
  /**
   * Both languages are required, because a sticker can keep the language in which it was added,
   * whatever the reader's setting is.
   */
  name: Readonly<Record<SymbolLanguage, string>>;
  keywords: Readonly<Record<SymbolLanguage, readonly string[]>>;
}

/**
 * A group holds only ids. Icons and texts have to be looked up in `BOARD_SYMBOLS`.
 */
export interface SymbolGroup {
  id: 'plan' | 'furniture' | 'wet' | 'light' | 'climate' | 'notes';
  symbolIds: readonly string[];
}

/**
 * The last two strings are lists of keywords, separated by exactly one space. A second space would
 * add an empty keyword. A hyphen keeps words together, as in `barrier-free`.
 */
type Entry = readonly [id: string, icon: LucideIcon, ko: string, en: string, koreanWords: string, englishWords: string];

/**
 * The order of groups and entries here is also the order of the search results. An id must be
 * unique across all groups, not just within its own: with a duplicate, the map would keep the
 * later entry, and both groups would show that one. The record type demands an entry list for each
 * group id.
 */
const ENTRIES: Readonly<Record<SymbolGroup['id'], readonly Entry[]>> = {
  plan: [
    ['door-open', DoorOpen, '문', 'Door', '여닫이 출입구 현관', 'entrance swing'],
    ['door-closed', DoorClosed, '닫힌 문', 'Closed door', '출입구 현관', 'entrance'],
    ['window', AppWindow, '창문', 'Window', '창호 채광', 'glazing'],
    ['blinds', Blinds, '블라인드', 'Blinds', '커튼 차양', 'curtain shade'],
    ['wall', BrickWall, '벽', 'Wall', '벽돌 조적 마감', 'brick masonry'],
    ['column', Columns2, '기둥', 'Column', '구조', 'structure pillar'],
    ['stairs', Footprints, '동선', 'Circulation', '계단 이동 통로', 'walkway path'],
    ['dimension', Ruler, '치수', 'Dimension', '길이 측정 자', 'measure length'],
    ['width', MoveHorizontal, '너비', 'Width', '폭 가로', 'horizontal'],
    ['height', MoveVertical, '높이', 'Height', '천장고 세로', 'vertical ceiling'],
    ['north', Compass, '방위', 'North', '북쪽 나침반 향', 'compass orientation'],
    ['access', Accessibility, '무장애', 'Accessible', '휠체어 배리어프리', 'wheelchair barrier-free'],
  ],
  furniture: [
    ['sofa', Sofa, '소파', 'Sofa', '거실 의자', 'couch living'],
    ['armchair', Armchair, '안락의자', 'Armchair', '의자 라운지', 'chair lounge'],
    ['bed', BedDouble, '침대', 'Bed', '침실 더블', 'bedroom double'],
    ['single-bed', Bed, '1인용 침대', 'Single bed', '침실 싱글', 'bedroom'],
    ['shelf', LayoutGrid, '선반', 'Shelf', '책장 수납', 'bookcase storage'],
    ['screen', Tv, 'TV', 'TV', '텔레비전 화면', 'television display'],
    ['speaker', Speaker, '스피커', 'Speaker', '음향 오디오', 'audio sound'],
    ['frame', Wallpaper, '액자', 'Picture', '그림 벽장식', 'painting art'],
  ],
  wet: [
    ['fridge', Refrigerator, '냉장고', 'Fridge', '주방 가전', 'kitchen appliance'],
    ['cooktop', CookingPot, '쿡탑', 'Cooktop', '주방 가스레인지 인덕션', 'kitchen stove hob'],
    ['microwave', Microwave, '전자레인지', 'Microwave', '주방 가전', 'kitchen appliance'],
    ['washer', WashingMachine, '세탁기', 'Washer', '세탁실 가전', 'laundry appliance'],
    ['bath', Bath, '욕조', 'Bathtub', '욕실', 'bathroom tub'],
    ['shower', ShowerHead, '샤워', 'Shower', '욕실 수전', 'bathroom faucet'],
    ['toilet', Toilet, '변기', 'Toilet', '욕실 화장실', 'bathroom wc'],
    ['drain', Droplets, '배수', 'Drain', '급수 물 설비', 'water plumbing'],
  ],
  light: [
    ['ceiling-light', LampCeiling, '천장등', 'Ceiling light', '조명 펜던트', 'pendant lamp'],
    ['wall-light', LampWallDown, '벽등', 'Wall light', '조명 브래킷', 'sconce lamp'],
    ['floor-lamp', LampFloor, '스탠드', 'Floor lamp', '조명 장스탠드', 'standing lamp'],
    ['desk-lamp', LampDesk, '책상 조명', 'Desk lamp', '조명 스탠드', 'task lamp'],
    ['bulb', Lightbulb, '전구', 'Bulb', '조명 간접등', 'lamp light'],
    ['switch', ToggleLeft, '스위치', 'Switch', '전기', 'electric'],
    ['socket', Plug, '콘센트', 'Socket', '전기 전원', 'outlet power electric'],
    ['wifi', Wifi, '와이파이', 'Wi-Fi', '통신 인터넷', 'network internet'],
  ],
  climate: [
    ['air', AirVent, '에어컨', 'Air conditioner', '냉방 환기', 'cooling vent'],
    ['heating', Heater, '난방', 'Heating', '라디에이터 온돌', 'radiator'],
    ['fan', Fan, '환풍기', 'Fan', '환기 팬', 'ventilation'],
    ['temperature', Thermometer, '온도', 'Temperature', '냉난방', 'climate'],
    ['sun', Sun, '햇빛', 'Sunlight', '채광 남향 낮', 'daylight south'],
    ['moon', Moon, '밤', 'Night', '야경 어둠', 'dark evening'],
    ['wind', Wind, '바람길', 'Breeze', '환기 통풍', 'airflow'],
    ['tree', Trees, '나무', 'Trees', '조경 정원', 'garden landscape'],
    ['plant', Flower2, '화분', 'Plant', '식물 꽃', 'flower pot'],
  ],
  notes: [
    ['view', Camera, '촬영 위치', 'Camera view', '시점 뷰 사진', 'viewpoint photo render'],
    ['look', Eye, '시선', 'Line of sight', '전망 조망', 'sightline'],
    ['pin', MapPin, '위치', 'Place', '장소 표시', 'location marker'],
    ['flag', Flag, '표시', 'Flag', '중요 깃발', 'important mark'],
    ['ok', CircleCheck, '승인', 'Approved', '확인 완료 좋음', 'done yes accepted'],
    ['no', CircleX, '반려', 'Rejected', '아님 취소', 'no cancel'],
    ['question', CircleHelp, '질문', 'Question', '문의 확인 필요', 'ask unclear'],
    ['warning', TriangleAlert, '주의', 'Caution', '경고 위험', 'warning danger'],
    ['star', Star, '추천', 'Favourite', '별 좋아요', 'recommended like'],
    ['heart', Heart, '마음에 듦', 'Like', '하트 좋아요', 'love favourite'],
    ['paint', PaintRoller, '도장', 'Paint', '페인트 마감', 'coating finish'],
    ['colour', Palette, '색상', 'Colour', '팔레트 마감', 'color palette finish'],
    ['demolish', Hammer, '철거', 'Demolish', '공사 시공', 'demolition construction'],
    ['repair', Wrench, '보수', 'Repair', '수리 공사', 'fix maintenance'],
  ],
};

/**
 * `Object.entries` returns the keys as plain strings, so the cast restores their type. It keeps
 * the order in which the groups are written, as no key is a number.
 */
export const SYMBOL_GROUPS: readonly SymbolGroup[] = Object.entries(ENTRIES).map(([id, entries]) => ({
  id: id as SymbolGroup['id'],
  symbolIds: entries.map(([symbolId]) => symbolId),
}));

/**
 * The groups are flattened, so a symbol can be found without knowing its group.
 */
export const BOARD_SYMBOLS: ReadonlyMap<string, BoardSymbol> = new Map(
  Object.values(ENTRIES)
    .flat()
    .map(([id, icon, ko, en, koreanWords, englishWords]) => [
      id,
      { icon, name: { ko, en }, keywords: { ko: koreanWords.split(' '), en: englishWords.split(' ') } },
    ]),
);

/** Every word of the query must match a name or keyword, in either language. */
export function searchSymbols(query: string): string[] {
  // Spaces around the query produce empty strings, which are dropped: ` Sofa ` becomes just
  // `sofa`.
  const terms = query.toLowerCase().split(/\s+/).filter(Boolean);
  // `every` is true for an empty list, so without this line a blank query would return all
  // symbols.
  if (!terms.length) return [];
  return SYMBOL_GROUPS.flatMap(({ symbolIds }) => symbolIds).filter((id) => {
    const symbol = BOARD_SYMBOLS.get(id);
    // The groups and the map come from the same table, so each id is found. The check is needed
    // for the type of `get`.
    if (!symbol) return false;
    const { name, keywords } = symbol;
    // Names and keywords of both languages form one text, so a query may mix them: `주방 hob` finds
    // the cooktop. Lower case on both sides lets `wi-fi` match `Wi-Fi`.
    const text = [name.ko, name.en, ...keywords.ko, ...keywords.en].join(' ').toLowerCase();
    // Part of a word is enough, so `bed` also matches `bedroom`. A term contains no space and
    // therefore can't match across two keywords.
    return terms.every((term) => text.includes(term));
  });
}
