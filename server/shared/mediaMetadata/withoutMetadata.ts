import { findMetadata } from './findMetadata.ts';
import { hideMetadataIn } from './metadataMasks.ts';

/** The last byte is included. */
export interface ByteRange {
  start: number;
  end: number;
}

/** Returns a photo or video without its private metadata. `stream` reads the stored file, or a part of it. */
export async function* withoutMetadata(
  size: number,
  stream: (range?: ByteRange) => AsyncIterable<Uint8Array>,
): AsyncGenerator<Uint8Array> {
  const read = async (start: number, length: number) =>
    Buffer.concat(await Array.fromAsync(stream({ start, end: start + length - 1 })));
  yield* hideMetadataIn(stream(), await findMetadata({ size, read }));
}
