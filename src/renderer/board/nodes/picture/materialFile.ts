import type { BoardNode, Size } from '../../../../shared/board/model.ts';
import { type MaterialSize, savedMaterialSize } from '../../../../shared/library/materialSize.ts';
import { pictureOf } from './pictureOf.ts';

/** A file from the library. If it is the picture of a material, the board also stores the real size that it shows. */
export class MaterialFile extends File {
  readonly materialSize: MaterialSize;

  constructor(content: BlobPart, name: string, type: string, materialSize: MaterialSize) {
    super([content], name, { type });
    this.materialSize = materialSize;
  }
}

/** Returns the real size of a material as the board shows it, which may be rotated. */
export function shownMaterialSize(node: BoardNode): MaterialSize {
  const saved = savedMaterialSize(node.data);
  const { sizeWidthMm, sizeHeightMm } = saved;
  return pictureOf(node).turns % 2 ? { ...saved, sizeWidthMm: sizeHeightMm, sizeHeightMm: sizeWidthMm } : saved;
}

/** Returns the fields that change when the stored image is cropped. `part` is the remaining share of its width and height. */
export function croppedMaterialSize(node: BoardNode, part: Size): Partial<MaterialSize> {
  const { sizeWidthMm, sizeHeightMm, sizeBasis } = savedMaterialSize(node.data);
  // The size of a single tile stays the same.
  if (!sizeWidthMm || !sizeHeightMm || sizeBasis !== 'texture_repeat') return {};
  const scaled = (length: number, share: number) => Math.max(1, Math.round(length * share));
  return { sizeWidthMm: scaled(sizeWidthMm, part.width), sizeHeightMm: scaled(sizeHeightMm, part.height) };
}
