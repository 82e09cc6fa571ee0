import type { StoredTile } from '../../../../shared/imageEditor/imageDocument.ts';

export interface CutTile extends Pick<StoredTile, 'col' | 'row'> {
  width: number;
  height: number;
  /** RGBA. An `ImageData` would be copied byte by byte, also if its buffer is transferred. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export interface EncodedTile extends StoredTile {
  /** PNG. Null if the same pixels are stored already. */
  bytes: Uint8Array | null;
}

export type TileTasks = {
  /** `known` has the asset ids of stored tiles by the SHA-256 of their pixels. */
  encode: {
    argument: { tiles: readonly CutTile[]; known: ReadonlyMap<string, string> };
    answer: readonly EncodedTile[];
  };
};
