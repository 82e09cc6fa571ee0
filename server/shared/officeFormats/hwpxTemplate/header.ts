/** Writes the header of a Hangul document: its fonts, shapes and styles, followed by the shapes that the text adds. */
import { element } from '../xml.ts';
import { HWPX_NAMESPACES } from './namespaces.ts';
import {
  BODY_CHARS,
  BODY_PARAGRAPH,
  borderFillXml,
  type CharShape,
  charShapeXml,
  NO_LINES,
  type ParaShape,
  paraShapeXml,
} from './shapes.ts';

/** Shapes that the text adds. Their ids continue after those of the template. */
export interface AddedShapes {
  chars: readonly string[];
  paragraphs: readonly string[];
  borderFills: readonly string[];
}

const FONT = '함초롬바탕';
const FONT_LANGUAGES = ['HANGUL', 'LATIN', 'HANJA', 'JAPANESE', 'OTHER', 'SYMBOL', 'USER'];

const CHARS: readonly CharShape[] = [BODY_CHARS, { ...BODY_CHARS, height: 900 }, { ...BODY_CHARS, height: 1600 }];
const [TEXT, SMALL, LARGE] = [0, 1, 2];

/** After the body text: one for each outline level, then notes and the lines of a table of contents. */
const PARAGRAPHS: readonly ParaShape[] = [
  BODY_PARAGRAPH,
  { ...BODY_PARAGRAPH, indent: 1500 },
  ...[0, 1, 2, 3, 4, 5, 6].map((level) => ({ ...BODY_PARAGRAPH, indent: 1000 * (level + 1), outlineLevel: level })),
  { ...BODY_PARAGRAPH, lineSpacing: 130 },
  { ...BODY_PARAGRAPH, align: 'LEFT', before: 1200, after: 300 },
  ...[0, 1, 2].map((level): ParaShape => ({ ...BODY_PARAGRAPH, align: 'LEFT', indent: 1100 * level, after: 700 })),
];
const [PLAIN, BODY, OUTLINE, NOTE, CONTENTS_TITLE, CONTENTS] = [0, 1, 2, 9, 10, 11];

/** Line styles refer to the second entry, which has no lines and no background. */
const BORDER_FILLS = [NO_LINES, NO_LINES];

/** Hangul recognizes its built-in styles by these names. */
const STYLES: readonly (readonly [name: string, engName: string, paragraph: number, chars: number])[] = [
  ['바탕글', 'Normal', PLAIN, TEXT],
  ['본문', 'Body', BODY, TEXT],
  ...[1, 2, 3, 4, 5, 6, 7].map((level) => [`개요 ${level}`, `Outline ${level}`, OUTLINE + level - 1, TEXT] as const),
  ['머리말', 'Header', PLAIN, SMALL],
  ['각주', 'Footnote', NOTE, SMALL],
  ['미주', 'Endnote', NOTE, SMALL],
  ['메모', 'Memo', NOTE, SMALL],
  ['차례 제목', 'TOC Heading', CONTENTS_TITLE, LARGE],
  ...[1, 2, 3].map((level) => [`차례 ${level}`, `TOC ${level}`, CONTENTS + level - 1, TEXT] as const),
  ['캡션', 'Caption', PLAIN, TEXT],
];

/** Number format of each outline level. */
const NUMBERING: readonly (readonly [format: string, text: string])[] = [
  ['DIGIT', '^1.'],
  ['HANGUL_SYLLABLE', '^2.'],
  ['DIGIT', '^3)'],
  ['HANGUL_SYLLABLE', '^4)'],
  ['DIGIT', '(^5)'],
  ['HANGUL_SYLLABLE', '(^6)'],
  ['CIRCLED_DIGIT', '^7'],
];
/** Hangul writes this value for "same characters as the text". */
const NO_CHARS = 4_294_967_295;

/** First free ids. Border fills count from 1, the others from 0. */
export const FIRST_ADDED = Object.freeze({
  chars: CHARS.length,
  paragraphs: PARAGRAPHS.length,
  borderFills: BORDER_FILLS.length + 1,
});

export function headerXml({ chars, paragraphs, borderFills }: AddedShapes): string {
  const blankFills = BORDER_FILLS.map((fill, index) => borderFillXml(fill, index + 1));
  return element(
    'hh:head',
    { ...HWPX_NAMESPACES, version: '1.4', secCnt: 1 },
    element('hh:beginNum', { page: 1, footnote: 1, endnote: 1, pic: 1, tbl: 1, equation: 1 }),
    element(
      'hh:refList',
      {},
      counted('hh:fontfaces', FONT_LANGUAGES.map(fontXml)),
      counted('hh:borderFills', [...blankFills, ...borderFills]),
      counted('hh:charProperties', [...CHARS.map(charShapeXml), ...chars]),
      counted('hh:tabProperties', [element('hh:tabPr', { id: 0, autoTabLeft: 0, autoTabRight: 0 })]),
      counted('hh:numberings', [element('hh:numbering', { id: 1, start: 0 }, ...NUMBERING.map(numberingLevelXml))]),
      counted('hh:paraProperties', [...PARAGRAPHS.map(paraShapeXml), ...paragraphs]),
      counted('hh:styles', STYLES.map(styleXml)),
    ),
    element('hh:compatibleDocument', { targetProgram: 'HWP201X' }, element('hh:layoutCompatibility')),
    element('hh:docOption', {}, element('hh:linkinfo', { path: '', pageInherit: 0, footnoteInherit: 0 })),
    element('hh:trackchageConfig', { flags: 56 }),
  );
}

function counted(name: string, items: readonly string[]): string {
  return element(name, { itemCnt: items.length }, ...items);
}

function fontXml(language: string): string {
  const looks = { weight: 6, proportion: 4, contrast: 0, strokeVariation: 1, armStyle: 1, letterform: 1, midline: 1 };
  const font = element(
    'hh:font',
    { id: 0, face: FONT, type: 'TTF', isEmbedded: 0 },
    element('hh:typeInfo', { familyType: 'FCAT_MYUNGJO', ...looks, xHeight: 1 }),
  );
  return element('hh:fontface', { lang: language, fontCnt: 1 }, font);
}

function numberingLevelXml([numFormat, text]: (typeof NUMBERING)[number], index: number): string {
  const placing = { useInstWidth: 1, autoIndent: 1, widthAdjust: 0, textOffsetType: 'PERCENT', textOffset: 50 };
  return element(
    'hh:paraHead',
    { start: 1, level: index + 1, align: 'LEFT', ...placing, numFormat, charPrIDRef: NO_CHARS, checkable: 0 },
    text,
  );
}

function styleXml([name, engName, paragraph, chars]: (typeof STYLES)[number], id: number): string {
  return element('hh:style', {
    id,
    type: 'PARA',
    name,
    engName,
    paraPrIDRef: paragraph,
    charPrIDRef: chars,
    nextStyleIDRef: id,
    langID: 1042,
    lockForm: 0,
  });
}
