/** The font size of a page, in pixels. */
const FONT_SIZE = 15;
/** The widest letters of each group, relative to the font size. The first group that matches counts. */
const LETTER_WIDTHS: readonly (readonly [RegExp, number])[] = [
  [/[ .,:;'!|()[\]ijlIt]/, 0.33],
  [/[%@MWmw]/, 0.92],
  [/[A-Z]/, 0.73],
  [/[\0-ÿ]/, 0.63],
  // Units such as "㎡" and "㎜".
  [/[㎀-㏟]/, 1.65],
];
const KOREAN_WIDTH = 0.92;

/** Estimates the width of a text on a page, in pixels. A worker can't measure it. */
export function widthOfText(text: string): number {
  const widths = [...text].map(
    (letter) => LETTER_WIDTHS.find(([letters]) => letters.test(letter))?.[1] ?? KOREAN_WIDTH,
  );
  return FONT_SIZE * widths.reduce((sum, width) => sum + width, 0);
}
