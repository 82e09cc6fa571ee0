/** Finds the metadata in photos. Keeps what browsers need to show them: the color profile and the orientation. */
import { crc32 } from 'node:zlib';
import type { ByteReader, Mask } from './metadataMasks.ts';

const PNG_SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
const SHOWN_PNG_CHUNK =
  /^(IHDR|PLTE|IDAT|IEND|tRNS|gAMA|cHRM|sRGB|iCCP|cICP|mDC[Vv]|cLL[Ii]|sBIT|bKGD|pHYs|acTL|fcTL|fdAT)$/;
const SHOWN_WEBP_CHUNK = /^(VP8[ LX]|ALPH|ANIM|ANMF|ICCP)$/;
/**
 * Tested against the marker byte followed by the first 14 bytes of content, so 0xe2 and 0xee
 * segments stay only if they begin with these names.
 */
const SHOWN_JPEG_SEGMENT = /^(\xe0|\xe2ICC_PROFILE|\xeeAdobe)/;
const EXIF_PREFIX = Buffer.from('Exif\0\0', 'latin1');
const ORIENTATION = 0x0112;

/**
 * Chooses the format by the first 12 bytes, since "WEBP" stands at bytes 8 to 11. Shorter files
 * and other formats yield no masks.
 */
export async function* imageMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  const signature = await file.read(0, 12);
  if (signature.length < 12) return;
  if (signature.readUInt16BE(0) === 0xffd8) yield* jpegMetadataIn(file);
  else if (signature.subarray(0, 8).equals(PNG_SIGNATURE)) yield* pngMetadataIn(file);
  else if (/^RIFF.{4}WEBP$/s.test(signature.toString('latin1'))) yield* webpMetadataIn(file);
}

async function* jpegMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  for (let position = 2; ; ) {
    const header = await file.read(position, 18);
    const marker = header[1] ?? 0;
    // Phones append other images and even videos, each with its own metadata.
    if (marker === 0xd9) yield { start: position + 2, end: file.size };
    if (header.length < 4 || marker === 0xd9) return;
    // The length counts its own two bytes: a segment at 2 with length 16 has its content from 6 to
    // 20.
    const end = position + 2 + header.readUInt16BE(2);
    const isMetadata = (marker >= 0xe0 && marker <= 0xef) || marker === 0xfe;
    const name = header.toString('latin1', 1, 2) + header.toString('latin1', 4);
    if (isMetadata && !SHOWN_JPEG_SEGMENT.test(name)) {
      const isExif = header.subarray(4, 10).equals(EXIF_PREFIX);
      // The marker and the length stay, so the segments after this one are still found.
      const start = position + 4;
      const content = isExif ? Buffer.concat([EXIF_PREFIX, await orientationIn(file, start, end)]) : undefined;
      yield { start, end, ...(content && { content }) };
    }
    position = await nextMarker(file, end);
  }
}

/** Skips the compressed image data, which follows some of the segments. */
async function nextMarker(file: ByteReader, start: number): Promise<number> {
  for (let position = start; ; ) {
    const data = await file.read(position, 64 * 1024);
    if (data.length < 2) return file.size;
    let found = data.indexOf(0xff);
    for (; found >= 0 && found < data.length - 1; found = data.indexOf(0xff, found + 1)) {
      const next = data[found + 1] ?? 0;
      // In image data, 0xff is followed by 0, and 0xd0 to 0xd7 are restart markers within it. A
      // second 0xff is only filling before a marker.
      const isData = next === 0 || next === 0xff || (next >= 0xd0 && next <= 0xd7);
      if (!isData) return position + found;
    }
    // If the last byte read is 0xff, the next read begins with it, so that a marker across both
    // reads is found.
    position += found < 0 ? data.length : found;
  }
}

/**
 * Replaces a chunk by one of the same size, because its length field stays. For 20 bytes of data,
 * the mask has 28: name, data and checksum.
 */
async function* pngMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  for (let position = PNG_SIGNATURE.length; ; ) {
    const header = await file.read(position, 8);
    if (header.length < 8) return;
    const type = header.toString('latin1', 4);
    const [start, end] = [position + 8, position + 8 + header.readUInt32BE(0)];
    if (end + 4 > file.size) return;
    if (!SHOWN_PNG_CHUNK.test(type)) {
      // Browsers ignore unknown chunks with a lower-case name, if their checksum is right.
      const name = Buffer.from(type === 'eXIf' ? type : 'voId');
      const data = Buffer.alloc(end - start);
      if (type === 'eXIf') (await orientationIn(file, start, end)).copy(data);
      const checksum = Buffer.alloc(4);
      // The checksum covers the name and then the data, but not the length.
      checksum.writeUInt32BE(crc32(data, crc32(name)));
      yield { start: start - 4, end: end + 4, content: Buffer.concat([name, data, checksum]) };
    }
    position = end + 4;
    if (type === 'IEND') yield { start: position, end: file.size };
    if (type === 'IEND') return;
  }
}

/**
 * Masks only the content of chunks, so their names and sizes still lead to the next one. Whatever
 * follows the size given in the RIFF header is masked too.
 */
async function* webpMetadataIn(file: ByteReader): AsyncGenerator<Mask> {
  const fileEnd = 8 + (await file.read(4, 4)).readUInt32LE(0);
  for (let position = 12; position < fileEnd; ) {
    const header = await file.read(position, 8);
    if (header.length < 8) return;
    const type = header.toString('latin1', 0, 4);
    const [start, end] = [position + 8, position + 8 + header.readUInt32LE(4)];
    if (type === 'EXIF') yield { start, end, content: await orientationIn(file, start, end) };
    else if (!SHOWN_WEBP_CHUNK.test(type)) yield { start, end };
    // Chunks begin at even positions: after one that ends at 25, the next begins at 26.
    position = end + (end % 2);
  }
  yield { start: fileEnd, end: file.size };
}

/** Returns EXIF data that contains only the orientation. It is never longer than the original data. */
async function orientationIn(file: ByteReader, start: number, end: number): Promise<Buffer> {
  const data = await file.read(start, end - start);
  const exif = data.subarray(data.subarray(0, 6).equals(EXIF_PREFIX) ? 6 : 0);
  const isLittle = exif.toString('latin1', 0, 2) === 'II';
  // Positions outside of the data read as 0, so cut-off data doesn't throw.
  const numberAt = (position: number, bytes: 2 | 4) =>
    position + bytes > exif.length ? 0 : isLittle ? exif.readUIntLE(position, bytes) : exif.readUIntBE(position, bytes);
  const directory = numberAt(4, 4);
  // Entries have 12 bytes after a count of 2: a directory at 8 has them at 10, 22 and so on.
  const entries = Array.from({ length: numberAt(directory, 2) }, (_, index) => directory + 2 + 12 * index);
  const entry = entries.find((position) => numberAt(position, 2) === ORIENTATION);
  // The value follows the tag, type and count, which take 8 bytes. Without an entry, 1 means
  // upright.
  const orientation = entry === undefined ? 1 : numberAt(entry + 8, 2);
  // A directory with one entry of the type "short", which begins after the header of 8 bytes.
  const fields = [0x4d4d, 0x002a, 0, 8, 1, ORIENTATION, 3, 0, 1, orientation, 0, 0, 0];
  // Writes 13 big-endian numbers, 26 bytes, whatever the byte order of the original; "MM" at the
  // start says so.
  return Buffer.from(fields.flatMap((field) => [field >> 8, field & 0xff])).subarray(0, exif.length);
}
