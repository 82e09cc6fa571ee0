/** Estimates font sizes in points for boxes in EMU. Each letter counts as 0.62 times the font size. */

const POINT = 12_700;
const LETTER = 0.62;
const LINE = 1.35;
const DEFAULT_MAXIMUM = 26;

/** Returns the font size at which the lines fill the height. */
export function smartArtLineSize(height: number, lineCount: number, maximum = DEFAULT_MAXIMUM): number {
  const size = ((height / POINT) * 0.82) / Math.max(lineCount, 1) / LINE;
  return Math.min(maximum, Math.max(8, size));
}

/** Returns the largest font size at which all words and wrapped lines fit into the box. */
export function fitSmartArtTextSize(
  height: number,
  width: number,
  texts: readonly string[],
  maximum = DEFAULT_MAXIMUM,
): number {
  const usableWidth = (width / POINT) * 0.92;
  const usableHeight = (height / POINT) * 0.9;
  const longestWord = Math.max(0, ...texts.flatMap((text) => text.split(/\s+/)).map((word) => word.length));
  let size = smartArtLineSize(height, texts.length, maximum);
  if (longestWord > 0) size = Math.min(size, usableWidth / (longestWord * LETTER));
  for (let attempt = 0; attempt < 3; attempt++) {
    const rows = texts.map((text) => Math.max(1, Math.ceil((text.length * LETTER * size) / usableWidth)));
    const needed = rows.reduce((sum, count) => sum + count, 0) * LINE * size;
    if (needed <= usableHeight) break;
    size *= Math.sqrt(usableHeight / needed);
  }
  return Math.max(6, size);
}
