/** Returns the column widths of a table in the unit of a file format, shrunk to fit the page. */
export interface TableRoom {
  unitsPerPixel: number;
  textWidth: number;
  /** Minimum for columns without a width. */
  minOpenWidth: number;
  /** Minimum for columns in a table that had to shrink. */
  minShrunkWidth: number;
}

export function tableColumnWidths(
  pixels: readonly (number | null)[],
  { unitsPerPixel, textWidth, minOpenWidth, minShrunkWidth }: TableRoom,
): number[] {
  const given = pixels.map((width) => (width === null ? null : Math.round(width * unitsPerPixel)));
  const openCount = given.filter((width) => width === null).length;
  const open = Math.max(minOpenWidth, Math.floor((textWidth - sumOf(given)) / openCount));
  const widths = given.map((width) => width ?? open);
  const total = sumOf(widths);
  if (total <= textWidth) return widths;
  return widths.map((width) => Math.max(minShrunkWidth, Math.floor((width * textWidth) / total)));
}

export function sumOf(widths: readonly (number | null)[]): number {
  return widths.reduce<number>((sum, width) => sum + (width ?? 0), 0);
}
