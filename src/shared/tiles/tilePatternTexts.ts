/** The words of the tile manager's choices. The screens' texts take them in under "tools:texture". */
import type { MappingMode, TextureRotationMode, TilePatternId } from './tileManagerPatternPolicy.ts';

/**
 * Adding a language here makes the compiler demand a word for it in every entry of the tables
 * below, because `TileText` is a record over this type.
 */
export type TileLanguage = 'ko' | 'en';
type TileText = Readonly<Record<TileLanguage, string>>;
type ChoiceText = Readonly<Record<'label' | 'title', TileText>>;

/**
 * Returns the key, not the words. The last part must equal an entry name under `tilePatterns` in
 * the result of `tileTexts`: 'stack-bond' gives "tools:texture.tilePatterns.stack-bond".
 */
export function tilePatternLabelKey(pattern: TilePatternId): string {
  return `tools:texture.tilePatterns.${pattern}`;
}

/**
 * Builds two keys because a rotation mode has a label and a title. For 'random-90' they end in
 * "random-90.label" and "random-90.title", which is the nesting that `tileTexts` produces, so
 * renaming a field in one place breaks the lookup in the other.
 */
export function textureRotationModeKeys(mode: TextureRotationMode) {
  const key = `tools:texture.textureRotationModes.${mode}`;
  return { labelKey: `${key}.label`, titleKey: `${key}.title` };
}

/** Everything that the keys above and those of the tile modes lead to, in one language. */
export function tileTexts(language: TileLanguage) {
  // Takes one language out of both texts, so the language level disappears from the result and the
  // keys don't have to name it.
  const choice = ({ label, title }: ChoiceText) => ({ label: label[language], title: title[language] });
  return {
    tilePatterns: mapValues(TILE_PATTERN_TEXTS, (text) => text[language]),
    tileModes: mapValues(TILE_MODE_TEXTS, choice),
    textureRotationModes: mapValues(TEXTURE_ROTATION_MODE_TEXTS, choice),
  };
}

/**
 * Keeps the keys and their order and changes only the values. The result is typed with plain
 * string keys, so the compiler no longer knows which patterns or modes it contains.
 */
function mapValues<Value, Result>(
  table: Readonly<Record<string, Value>>,
  change: (value: Value) => Result,
): Record<string, Result> {
  return Object.fromEntries(Object.entries(table).map(([key, value]) => [key, change(value)]));
}

/**
 * The record over `TilePatternId` makes a missing or misspelled pattern a compile error. The
 * tables may stand below `tileTexts` because it reads them only when it is called; a call while
 * this module is still loading would throw.
 */
const TILE_PATTERN_TEXTS: Readonly<Record<TilePatternId, TileText>> = {
  grid: { ko: '격자', en: 'Grid' },
  diamond: { ko: '다이아몬드', en: 'Diamond' },
  checkerboard: { ko: '체커보드', en: 'Checkerboard' },
  'stack-bond': { ko: '통줄눈 가로 쌓기', en: 'Stack bond' },
  'stacked-vertical': { ko: '통줄눈 세로 쌓기', en: 'Vertical stack bond' },
  'running-bond': { ko: '벽돌 쌓기', en: 'Running bond' },
  'one-third-offset': { ko: '1/3 엇갈림', en: 'One-third offset' },
  'running-bond-vertical': { ko: '세로 벽돌 쌓기', en: 'Vertical running bond' },
  'half-running': { ko: '1/2 엇갈림', en: 'Half offset' },
  'half-running-vertical': { ko: '세로 1/2 엇갈림', en: 'Vertical half offset' },
  'step-ladder': { ko: '계단식', en: 'Step ladder' },
  herringbone: { ko: '헤링본', en: 'Herringbone' },
  'double-herringbone': { ko: '더블 헤링본', en: 'Double herringbone' },
  chevron: { ko: '쉐브론', en: 'Chevron' },
  hexagonal: { ko: '육각형', en: 'Hexagon' },
  'block-herringbone': { ko: '블록 헤링본', en: 'Block herringbone' },
  'basket-weave': { ko: '바스켓 위브', en: 'Basket weave' },
  chantilly: { ko: '샹티이', en: 'Chantilly' },
  mosaic: { ko: '모자이크', en: 'Mosaic' },
  'double-basket-weave': { ko: '더블 바스켓 위브', en: 'Double basket weave' },
  windmill: { ko: '바람개비', en: 'Windmill' },
  'wood-flooring': { ko: '원목 마루', en: 'Wood flooring' },
};

/**
 * Patterns need one text, but these choices also have a title that explains the effect, so they go
 * through `choice` instead of a plain language lookup.
 */
const TILE_MODE_TEXTS: Readonly<Record<MappingMode, ChoiceText>> = {
  general: {
    label: { ko: '한 장으로 이어 붙이기', en: 'One continuous texture' },
    title: {
      ko: '텍스처를 화면 전체에 이어서 깔고 그 위에 줄눈을 그려요',
      en: 'Lays one texture over the whole picture and draws the grout on top',
    },
  },
  'fit-each-tile': {
    label: { ko: '타일마다 맞추기', en: 'Fit to each tile' },
    title: {
      ko: '타일 한 장 한 장에 텍스처를 맞춰 넣어요',
      en: 'Fits the texture into every single tile',
    },
  },
};

const TEXTURE_ROTATION_MODE_TEXTS: Readonly<Record<TextureRotationMode, ChoiceText>> = {
  none: {
    label: { ko: '같은 방향', en: 'Same direction' },
    title: { ko: '모든 타일의 무늬 방향을 같게 해요', en: 'Keeps the grain of all tiles in one direction' },
  },
  'random-90': {
    label: { ko: '90° 무작위', en: 'Random 90°' },
    title: { ko: '타일마다 무늬를 90°씩 무작위로 돌려요', en: 'Turns every tile by a random quarter turn' },
  },
  'random-180': {
    label: { ko: '180° 무작위', en: 'Random 180°' },
    title: { ko: '타일마다 무늬를 무작위로 뒤집어요', en: 'Turns tiles upside down at random' },
  },
};
