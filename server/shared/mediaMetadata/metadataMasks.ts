/**
 * Hides metadata in a file without changing the positions of the other bytes. Videos and PDF files contain positions, which
 * would be wrong if bytes were removed.
 */

/** The bytes from `start` to `end` are replaced with `content` and then zeros. */
export interface Mask {
  readonly start: number;
  readonly end: number;
  readonly content?: Uint8Array;
}

export interface ByteReader {
  readonly size: number;
  /** Returns fewer bytes at the end of the file. */
  read(position: number, length: number): Promise<Buffer>;
}

/** Passes on the pieces of a whole file without the metadata. */
export async function* hideMetadataIn<Piece extends Uint8Array>(
  pieces: AsyncIterable<Piece>,
  masks: readonly Mask[],
): AsyncGenerator<Piece> {
  let position = 0;
  for await (const piece of pieces) {
    hideMetadata(piece, position, masks);
    position += piece.length;
    yield piece;
  }
}

/** Changes a part of the file that begins at `position`. */
export function hideMetadata(piece: Uint8Array, position: number, masks: readonly Mask[]): void {
  for (const { start, end, content } of masks) {
    if (start >= position + piece.length || end <= position) continue;
    // A `Buffer` throws an error if the end lies outside.
    piece.fill(0, Math.max(0, start - position), Math.min(end - position, piece.length));
    if (!content) continue;
    const shown = content.subarray(Math.max(0, position - start), Math.min(end, position + piece.length) - start);
    piece.set(shown, Math.max(0, start - position));
  }
}
