/** Opens the files of a publication: local files, which must still have the hashed content, and the tour itself. */
import type { FileHandle } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { hideMetadata, type Mask } from '../../../../../server/shared/mediaMetadata/metadataMasks.ts';
import { SLICE_BYTES, streamOf } from '../../../utils/byteSlices.ts';
import { assertCurrentVrAccountFence } from '../account/vrAccountScope.ts';
import { type FileIdentity, openSameFile, sameFileIdentity } from '../assets/fileIdentity.ts';

export interface FileSource extends FileIdentity {
  readonly kind: 'file';
  readonly sourcePath: string;
  /** The private metadata, which is not published. */
  readonly masks: readonly Mask[];
}

export interface BufferSource {
  readonly kind: 'buffer';
  readonly buffer: Uint8Array;
  readonly size: number;
}

export type VrPublishPackageSource = FileSource | BufferSource;

export interface OpenedSource {
  body: ReadableStream<Uint8Array>;
  /** Returns whether the file is still the one that was opened. Call this after the transfer. */
  isUnchanged(): Promise<boolean>;
  close(): Promise<void>;
}

/** `onPiece` is called with every chunk that is sent. */
export async function openSource(
  source: VrPublishPackageSource,
  changed: () => Error,
  onPiece: (piece: Uint8Array) => void = () => {},
): Promise<OpenedSource> {
  if (source.kind === 'buffer') {
    if (source.buffer.length !== source.size) throw changed();
    onPiece(source.buffer);
    return { body: streamOf(source.buffer), isUnchanged: async () => true, close: async () => {} };
  }
  const handle = await openSameFile(source.sourcePath, source, changed);
  const pieces = Readable.from(readPieces(handle, source.masks, onPiece), {
    objectMode: false,
    highWaterMark: SLICE_BYTES,
  });
  return {
    body: Readable.toWeb(pieces) as ReadableStream<Uint8Array>,
    isUnchanged: async () => sameFileIdentity(await handle.stat(), source),
    async close() {
      pieces.on('error', () => {}).destroy();
      await handle.close().catch(() => {}); // Ignore errors: everything was read, or the transfer was canceled.
    },
  };
}

/** The stream fails with "vr_account_changed" at the first chunk after an account change. */
async function* readPieces(
  handle: FileHandle,
  masks: readonly Mask[],
  onPiece: (piece: Uint8Array) => void,
): AsyncGenerator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(SLICE_BYTES);
  for (let position = 0; ; ) {
    assertCurrentVrAccountFence();
    const { bytesRead } = await handle.read(buffer, 0, buffer.length, position);
    if (bytesRead === 0) return;
    const piece = Uint8Array.from(buffer.subarray(0, bytesRead));
    hideMetadata(piece, position, masks);
    position += bytesRead;
    onPiece(piece);
    yield piece;
  }
}
