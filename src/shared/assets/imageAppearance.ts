/**
 * Finds images that browsers can't show, or show differently from the image library. They are converted once, before
 * they are stored. Otherwise an image would change with the zoom, because boards show both the file and scaled copies
 * of it.
 */

/** Returns the bytes from `start` to `end`, or fewer at the end of the file. */
type ReadBytes = (start: number, end: number) => Uint8Array | Promise<Uint8Array>;

/** "II" or "MM" for the byte order, followed by 42. */
const TIFF_STARTS = [0x49492a00, 0x4d4d002a];
const BIG_ENDIAN = 0x4d4d;
const LITTLE_ENDIAN = 0x4949;
/** An icon starts with two zeros and its kind, a bitmap with "BM", its size and four zeros. */
const ICON_START = 0x00000100;
const BITMAP_START = 0x424d;
const PNG_START = 0x89504e47;
const JPEG_START = 0xffd8ff;
/** The letters "IEND". */
const PNG_END = [0x49, 0x45, 0x4e, 0x44];
const JPEG_END = [0xff, 0xd9];
const JPEG_IMAGE_DATA = 0xda;
const TAIL_BYTES = 64 * 1024;
const EXIF_FLAG = 0x08;
const ANIMATION_FLAG = 0x02;
const ORIENTATION_TAG = 0x0112;
const UPRIGHT = 1;
/** A JPEG file has few segments before its size. The limit ends the search in damaged files. */
const MAX_SEGMENTS = 1000;

/**
 * Returns whether the file is a TIFF image, an icon, a bitmap, a CMYK photo, or a WebP image with an orientation, which
 * browsers ignore. Only browsers can read icons and bitmaps, but not the image library and the AI providers.
 */
export async function hasUnstableAppearance(read: ReadBytes): Promise<boolean> {
  const head = viewOf(await read(0, 30));
  if (head.byteLength < 30) return false;
  if (TIFF_STARTS.includes(head.getUint32(0))) return true;
  if (head.getUint32(0) === ICON_START || (head.getUint16(0) === BITMAP_START && head.getUint32(6) === 0)) return true;
  if (head.getUint16(0) === 0xffd8) return (await countJpegChannels(read)) === 4;
  const isExtendedWebp = textAt(head, 0) === 'RIFF' && textAt(head, 8) === 'WEBP' && textAt(head, 12) === 'VP8X';
  if (!isExtendedWebp) return false;
  const flags = head.getUint8(20);
  // A conversion would keep only the first frame of an animation. Boards never show scaled copies of animations.
  if (!(flags & EXIF_FLAG) || flags & ANIMATION_FLAG) return false;
  return (await readWebpOrientation(read)) > UPRIGHT;
}

/**
 * Also returns true for SVG files and for truncated files: browsers show them, but slides and the AI providers reject
 * them.
 */
export async function hasBlobUnstableAppearance(file: Blob): Promise<boolean> {
  const read = async (start: number, end: number) => new Uint8Array(await file.slice(start, end).arrayBuffer());
  return (await isSvg(read)) || (await hasUnstableAppearance(read)) || (await isTruncated(read, file.size));
}

/**
 * Drawing programs put comments and a DOCTYPE of any length before the `<svg>` element. No other image format starts
 * with "<".
 */
async function isSvg(read: ReadBytes): Promise<boolean> {
  return new TextDecoder()
    .decode(await read(0, 30))
    .trimStart()
    .startsWith('<');
}

/** Checks PNG and JPEG files. */
async function isTruncated(read: ReadBytes, size: number): Promise<boolean> {
  const head = await read(0, 4);
  if (head.length < 4) return false;
  const start = viewOf(head).getUint32(0);
  const end = start === PNG_START ? PNG_END : start >>> 8 === JPEG_START ? JPEG_END : null;
  // Some programs add data after the end marker, so it needn't be at the very end.
  if (!end || includesBytes(await read(Math.max(0, size - TAIL_BYTES), size), end)) return false;
  if (end === PNG_END) return true;
  // Phones add a whole video to some photos. Begin after the header, because it can contain a complete preview.
  const image = await findJpegSegment(read, (marker) => marker === JPEG_IMAGE_DATA);
  return !image || !includesBytes(await read(image.offset, size), end);
}

function includesBytes(bytes: Uint8Array, wanted: readonly number[]): boolean {
  const [first = 0] = wanted;
  for (let offset = bytes.indexOf(first); offset !== -1; offset = bytes.indexOf(first, offset + 1)) {
    if (wanted.every((byte, index) => bytes[offset + index] === byte)) return true;
  }
  return false;
}

async function countJpegChannels(read: ReadBytes): Promise<number> {
  // The segments C0 to CF contain the size, except for the three that contain tables.
  const isSize = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
  return (await findJpegSegment(read, isSize))?.segment.getUint8(9) ?? 0;
}

async function findJpegSegment(
  read: ReadBytes,
  isWanted: (marker: number) => boolean,
): Promise<{ offset: number; segment: DataView } | null> {
  let offset = 2;
  for (let count = 0; count < MAX_SEGMENTS; count += 1) {
    const segment = viewOf(await read(offset, offset + 10));
    if (segment.byteLength < 10 || segment.getUint8(0) !== 0xff) return null;
    const marker = segment.getUint8(1);
    if (isWanted(marker)) return { offset, segment };
    // Any number of FF bytes can stand before a marker.
    offset += marker === 0xff ? 1 : 2 + segment.getUint16(2);
  }
  return null;
}

async function readWebpOrientation(read: ReadBytes): Promise<number> {
  let offset = 12;
  for (let count = 0; count < MAX_SEGMENTS; count += 1) {
    const chunk = viewOf(await read(offset, offset + 8));
    if (chunk.byteLength < 8) return UPRIGHT;
    const size = chunk.getUint32(4, true);
    if (textAt(chunk, 0) === 'EXIF') return readExifOrientation(viewOf(await read(offset + 8, offset + 8 + size)));
    offset += 8 + size + (size % 2);
  }
  return UPRIGHT;
}

function readExifOrientation(exif: DataView): number {
  // Some programs put the prefix of JPEG files before the data.
  const start = exif.byteLength > 6 && textAt(exif, 0) === 'Exif' ? 6 : 0;
  const tiff = new Uint8Array(exif.buffer, exif.byteOffset + start, exif.byteLength - start);
  return readTiffNumber(tiff, ORIENTATION_TAG) ?? UPRIGHT;
}

/** Returns the first 16-bit value of a tag of a TIFF file or EXIF data, or null. */
export function readTiffNumber(bytes: Uint8Array, tag: number): number | null {
  const tiff = viewOf(bytes);
  if (tiff.byteLength < 8 || ![BIG_ENDIAN, LITTLE_ENDIAN].includes(tiff.getUint16(0))) return null;
  const isLittleEndian = tiff.getUint16(0) === LITTLE_ENDIAN;
  const directory = tiff.getUint32(4, isLittleEndian);
  if (directory + 2 > tiff.byteLength) return null;
  const count = tiff.getUint16(directory, isLittleEndian);
  for (let entry = directory + 2; entry < directory + 2 + count * 12 && entry + 12 <= tiff.byteLength; entry += 12) {
    if (tiff.getUint16(entry, isLittleEndian) === tag) return tiff.getUint16(entry + 8, isLittleEndian);
  }
  return null;
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

function textAt(view: DataView, offset: number): string {
  return String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)));
}
