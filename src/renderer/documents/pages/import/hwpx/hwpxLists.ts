/** Reads the numberings of a Hangul file, and counts its numbered paragraphs and headings. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import type { ListPlace } from '../documentPieces.ts';
import { createListCounter, type NumberedList, type NumberLevel } from '../listNumbers.ts';
import { attributeNamed, childrenNamed, elementsNamed, numberNamed, textIn } from '../xmlNames.ts';
import type { HwpxParagraphShape } from './hwpxShapes.ts';

/** The formats that `formatListNumber` supports. All others are shown as digits. */
const FORMATS: Readonly<Record<string, string>> = {
  CIRCLED_DIGIT: 'decimalEnclosedCircle',
  ROMAN_CAPITAL: 'upperRoman',
  ROMAN_SMALL: 'lowerRoman',
  LATIN_CAPITAL: 'upperLetter',
  LATIN_SMALL: 'lowerLetter',
  CIRCLED_LATIN_CAPITAL: 'circledUpperLetter',
  CIRCLED_LATIN_SMALL: 'circledLowerLetter',
  HANGUL_SYLLABLE: 'ganada',
  CIRCLED_HANGUL_SYLLABLE: 'circledGanada',
  HANGUL_JAMO: 'chosung',
  CIRCLED_HANGUL_JAMO: 'circledChosung',
  HANGUL_PHONETIC: 'koreanCounting',
  IDEOGRAPH: 'chineseCounting',
  CIRCLED_IDEOGRAPH: 'circledIdeograph',
  DECAGON_CIRCLE: 'koreanTraditional',
  DECAGON_CIRCLE_HANJA: 'ideographTraditional',
};

export function hwpxNumberFormat(name: string | undefined): string {
  return FORMATS[name ?? ''] ?? 'decimal';
}

/**
 * Call it once for each paragraph, in the order of the document. `outline` is the numbering of the section's headings.
 */
export type NextHwpxListPlace = (
  shape: HwpxParagraphShape | undefined,
  outline: string | undefined,
) => ListPlace | undefined;

/**
 * The returned function keeps the counter, so one instance must serve the whole document. A new
 * one would start all numberings again.
 */
export function createHwpxListPlaces(header: XmlElement | undefined): NextHwpxListPlace {
  const lists = new Map(
    elementsNamed(header, 'numbering').map((list) => [attributeNamed(list, 'id'), numberedListOf(list)]),
  );
  const counter = createListCounter();
  return (shape, outline) => {
    const { headingType, headingLevel: level = 0, listId } = shape ?? {};
    // Bullets return before the counter is reached, so they don't advance any numbering.
    if (headingType === 'BULLET') return { level, number: null };
    if (headingType !== 'NUMBER' && headingType !== 'OUTLINE') return undefined;
    // Headings take the numbering of their section, other paragraphs the one that their shape
    // names.
    const list = lists.get(headingType === 'OUTLINE' ? outline : listId);
    const number = list && counter.next(list, level);
    // Without a known numbering or a number, the paragraph is treated as ordinary text, not as a
    // list item.
    return number ? { level, number } : undefined;
  };
}

function numberedListOf(list: XmlElement): NumberedList {
  const levels = childrenNamed(list, 'paraHead').map((head): [number, NumberLevel] => {
    // The file counts the levels from 1.
    const place = Math.max(1, numberNamed(head, 'level')) - 1;
    // The full path down to this level, as placeholders: level 3 in the file has place 2 and gives
    // "%1.%2.%3".
    const path = Array.from({ length: place + 1 }, (_, index) => `%${index + 1}`).join('.');
    // Translates the placeholders of Hangul to those of the counter. On level 2, "^n" becomes
    // "%1.%2" and "^N" becomes "%1.%2.", while "제^1조" becomes "제%1조" on any level.
    const text = textIn(head)
      .replaceAll('^n', path)
      .replaceAll('^N', `${path}.`)
      .replace(/\^(\d)/g, '%$1');
    const format = hwpxNumberFormat(attributeNamed(head, 'numFormat'));
    // A missing start means 1, and one that isn't a number becomes 0. If two heads have the same
    // level, the later one replaces the earlier one in the map.
    return [place, { start: Number(attributeNamed(head, 'start') ?? 1) || 0, format, text, restartsBelow: place }];
  });
  return { key: attributeNamed(list, 'id') ?? '', levels: new Map(levels) };
}
