import { finiteNumberOf, recordOf, textOf } from '../records/looseValues.ts';
import type { LibraryItem } from './libraryRecords.ts';
import type { OnlineLibraryListItem } from './online/onlineRecords.ts';

/** The real size that the picture of a material shows. */
export type MaterialSize = Pick<OnlineLibraryListItem, 'sizeWidthMm' | 'sizeHeightMm' | 'sizeBasis'>;

/** Returns the size that a material of the online library had when it was saved among the user's own items. */
export function savedMaterialSize({ nodeData }: Pick<LibraryItem, 'nodeData'>): MaterialSize {
  const { sizeWidthMm, sizeHeightMm, sizeBasis } = recordOf(nodeData);
  return {
    sizeWidthMm: finiteNumberOf(sizeWidthMm) ?? null,
    sizeHeightMm: finiteNumberOf(sizeHeightMm) ?? null,
    sizeBasis: textOf(sizeBasis),
  };
}
