import { finiteNumberOf, recordOf, textOf } from '../records/looseValues.ts';
import type { OnlineLibraryListItem } from './online/onlineRecords.ts';

/** The real size that the picture of a material shows. */
export type MaterialSize = Pick<OnlineLibraryListItem, 'sizeWidthMm' | 'sizeHeightMm' | 'sizeBasis'>;

/**
 * Returns the size that a material of the online library had when it was saved. It is stored in the `nodeData` of the user's
 * own items and in the data of board nodes.
 */
export function savedMaterialSize(data: unknown): MaterialSize {
  const { sizeWidthMm, sizeHeightMm, sizeBasis } = recordOf(data);
  return {
    sizeWidthMm: finiteNumberOf(sizeWidthMm) ?? null,
    sizeHeightMm: finiteNumberOf(sizeHeightMm) ?? null,
    sizeBasis: textOf(sizeBasis),
  };
}
