/** The font size of a page, in pixels. */
const FONT_SIZE = 15;
const NARROW = /[ .,:;'!|()[\]ijlIt]/;

/** Estimates the width of a text on a page, in pixels. A worker can't measure it. */
export function widthOfText(text: string): number {
  const widths = [...text].map((letter) => (NARROW.test(letter) ? 0.33 : letter < '\u0100' ? 0.63 : 0.92));
  return FONT_SIZE * widths.reduce((sum, width) => sum + width, 0);
}
