import type { Size } from '../../../shared/board/model.ts';

/** "3,000 × 2,000" */
export function sizeText({ width, height }: Size): string {
  return `${width.toLocaleString()} × ${height.toLocaleString()}`;
}
