/** Column widths of a table in the units of a file format, as far as the page has room for them. */
export interface TableRoom {
  unitsPerPixel: number;
  textWidth: number;
  /** Of a column whose width nobody gave. */
  minOpenWidth: number;
  /** Of a column in a table that had to shrink. */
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
