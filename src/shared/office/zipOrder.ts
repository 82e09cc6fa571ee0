import { scanZipCentralDirectory, zipDirectoryOf } from './zipArchive.ts';

const DIRECTORY_HEADER_BYTES = 46;

/**
 * Moves files to the start of a ZIP archive, in the given order. All files keep their compressed bytes. Throws a
 * `ZipErrorCode` if the archive is damaged.
 */
export function moveZipFilesToFront(bytes: Uint8Array, names: readonly string[]): Uint8Array<ArrayBuffer> {
  // Checks every header that is read below.
  scanZipCentralDirectory(bytes);
  const directory = zipDirectoryOf(bytes);
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const records: { name: string; start: number; offsetField: number }[] = [];
  for (let at = directory.offset; records.length < directory.count; ) {
    const nameEnd = at + DIRECTORY_HEADER_BYTES + view.getUint16(at + 28, true);
    const name = new TextDecoder().decode(bytes.subarray(at + DIRECTORY_HEADER_BYTES, nameEnd));
    records.push({ name, start: view.getUint32(at + 42, true), offsetField: at + 42 });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }

  const starts = [...records.map(({ start }) => start), directory.offset].sort((a, b) => a - b);
  const rank = ({ name }: { name: string }) => (names.includes(name) ? names.indexOf(name) : names.length);
  const moved = bytes.slice();
  const movedView = new DataView(moved.buffer);
  let at = starts[0] ?? 0;
  for (const record of records.sort((a, b) => rank(a) - rank(b) || a.start - b.start)) {
    // A record ends where the next one starts, because its length can be written behind its data.
    const end = starts.find((start) => start > record.start) ?? directory.offset;
    moved.set(bytes.subarray(record.start, end), at);
    movedView.setUint32(record.offsetField, at, true);
    at += end - record.start;
  }
  return moved;
}
