/** Lets other programs print documents with the size of a sheet of paper on exactly this sheet. */
import type { Size } from '../../../shared/board/model.ts';

export const PRINT_DPI = 300;
export const PAPERS = { a4: { width: 3508, height: 2480 }, a3: { width: 4961, height: 3508 } } as const;

const PNG_HEADER_LENGTH = 33;
/** A complete `pHYs` chunk with 11811 pixels per meter, which are 300 dpi. */
const PNG_RESOLUTION = Uint8Array.of(
  ...[0, 0, 0, 9, 112, 72, 89, 115],
  ...[0, 0, 46, 35, 0, 0, 46, 35, 1],
  ...[120, 165, 63, 118],
);
/** The position in a JPEG file: the unit (1 for inches), followed by both densities. */
const JPEG_UNIT = 13;

export function isPaper({ width, height }: Size): boolean {
  const [long, short] = [Math.max(width, height), Math.min(width, height)];
  return Object.values(PAPERS).some((paper) => paper.width === long && paper.height === short);
}

/** Writes the resolution into a file that a canvas has created. */
export function withPrintResolution(file: Blob): Blob {
  const { type } = file;
  if (type === 'image/png') {
    return new Blob([file.slice(0, PNG_HEADER_LENGTH), PNG_RESOLUTION, file.slice(PNG_HEADER_LENGTH)], { type });
  }
  const density = [PRINT_DPI >> 8, PRINT_DPI & 255];
  const resolution = Uint8Array.of(1, ...density, ...density);
  return new Blob([file.slice(0, JPEG_UNIT), resolution, file.slice(JPEG_UNIT + resolution.length)], { type });
}
