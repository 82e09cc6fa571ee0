/** How large files are split into parts for the upload. The server and the program use the same rules. */
export const PART_BYTES = 8_388_608;
/** The limit for the WebP preview image of a photo. */
export const PREVIEW_MAX_BYTES = 131_072;

export interface FilePart {
  partNumber: number;
  /** The range includes both its first and last byte. */
  start: number;
  end: number;
  sizeBytes: number;
}

export function partCount(sizeBytes: number): number {
  return Math.ceil(sizeBytes / PART_BYTES);
}

/** Part numbers start at 1. Returns null if the file doesn't have this part. */
export function partOf(sizeBytes: number, partNumber: number): FilePart | null {
  if (!Number.isInteger(partNumber) || partNumber < 1 || partNumber > partCount(sizeBytes)) return null;
  const start = (partNumber - 1) * PART_BYTES;
  const end = Math.min(sizeBytes, start + PART_BYTES) - 1;
  return { partNumber, start, end, sizeBytes: end - start + 1 };
}

/** Returns whether the bytes are a WebP image within the size limit for previews. */
export function isCardPicture(bytes: Uint8Array): boolean {
  const text = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to));
  return bytes.length >= 12 && bytes.length <= PREVIEW_MAX_BYTES && text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP';
}
