/** The column widths of a table in the unit of a file format, shrunk to fit the page. */
import type { FlowRun } from './pageFlow.ts';

/** The page editor shows columns without a width at least this wide. With less room, amounts would break. */
const MIN_OPEN_PIXELS = 120;

export interface TableRoom {
  unitsPerPixel: number;
  textWidth: number;
  /** Minimum for columns in a table that had to shrink. */
  minShrunkWidth: number;
}

export function tableColumnWidths(pixels: readonly (number | null)[], room: TableRoom, zoom?: number): number[] {
  const widths = wantedWidths(pixels, room);
  const scale = tableScale(pixels, room, zoom);
  return scale === 1 ? widths : widths.map((width) => Math.max(room.minShrunkWidth, Math.floor(width * scale)));
}

/**
 * Returns how much a table shrinks to get the size that the user has chosen, and to fit the page. Its text must shrink,
 * too, because amounts would break.
 */
export function tableScale(pixels: readonly (number | null)[], room: TableRoom, zoom = 1): number {
  return Math.min(zoom, room.textWidth / (sumOf(wantedWidths(pixels, room)) || 1));
}

/**
 * In a table cell, pictures shrink with the table. Word and Hangul would cut off a picture that is wider than its cell.
 * `cellWidth` is in pixels.
 */
export function fitPicturesInCell(runs: readonly FlowRun[], scale: number, cellWidth: number): FlowRun[] {
  return runs.map((run) => {
    if (!run.picture) return run;
    const { picture, width } = run.picture;
    const shown = (width > 0 ? width : picture.width) * scale;
    return { ...run, picture: { picture, width: Math.min(shown, Math.max(1, cellWidth)) } };
  });
}

function wantedWidths(pixels: readonly (number | null)[], { unitsPerPixel, textWidth }: TableRoom): number[] {
  const given = pixels.map((width) => (width === null ? null : Math.round(width * unitsPerPixel)));
  const openCount = given.filter((width) => width === null).length;
  const open = Math.max(MIN_OPEN_PIXELS * unitsPerPixel, Math.floor((textWidth - sumOf(given)) / openCount));
  return given.map((width) => width ?? open);
}

export function sumOf(widths: readonly (number | null)[]): number {
  return widths.reduce<number>((sum, width) => sum + (width ?? 0), 0);
}
