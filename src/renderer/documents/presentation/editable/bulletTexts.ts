import { findSymbol } from '../../../../shared/office/symbolFonts.ts';
import type { TextParagraph } from '../model/text.ts';

type Numbering = (number: number) => string;

const ROMAN = [
  ...([
    [1000, 'm'],
    [900, 'cm'],
    [500, 'd'],
    [400, 'cd'],
    [100, 'c'],
    [90, 'xc'],
  ] as const),
  ...([
    [50, 'l'],
    [40, 'xl'],
    [10, 'x'],
    [9, 'ix'],
    [5, 'v'],
    [4, 'iv'],
    [1, 'i'],
  ] as const),
] as const;

/** Number formats by the first part of the numbering's name. The rest of the name defines the punctuation. */
const NUMBERINGS: readonly (readonly [string, Numbering])[] = [
  ['alphaLc', letters],
  ['alphaUc', (number) => letters(number).toUpperCase()],
  ['romanLc', roman],
  ['romanUc', (number) => roman(number).toUpperCase()],
  ['circleNum', (number) => (number <= 20 ? String.fromCodePoint(0x245f + number) : String(number))],
];

function letters(number: number): string {
  const letter = String.fromCharCode(97 + ((number - 1) % 26));
  return letter.repeat(Math.ceil(number / 26));
}

function roman(number: number): string {
  let rest = number;
  let text = '';
  for (const [value, digits] of ROMAN) {
    while (rest >= value) {
      text += digits;
      rest -= value;
    }
  }
  return text;
}

function numberText(type: string, number: number): string {
  const numbering = NUMBERINGS.find(([start]) => type.startsWith(start))?.[1] ?? String;
  const text = numbering(number);
  if (type.endsWith('ParenBoth')) return `(${text})`;
  if (type.endsWith('ParenR')) return `${text})`;
  return type.endsWith('Period') ? `${text}.` : text;
}

/** Returns the bullet text of each paragraph. Numbering restarts after a paragraph of a higher level. */
export function bulletTexts(paragraphs: readonly TextParagraph[]): string[] {
  const counts: { type: string; number: number }[] = [];
  return paragraphs.map(({ bullet, level = 0, runs }) => {
    counts.length = Math.min(counts.length, level + 1);
    const isEmpty = runs.every(({ text }) => !text);
    if (!bullet || bullet.type === 'none' || isEmpty) return '';
    if (bullet.type !== 'number') {
      counts.length = Math.min(counts.length, level);
      const char = bullet.char ?? '•';
      const { font = '' } = bullet;
      return /wingdings|symbol/i.test(font) ? (findSymbol(char.charCodeAt(0), font) ?? '•') : char;
    }
    const type = bullet.numType ?? 'arabicPeriod';
    const before = counts[level];
    const number = before?.type === type ? before.number + 1 : (bullet.startAt ?? 1);
    counts[level] = { type, number };
    return numberText(type, number);
  });
}
