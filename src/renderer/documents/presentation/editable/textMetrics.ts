/** Estimates text widths without fonts, so that slides can be converted in a worker or in Node. */

/** In multiples of the font size. */
const WIDE = 1;
const WIDTHS: readonly (readonly [RegExp, number])[] = [
  [/[\u1100-\u11ff\u2e80-\u9fff\ua960-\ua97f\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60]/, WIDE],
  [/[ \u00a0.,:;'|!iljtfrI()[\]]/, 0.3],
  [/[mwMW@%]/, 0.85],
  [/[A-Z&]/, 0.65],
];
const USUAL = 0.52;

export function estimateTextWidth(text: string, fontSize: number): number {
  let width = 0;
  for (const character of text) width += WIDTHS.find(([characters]) => characters.test(character))?.[1] ?? USUAL;
  return width * fontSize;
}

/** The number of lines after word wrapping. */
export function estimateLineCount(text: string, fontSize: number, width: number): number {
  let count = 0;
  for (const line of text.split('\n')) {
    let used = 0;
    count++;
    for (const word of line.split(/(?<=\s)/)) {
      const length = estimateTextWidth(word, fontSize);
      if (used > 0 && used + length > width) {
        count++;
        used = 0;
      }
      // A word that is longer than a line is broken as well.
      count += Math.max(0, Math.ceil(length / width) - 1);
      used += length;
    }
  }
  return count;
}
