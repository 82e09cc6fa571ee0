import type { Size } from '../../../shared/board/model.ts';

/** Returns a text such as "3,000 × 2,000". */
export function sizeText({ width, height }: Size): string {
  return `${width.toLocaleString()} × ${height.toLocaleString()}`;
}
