import type { StoredTile } from '../../../../shared/imageEditor/imageDocument.ts';

export interface CutTile extends Pick<StoredTile, 'col' | 'row'> {
  image: ImageData;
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
  png: { argument: ImageBitmap; answer: Uint8Array };
};
