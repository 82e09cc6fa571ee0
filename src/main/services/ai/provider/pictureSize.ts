/** Reads the size of an image from the first bytes of its file, without decoding it. */
import type { Size } from '../../../../shared/board/model.ts';

export function readPictureSize(bytes: Uint8Array): Size | null {
  const view = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return readPngSize(view) ?? readJpegSize(view) ?? readWebpSize(view);
}

/** Also accepts a data URL. */
export function readBase64PictureSize(base64: unknown): Size | null {
  const text = typeof base64 === 'string' ? base64.slice(base64.lastIndexOf(',') + 1) : '';
  return text ? readPictureSize(Buffer.from(text, 'base64')) : null;
}

function sizeOf(width: number, height: number): Size | null {
  return width > 0 && height > 0 ? { width, height } : null;
}

function readPngSize(bytes: Buffer): Size | null {
  if (bytes.length < 24 || bytes.toString('latin1', 1, 4) !== 'PNG') return null;
  return sizeOf(bytes.readUInt32BE(16), bytes.readUInt32BE(20));
}

/** These markers are in the same range but define tables, not frames. */
const NO_FRAMES = [0xc4, 0xc8, 0xcc];

function readJpegSize(bytes: Buffer): Size | null {
  if (bytes.length < 4 || bytes.readUInt16BE(0) !== 0xffd8) return null;
  for (let at = 2; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) {
      at += 1;
      continue;
    }
    const marker = bytes[at + 1] ?? 0;
    const length = bytes.readUInt16BE(at + 2);
    if (length < 2) return null;
    if (marker >= 0xc0 && marker <= 0xcf && !NO_FRAMES.includes(marker)) {
      return at + 9 <= bytes.length ? sizeOf(bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)) : null;
    }
    at += 2 + length;
  }
  return null;
}

function readWebpSize(bytes: Buffer): Size | null {
  if (bytes.length < 30 || bytes.toString('latin1', 0, 4) !== 'RIFF' || bytes.toString('latin1', 8, 12) !== 'WEBP') {
    return null;
  }
  switch (bytes.toString('latin1', 12, 16)) {
    case 'VP8X':
      return sizeOf(1 + bytes.readUIntLE(24, 3), 1 + bytes.readUIntLE(27, 3));
    case 'VP8 ':
      return sizeOf(bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff);
    case 'VP8L': {
      // Two fields of 14 bits; each contains the length of the side minus one.
      const bits = bytes.readUInt32LE(21);
      return sizeOf(1 + (bits & 0x3fff), 1 + ((bits >>> 14) & 0x3fff));
    }
    default:
      return null;
  }
}
