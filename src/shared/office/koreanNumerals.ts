/** Writes amounts in words, for the number formats [DBNum1] to [DBNum4] of Korean spreadsheets. */

/** The digits, and the units for 10, 100, 1,000, 10,000, 10^8 and 10^12. */
export const KOREAN_NUMERALS = {
  1: [...'零一二三四五六七八九十百千万億兆'],
  /** These are hard to forge. */
  2: [...'零壹貳參四伍六七八九拾百阡萬億兆'],
  3: [...'０１２３４５６７８９십백천만억조'],
  4: [...'영일이삼사오육칠팔구십백천만억조'],
} as const;

const MOST_DIGITS = 16;

/** Changes the amount in a formatted text if the format asks for it: "일금 1,200원정" becomes "일금 일천이백원정". */
export function withKoreanNumerals(text: string, format: string): string {
  const [, kind] = /\[DBNum([1-4])\]/i.exec(format) ?? [];
  if (!kind) return text;
  const numerals = KOREAN_NUMERALS[Number(kind) as keyof typeof KOREAN_NUMERALS];
  return text.replace(/(\d[\d,]*)(\.\d+)?/g, (number, whole: string, decimals = '') => {
    const digits = whole.replaceAll(',', '');
    if (digits.length > MOST_DIGITS) return number;
    return inWords(digits, numerals) + decimals.replace(/\d/g, (digit: string) => numerals[Number(digit)]);
  });
}

/** Unlike in speech, 1,200 begins with "일", so that nobody can write another digit before it. */
function inWords(digits: string, numerals: readonly string[]): string {
  const unit = (power: number) => (power > 0 ? numerals[9 + power] : '');
  const groups = digits.padStart(MOST_DIGITS, '0').match(/\d{4}/g) ?? [];
  const words = groups.map((group, index) => {
    const thousands = [...group].map((digit, place) =>
      digit === '0' ? '' : `${numerals[Number(digit)]}${unit(3 - place)}`,
    );
    return Number(group) > 0 ? `${thousands.join('')}${index < 3 ? unit(6 - index) : ''}` : '';
  });
  return words.join('') || (numerals[0] ?? '');
}
