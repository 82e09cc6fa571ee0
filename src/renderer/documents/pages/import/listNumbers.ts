/** Counts the numbered paragraphs of Word and Hangul files, and formats their numbers as those programs do. */

export interface NumberLevel {
  start: number;
  /** A format of Word, for example "lowerRoman". Unknown ones are shown as digits. */
  format: string;
  /** The number with the text around it. "%1" stands for the number of the first level. */
  text: string;
  /** The numbers restart after a paragraph of a level below this one: normally its own level, or 0 for never. */
  restartsBelow: number;
  /** True if the numbers of higher levels are shown as digits, too: "1.1" below "Article I". */
  usesDigits?: boolean;
}

export interface NumberedList {
  /** Lists with the same key continue each other. */
  key: string;
  levels: ReadonlyMap<number, NumberLevel>;
}

export interface ListNumber {
  value: number;
  /** For example "1." or "제1조". */
  text: string;
}

export interface ListCounter {
  /** Call it once for each paragraph, in the order of the document. */
  next(list: NumberedList, level: number): ListNumber | null;
  restart(list: NumberedList, levels: readonly number[]): void;
}

export function createListCounter(): ListCounter {
  const counts = new Map<string, Map<number, number>>();
  function countsOf({ key }: NumberedList): Map<number, number> {
    const known = counts.get(key) ?? new Map<number, number>();
    counts.set(key, known);
    return known;
  }
  return {
    next(list, level) {
      const definition = list.levels.get(level);
      if (!definition) return null;
      const numbers = countsOf(list);
      for (const [place, { start, restartsBelow }] of list.levels) {
        // A level that was skipped counts as used: "1.1.1" is followed by "1.2".
        if (place < level && !numbers.has(place)) numbers.set(place, start);
        if (place > level && level < restartsBelow) numbers.delete(place);
      }
      const last = numbers.get(level);
      const value = last === undefined ? definition.start : last + 1;
      numbers.set(level, value);
      const text = definition.text.replace(/%(\d)/g, (_, digit: string) => {
        const part = Number(digit) - 1;
        const { format = 'decimal' } = list.levels.get(part) ?? {};
        return formatListNumber(numbers.get(part) ?? 1, definition.usesDigits ? 'decimal' : format);
      });
      return text.trim() ? { value, text: text.trim() } : null;
    },
    restart(list, levels) {
      for (const level of levels) countsOf(list).delete(level);
    },
  };
}

const range = (first: string, count: number) =>
  Array.from({ length: count }, (_, index) => String.fromCodePoint((first.codePointAt(0) ?? 0) + index));

/** After the last letter, Word continues with "AA", "BB". */
const LETTERS: Readonly<Record<string, readonly string[]>> = {
  upperLetter: range('A', 26),
  lowerLetter: range('a', 26),
};

/** Numbers after the last sign are shown as digits. */
const SIGNS: Readonly<Record<string, readonly string[]>> = {
  ganada: [...'가나다라마바사아자차카타파하거너더러머버서어저처커터퍼허고노도로모보소오조초코토포호'],
  chosung: [...'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ'],
  ideographTraditional: [...'甲乙丙丁戊己庚辛壬癸'],
  koreanTraditional: [...'갑을병정무기경신임계'],
  decimalEnclosedCircle: [...range('①', 20), ...range('㉑', 15), ...range('㊱', 15)],
  decimalEnclosedParen: range('⑴', 20),
  decimalEnclosedFullstop: range('⒈', 20),
  circledUpperLetter: range('Ⓐ', 26),
  circledLowerLetter: range('ⓐ', 26),
  circledGanada: range('㉮', 14),
  circledChosung: range('㉠', 14),
  circledIdeograph: range('㊀', 10),
};

/** The signs for 0 to 9, each of which stands for a digit. */
const DIGITS: Readonly<Record<string, string>> = {
  koreanDigital: '영일이삼사오육칠팔구',
  koreanDigital2: '零一二三四五六七八九',
  ideographDigital: '〇一二三四五六七八九',
};

/** The words for 1 to 10, which form the higher numbers: "십이" is 12. */
const WORDS: Readonly<Record<string, string>> = {
  koreanCounting: '일이삼사오육칠팔구십',
  japaneseCounting: '一二三四五六七八九十',
  chineseCounting: '一二三四五六七八九十',
  chineseCountingThousand: '一二三四五六七八九十',
  taiwaneseCounting: '一二三四五六七八九十',
  taiwaneseCountingThousand: '一二三四五六七八九十',
};

/** Damaged files can contain numbers whose letters or Roman digits would fill the memory. */
const MAX_FORMATTED = 3_999;

const ROMAN: readonly (readonly [value: number, letters: string])[] = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
];

export function formatListNumber(value: number, format: string): string {
  const digits = String(value);
  if (format === 'none') return '';
  if (value < 1 || value > MAX_FORMATTED) return digits;
  if (format === 'decimalZero') return digits.padStart(2, '0');
  if (format === 'numberInDash') return `- ${digits} -`;
  if (format === 'upperRoman') return romanNumber(value);
  if (format === 'lowerRoman') return romanNumber(value).toLowerCase();
  const letters = LETTERS[format];
  if (letters) return (letters[(value - 1) % letters.length] ?? '').repeat(Math.ceil(value / letters.length));
  const signs = DIGITS[format];
  if (signs) return digits.replace(/\d/g, (digit) => signs[Number(digit)] ?? digit);
  const words = WORDS[format];
  if (words && value < 100) {
    const [tens, ones] = [Math.floor(value / 10), value % 10];
    return `${words[tens > 1 ? tens - 1 : -1] ?? ''}${tens > 0 ? words[9] : ''}${words[ones - 1] ?? ''}`;
  }
  return SIGNS[format]?.[value - 1] ?? digits;
}

function romanNumber(value: number): string {
  let rest = value;
  let text = '';
  for (const [unit, letters] of ROMAN) {
    text += letters.repeat(Math.floor(rest / unit));
    rest %= unit;
  }
  return text;
}
