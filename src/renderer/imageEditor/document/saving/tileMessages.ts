import type { StoredTile } from '../../../../shared/imageEditor/imageDocument.ts';

export interface CutTile extends Pick<StoredTile, 'col' | 'row'> {
  width: number;
  height: number;
  /** The pixels as RGBA. An `ImageData` object would be copied, even if its buffer is transferred. */
  pixels: Uint8ClampedArray<ArrayBuffer>;
}

export interface EncodedTile extends StoredTile {
  /** The PNG file, or null if the same pixels are already stored. */
  bytes: Uint8Array | null;
}

export type TileTasks = {
  /** `known` maps the SHA-256 of stored pixels to their asset id. */
  encode: {
    argument: { tiles: readonly CutTile[]; known: ReadonlyMap<string, string> };
    answer: readonly EncodedTile[];
  };
};
