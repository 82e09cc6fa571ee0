/** How a large file is cut for its upload. The server and the program count the same parts. */
export const PART_BYTES = 8_388_608;
/** Decimal, so a little less than 2 GiB. */
export const MAX_LIBRARY_FILE_BYTES = 2_000_000_000;
/** Of a WebP picture for the card of a photo. */
export const PREVIEW_MAX_BYTES = 131_072;

export interface FilePart {
  partNumber: number;
  /** The first byte and the last, both sent. */
  start: number;
  end: number;
  sizeBytes: number;
}

export function partCount(sizeBytes: number): number {
  return Math.ceil(sizeBytes / PART_BYTES);
}

/** Parts are counted from 1. Null for one that the file does not have. */
export function partOf(sizeBytes: number, partNumber: number): FilePart | null {
  if (!Number.isInteger(partNumber) || partNumber < 1 || partNumber > partCount(sizeBytes)) return null;
  const start = (partNumber - 1) * PART_BYTES;
  const end = Math.min(sizeBytes, start + PART_BYTES) - 1;
  return { partNumber, start, end, sizeBytes: end - start + 1 };
}

/** Whether the bytes are a WebP picture that is small enough for a card. */
export function isCardPicture(bytes: Uint8Array): boolean {
  const text = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to));
  return bytes.length >= 12 && bytes.length <= PREVIEW_MAX_BYTES && text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP';
}
