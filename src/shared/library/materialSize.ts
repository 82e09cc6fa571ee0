import { finiteNumberOf, recordOf, textOf } from '../records/looseValues.ts';
import type { OnlineLibraryListItem } from './online/onlineRecords.ts';

/** The real size that the picture of a material shows. */
export interface MaterialSize extends Pick<OnlineLibraryListItem, 'sizeWidthMm' | 'sizeHeightMm' | 'sizeBasis'> {
  /** What the longer side of a cropped picture of tiles shows. In other pictures, the tiles can be counted. */
  longSideMm?: number;
}

/**
 * Returns the size that a material of the online library had when it was saved. It is stored in the `nodeData` of the user's
 * own items and in the data of board nodes.
 */
export function savedMaterialSize(data: unknown): MaterialSize {
  const { sizeWidthMm, sizeHeightMm, sizeBasis, longSideMm } = recordOf(data);
  const longSide = finiteNumberOf(longSideMm);
  return {
    sizeWidthMm: finiteNumberOf(sizeWidthMm) ?? null,
    sizeHeightMm: finiteNumberOf(sizeHeightMm) ?? null,
    sizeBasis: textOf(sizeBasis),
    ...(longSide && { longSideMm: longSide }),
  };
}
