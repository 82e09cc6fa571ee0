/** Reads only the start of a part, so that rendering a preview takes the same time for ten rows and for a million. */
import { Inflate } from 'fflate';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ZipEntry } from '../../../../../shared/office/zipArchive.ts';

const STORED = 0;
const DEFLATED = 8;
const PIECE_BYTES = 16 * 1024;

export function readPartStart(archive: Uint8Array, entry: ZipEntry, maxBytes: number): string {
  const data = archive.subarray(entry.dataStart, entry.dataStart + entry.compressedSize);
  if (entry.method === STORED) return new TextDecoder().decode(data.subarray(0, maxBytes));
  if (entry.method !== DEFLATED) throw codedError('office_unsupported_file');
  const pieces: Uint8Array[] = [];
  let length = 0;
  const inflate = new Inflate((piece) => {
    pieces.push(piece.slice());
    length += piece.length;
  });
  for (let at = 0; at < data.length && length < maxBytes; at += PIECE_BYTES)
    inflate.push(data.subarray(at, at + PIECE_BYTES), at + PIECE_BYTES >= data.length);
  return new TextDecoder().decode(Buffer.concat(pieces).subarray(0, maxBytes));
}
