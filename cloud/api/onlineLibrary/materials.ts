/** The materials of the catalog. Each kind has several tones, and each tone several patterns or sizes. */
import type { LayoutName } from '../ai/drawing/materials/layouts.ts';
import type { SurfaceName } from '../ai/drawing/materials/surfaces.ts';

interface Words {
  ko: string;
  en: string;
}

/**
 * Only the two names are required. A variant that gives nothing else, such as the marble slab, is
 * described by the fields of its kind. In the entries below, layout and tile appear together or
 * not at all. The types don't enforce this, so keep them paired when adding one.
 */
interface Variant extends Words {
  /**
   * For grid and staggered layouts, columns times tile width and rows times tile height come to
   * about `repeat`: subway tiles give 4 × 175 = 700 and 11 × 64 = 704 for 700. Herringbone counts
   * differently: its second number is the ratio of length to width, 300 / 75 = 4, and each column
   * spans two plank lengths, 2 × 2 × 300 = 1200. For chevron, 16 × 75 = 1200, and a column of 1200
   * / 4 = 300 times √2 gives about 424, entered as 425.
   */
  layout?: readonly [LayoutName, columns: number, rows: number];
  /**
   * Set when the variant needs another surface than its kind: microcement belongs to plaster but
   * names concrete, and velvet belongs to fabric, whose own surface is linen.
   */
  surface?: SurfaceName;
  /** Size of one tile or plank. Without it, the picture shows a repeating area of `repeat` millimeters. */
  tile?: readonly [width: number, height: number];
  /**
   * Tags can't be derived from the layout. Staggered subway tiles carry brickwork, but staggered
   * wood planks carry nothing, and porcelain 1200 has no grid tag although its layout is a grid of
   * 1 × 1.
   */
  tags?: readonly string[];
}

/**
 * One entry stands for the pairings of its tones with its variants: the wood floor lists 8 tones
 * and 4 variants, which makes 32 pairs, and leather 6 × 1 = 6. Price, unit, finishes, joint and
 * play are stated once here, and Variant has no field to override them. A pattern that needs its
 * own price therefore has to become a kind of its own.
 */
export interface MaterialKind {
  /**
   * Different for each kind, which the surface is not: woodFloor and veneer both use wood. Tone
   * names repeat as well, with Walnut and Teak in both of these kinds, so a tone name alone
   * doesn't identify a material.
   */
  folder: string;
  /**
   * Needed even if some variants name their own, because the first variant of each kind relies on
   * it. It may differ from the folder: porcelain uses ceramic, mosaic uses glaze and metal uses
   * brushed.
   */
  surface: SurfaceName;
  /** What the material is used for. */
  use: readonly string[];
  /**
   * The quantity that the price refers to: 장 counts sheets, 롤 rolls, 마 lengths of cloth, and 평 is
   * an area. Prices can only be compared if the units match, so 64,000 for veneer and 82,000 for
   * wood floor don't tell which costs less per m².
   */
  unit: string;
  /** In won. */
  price: number;
  /**
   * The order is not a scale from matte to glossy: marble starts with glossy, and terrazzo and
   * leather start with satin. Keep the order of an entry when editing it.
   */
  finishes: readonly ('matte' | 'satin' | 'glossy')[];
  /** Width of the area in the picture, in millimeters. */
  repeat: number;
  /**
   * The width is a small number, from 0.0008 for carpet to 0.0055 for brick, so don't enter it in
   * millimeters like `repeat` and `tile`. Granite pavers and veneer slats have a layout but no
   * joint, so code that reads a layout can't count on one. In the entries below, joint and play
   * are given together or both left out.
   */
  joint?: { color: string; width: number };
  /** How much tiles or planks differ in color. */
  play?: number;
  /**
   * Tags that hold for the whole kind. They stand beside those of a variant: marble is veined, its
   * 600 tiles add grid, and its slab adds nothing.
   */
  tags?: readonly string[];
  /**
   * The type accepts a tone without colors, but each entry gives at least two, and terrazzo gives
   * five or six. The colors aren't sorted by lightness, so don't reorder them: Bianco Carrara
   * starts with near white, Nero Marquina with near black followed by a cream.
   */
  tones: readonly (readonly [ko: string, en: string, ...colors: string[]])[];
  /**
   * The type allows an empty list, which would leave the kind without a single pair of tone and
   * variant.
   */
  variants: readonly Variant[];
}

/**
 * Dark and thin, at about a third of the width of GROUT: 0.0011 against 0.0035.
 */
const WOOD_JOINT = { color: '#33241a', width: 0.0011 };
/**
 * Terrazzo and porcelain refer to this one object, so a change of color or width reaches both.
 * Kinds that need another joint write their own, as mosaic does with 0.004.
 */
const GROUT = { color: '#c9c4bb', width: 0.0035 };

/**
 * The annotation checks layout, surface and finish names, so a misspelled one fails the type
 * check. It doesn't check the arithmetic, so compare a new tile with `repeat` by hand. Small
 * differences come from whole millimeters: 9 rows of 133 make 1197 for a repeat of 1200, and 18
 * mosaic tiles of 39 make 702 for 700. Slats are the exception in height: their single row of 2400
 * runs far beyond the repeat of 600, while 14 × 43 = 602 fits the width.
 */
export const MATERIALS: readonly MaterialKind[] = [
  {
    folder: 'woodFloor',
    surface: 'wood',
    use: ['floor'],
    unit: 'm²',
    price: 82_000,
    finishes: ['matte', 'satin'],
    repeat: 1200,
    joint: WOOD_JOINT,
    play: 0.5,
    tones: [
      ['오크 내추럴', 'Natural oak', '#d3b082', '#a67a4b'],
      ['오크 화이트워시', 'White-washed oak', '#e2d5c0', '#c0aa8c'],
      ['오크 스모크', 'Smoked oak', '#8f6d4e', '#5d4330'],
      ['애쉬', 'Ash', '#dfc9a5', '#b99a70'],
      ['월넛', 'Walnut', '#7d573b', '#4b3122'],
      ['티크', 'Teak', '#b07f4c', '#7c542f'],
      ['메이플', 'Maple', '#e6cca2', '#cba877'],
      ['웬지', 'Wenge', '#4c3a30', '#281d18'],
    ],
    variants: [
      { ko: '마루', en: 'planks', layout: ['staggered', 2, 9], tile: [600, 133] },
      { ko: '광폭 마루', en: 'wide planks', layout: ['staggered', 1, 5], tile: [1200, 240] },
      { ko: '헤링본', en: 'herringbone', layout: ['herringbone', 2, 4], tile: [300, 75], tags: ['herringbone'] },
      { ko: '쉐브론', en: 'chevron', layout: ['chevron', 4, 16], tile: [425, 75], tags: ['chevron'] },
    ],
  },
  {
    folder: 'veneer',
    surface: 'wood',
    use: ['wall', 'joinery'],
    tags: ['wood'],
    unit: '장',
    price: 64_000,
    finishes: ['matte', 'satin'],
    repeat: 600,
    tones: [
      ['오크', 'Oak', '#cfa878', '#a37747'],
      ['월넛', 'Walnut', '#7a5338', '#452c1e'],
      ['체리', 'Cherry', '#b87a50', '#8b5534'],
      ['자작나무', 'Birch', '#ead5b0', '#d0b182'],
      ['티크', 'Teak', '#ad7c49', '#7a522d'],
      ['에보니', 'Ebony', '#41352f', '#1e1815'],
      ['그레이 오크', 'Gray oak', '#a59a8c', '#7b7166'],
      ['레드 오크', 'Red oak', '#c08f6a', '#94623f'],
    ],
    variants: [
      { ko: '무늬목', en: 'veneer' },
      { ko: '템바보드', en: 'slats', layout: ['grid', 14, 1], tile: [43, 2400], tags: ['striped'] },
    ],
  },
  {
    folder: 'marble',
    surface: 'marble',
    use: ['floor', 'wall'],
    unit: 'm²',
    price: 165_000,
    finishes: ['glossy', 'matte'],
    repeat: 1200,
    joint: { color: '#bdb8af', width: 0.0016 },
    play: 0.06,
    tags: ['veined'],
    tones: [
      ['비앙코 카라라', 'Bianco Carrara', '#eeedeb', '#8f8f90'],
      ['칼라카타 골드', 'Calacatta gold', '#f4f0e8', '#b39a6d'],
      ['네로 마르퀴나', 'Nero Marquina', '#232222', '#e2ddd5'],
      ['베르데 알피', 'Verde Alpi', '#2f4a3f', '#a9c0ad'],
      ['엠페라도르', 'Emperador', '#5f4534', '#c9ab86'],
      ['크레마 마필', 'Crema Marfil', '#e9dcc3', '#c4a67c'],
      ['로소 레반토', 'Rosso Levanto', '#6a2f2e', '#d8b9ad'],
      ['그레이 스톤', 'Pietra gray', '#6d6b69', '#cfcac3'],
    ],
    variants: [
      { ko: '슬랩', en: 'slab' },
      { ko: '600각', en: '600 tiles', layout: ['grid', 2, 2], tile: [600, 600], tags: ['grid'] },
      { ko: '300 × 600', en: '300 × 600 tiles', layout: ['staggered', 2, 4], tile: [600, 300], tags: ['brickwork'] },
    ],
  },
  {
    folder: 'travertine',
    surface: 'travertine',
    use: ['floor', 'wall', 'outdoor'],
    unit: 'm²',
    price: 128_000,
    finishes: ['matte'],
    repeat: 1200,
    joint: { color: '#b3a58e', width: 0.0018 },
    play: 0.12,
    tones: [
      ['클래식', 'Classic', '#e5d8c2', '#bb9f7b'],
      ['실버', 'Silver', '#c9c3b8', '#8f877b'],
      ['노체', 'Noce', '#a98665', '#74563c'],
      ['아이보리', 'Ivory', '#efe7d8', '#d2bf9f'],
      ['로소', 'Rosso', '#b9755a', '#8a4b36'],
    ],
    variants: [
      { ko: '트래버틴 슬랩', en: 'travertine slab' },
      { ko: '트래버틴 타일', en: 'travertine tiles', layout: ['grid', 2, 3], tile: [600, 400], tags: ['grid'] },
    ],
  },
  {
    folder: 'terrazzo',
    surface: 'terrazzo',
    use: ['floor', 'wall'],
    unit: 'm²',
    price: 98_000,
    finishes: ['satin', 'matte'],
    repeat: 600,
    joint: GROUT,
    play: 0.04,
    tags: ['speckled', 'terrazzo'],
    tones: [
      ['화이트 멀티', 'White multi', '#efece5', '#b9a68d', '#c46f4e', '#5d6f68', '#d9b65f', '#8d8a86'],
      ['그레이', 'Gray', '#bcbab6', '#8b8987', '#e9e7e2', '#5b5a59', '#a29f9b'],
      ['차콜', 'Charcoal', '#3c3c3d', '#8c8a87', '#d9d5cd', '#6a6867', '#b39f83'],
      ['베이지', 'Beige', '#e2d5bf', '#b58e63', '#f2ebdd', '#92765a', '#cfc0a7'],
      ['핑크', 'Pink', '#e6c6bb', '#b2705e', '#f4e9e3', '#8f5145', '#d8a897'],
      ['그린', 'Green', '#b9c9b8', '#5f7f69', '#eef0e6', '#3f5a4a', '#d9c48f'],
    ],
    variants: [
      { ko: '테라초', en: 'terrazzo' },
      { ko: '테라초 타일', en: 'terrazzo tiles', layout: ['grid', 2, 2], tile: [300, 300], tags: ['grid'] },
    ],
  },
  {
    folder: 'granite',
    surface: 'granite',
    use: ['floor', 'outdoor'],
    unit: 'm²',
    price: 88_000,
    finishes: ['matte', 'glossy'],
    repeat: 600,
    tags: ['speckled'],
    tones: [
      ['포천석', 'Light gray', '#c9c6c2', '#57544f'],
      ['마천석', 'Black', '#3b3a3a', '#151515'],
      ['임페리얼 레드', 'Imperial red', '#9b5444', '#3a1f1a'],
      ['카멜 브라운', 'Camel brown', '#b3947a', '#4e3a2d'],
    ],
    variants: [
      { ko: '화강석', en: 'granite' },
      { ko: '화강석 판재', en: 'granite pavers', layout: ['staggered', 1, 2], tile: [600, 300], tags: ['brickwork'] },
    ],
  },
  {
    folder: 'porcelain',
    surface: 'ceramic',
    use: ['floor', 'wall'],
    unit: 'm²',
    price: 42_000,
    finishes: ['matte', 'satin', 'glossy'],
    repeat: 1200,
    joint: GROUT,
    play: 0.05,
    tones: [
      ['화이트', 'White', '#f0eeea', '#e0ddd6'],
      ['아이보리', 'Ivory', '#e8dfcf', '#d5c8b2'],
      ['라이트 그레이', 'Light gray', '#cbc9c5', '#b5b2ad'],
      ['그레이지', 'Greige', '#b5aa9b', '#9a8e7e'],
      ['차콜', 'Charcoal', '#4c4c4d', '#383839'],
      ['테라코타', 'Terracotta', '#bf7350', '#9c5537'],
      ['블루 그레이', 'Blue gray', '#76889a', '#5a6c7f'],
    ],
    variants: [
      { ko: '포세린 600각', en: 'porcelain 600', layout: ['grid', 2, 2], tile: [600, 600], tags: ['grid'] },
      { ko: '포세린 300각', en: 'porcelain 300', layout: ['grid', 4, 4], tile: [300, 300], tags: ['grid'] },
      { ko: '포세린 1200각', en: 'porcelain 1200', layout: ['grid', 1, 1], tile: [1200, 1200] },
    ],
  },
  {
    folder: 'mosaic',
    surface: 'glaze',
    use: ['wall'],
    unit: 'm²',
    price: 76_000,
    finishes: ['glossy'],
    repeat: 700,
    joint: { color: '#d9d5cc', width: 0.004 },
    play: 0.75,
    tones: [
      ['에메랄드', 'Emerald', '#2d6a58', '#71b49a'],
      ['딥 블루', 'Deep blue', '#24466b', '#6d95bb'],
      ['화이트', 'White', '#f1efe9', '#d5d1c7'],
      ['블러시 핑크', 'Blush pink', '#dba999', '#efd3c8'],
      ['머스터드', 'Mustard', '#c6922f', '#e4c272'],
      ['올리브', 'Olive', '#6f7440', '#a3a873'],
      ['블랙', 'Black', '#262728', '#56595b'],
    ],
    variants: [
      { ko: '젤리주 타일', en: 'zellige', layout: ['grid', 7, 7], tile: [100, 100], tags: ['grid'] },
      { ko: '서브웨이 타일', en: 'subway tiles', layout: ['staggered', 4, 11], tile: [175, 64], tags: ['brickwork'] },
      { ko: '모자이크', en: 'mosaic', layout: ['grid', 18, 18], tile: [39, 39], tags: ['mosaic'] },
      {
        ko: '헤링본 타일',
        en: 'herringbone tiles',
        layout: ['herringbone', 2, 3],
        tile: [175, 58],
        tags: ['herringbone'],
      },
    ],
  },
  {
    folder: 'brick',
    surface: 'brick',
    use: ['wall', 'outdoor'],
    unit: 'm²',
    price: 38_000,
    finishes: ['matte'],
    repeat: 900,
    joint: { color: '#cdc6ba', width: 0.0055 },
    play: 0.6,
    tags: ['brickwork'],
    tones: [
      ['레드', 'Red', '#a8543a', '#7a3a28'],
      ['화이트', 'White', '#ebe6dc', '#cfc8ba'],
      ['브라운', 'Brown', '#7d5a46', '#553a2b'],
      ['그레이', 'Gray', '#98948d', '#6f6b65'],
      ['블랙', 'Black', '#3a3836', '#232120'],
      ['베이지', 'Sand', '#cdb18b', '#a58862'],
    ],
    variants: [
      { ko: '파벽돌', en: 'brick', layout: ['staggered', 4, 14], tile: [225, 64] },
      { ko: '롱브릭', en: 'long brick', layout: ['staggered', 2, 18], tile: [450, 50] },
    ],
  },
  {
    folder: 'plaster',
    surface: 'plaster',
    use: ['wall'],
    unit: 'm²',
    price: 31_000,
    finishes: ['matte', 'satin'],
    repeat: 2000,
    tones: [
      ['웜 화이트', 'Warm white', '#f2ede3', '#e2d9c9'],
      ['샌드', 'Sand', '#dccbb0', '#c4ae8d'],
      ['클레이', 'Clay', '#c39a7e', '#a67a5e'],
      ['세이지', 'Sage', '#a9b39c', '#8c9880'],
      ['페일 블루', 'Pale blue', '#b9c7cf', '#9aacb7'],
      ['그레이', 'Gray', '#bdbab4', '#a19d96'],
      ['네이비', 'Navy', '#344258', '#263248'],
      ['테라코타', 'Terracotta', '#b86a4b', '#994f34'],
    ],
    variants: [
      { ko: '석회 미장', en: 'lime plaster' },
      { ko: '마이크로시멘트', en: 'microcement', surface: 'concrete' },
    ],
  },
  {
    folder: 'concrete',
    surface: 'concrete',
    use: ['wall', 'floor'],
    unit: 'm²',
    price: 46_000,
    finishes: ['matte'],
    repeat: 2400,
    joint: { color: '#7f7c77', width: 0.0014 },
    play: 0.1,
    tones: [
      ['라이트', 'Light', '#c9c6c1', '#a9a6a0'],
      ['내추럴', 'Natural', '#aeaba6', '#88857f'],
      ['다크', 'Dark', '#6c6a67', '#4d4b49'],
      ['웜', 'Warm', '#bcaf9f', '#988a79'],
    ],
    variants: [
      { ko: '노출 콘크리트', en: 'exposed concrete' },
      { ko: '콘크리트 패널', en: 'concrete panels', layout: ['grid', 2, 3], tile: [1200, 800], tags: ['grid'] },
      {
        ko: '송판 콘크리트',
        en: 'board-marked concrete',
        layout: ['grid', 1, 14],
        tile: [2400, 171],
        tags: ['striped'],
      },
    ],
  },
  {
    folder: 'wallpaper',
    surface: 'scallops',
    use: ['wall'],
    unit: '롤',
    price: 58_000,
    finishes: ['matte'],
    repeat: 530,
    tones: [
      ['크림 골드', 'Cream and gold', '#efe7d6', '#b3965e'],
      ['세이지', 'Sage', '#dde3d8', '#7a9180'],
      ['미드나잇', 'Midnight', '#2b3850', '#b9a067'],
      ['블러시', 'Blush', '#f0dcd3', '#c0826f'],
      ['그레이', 'Gray', '#e3e2df', '#8d8c89'],
    ],
    variants: [
      { ko: '아치 벽지', en: 'arches wallpaper' },
      { ko: '다이아 벽지', en: 'diamonds wallpaper', surface: 'dots', tags: ['checked'] },
      { ko: '스트라이프 벽지', en: 'striped wallpaper', surface: 'striped', tags: ['striped'] },
    ],
  },
  {
    folder: 'fabric',
    surface: 'linen',
    use: ['upholstery'],
    unit: '마',
    price: 45_000,
    finishes: ['matte'],
    repeat: 300,
    tones: [
      ['오트밀', 'Oatmeal', '#dfd4c0', '#bcae95'],
      ['아이보리', 'Ivory', '#f1eadc', '#dacfbb'],
      ['차콜', 'Charcoal', '#4e4e50', '#343436'],
      ['올리브', 'Olive', '#7b7b50', '#5a5a37'],
      ['러스트', 'Rust', '#b0603c', '#864225'],
      ['딥 그린', 'Deep green', '#26514a', '#143631'],
      ['더스티 블루', 'Dusty blue', '#7d93a6', '#5c7388'],
      ['머스터드', 'Mustard', '#cb9b3b', '#a67a22'],
    ],
    variants: [
      { ko: '리넨', en: 'linen' },
      { ko: '부클레', en: 'bouclé', surface: 'boucle' },
      { ko: '벨벳', en: 'velvet', surface: 'velvet' },
      { ko: '체크', en: 'check', surface: 'checked', tags: ['checked'] },
    ],
  },
  {
    folder: 'carpet',
    surface: 'carpet',
    use: ['floor'],
    unit: 'm²',
    price: 52_000,
    finishes: ['matte'],
    repeat: 500,
    play: 0.12,
    joint: { color: '#4a4743', width: 0.0008 },
    tones: [
      ['샌드', 'Sand', '#cbbda4', '#a39478'],
      ['그레이', 'Gray', '#9d9a95', '#716e69'],
      ['차콜', 'Charcoal', '#504e4c', '#302f2e'],
      ['네이비', 'Navy', '#364a68', '#202f47'],
      ['모스', 'Moss', '#788063', '#545c42'],
    ],
    variants: [
      { ko: '롤 카펫', en: 'carpet' },
      { ko: '카펫 타일', en: 'carpet tiles', layout: ['grid', 2, 2], tile: [250, 250], tags: ['grid'] },
    ],
  },
  {
    folder: 'leather',
    surface: 'leather',
    use: ['upholstery'],
    unit: '평',
    price: 96_000,
    finishes: ['satin', 'matte'],
    repeat: 300,
    tones: [
      ['코냑', 'Cognac', '#a25f32', '#733e1c'],
      ['블랙', 'Black', '#2f2d2c', '#171615'],
      ['크림', 'Cream', '#e6dac5', '#cdbc9f'],
      ['다크 브라운', 'Dark brown', '#5d4030', '#3a261b'],
      ['올리브', 'Olive', '#686a45', '#4a4c2f'],
      ['버건디', 'Burgundy', '#6d2a32', '#471920'],
    ],
    variants: [{ ko: '천연가죽', en: 'leather' }],
  },
  {
    folder: 'metal',
    surface: 'brushed',
    use: ['joinery', 'wall'],
    unit: '장',
    price: 118_000,
    finishes: ['satin', 'glossy'],
    repeat: 600,
    tones: [
      ['스테인리스', 'Stainless steel', '#cfcecb', '#949390'],
      ['브라스', 'Brass', '#c69d55', '#8b6a30'],
      ['코퍼', 'Copper', '#c0764f', '#874a2d'],
      ['블랙 스틸', 'Black steel', '#424244', '#262628'],
      ['브론즈', 'Bronze', '#7b6045', '#4c3927'],
    ],
    variants: [
      { ko: '헤어라인', en: 'brushed' },
      { ko: '망치 무늬', en: 'hammered', surface: 'hammered' },
    ],
  },
];
