/**
 * Reads the format and size of a picture from its first bytes, because the declared type may be wrong. Only formats
 * that Hangul can show are accepted; others would appear as an empty frame.
 */
export interface PictureInfo {
  ext: 'png' | 'jpg' | 'gif' | 'bmp';
  mime: string;
  /** In pixels. */
  width: number;
  height: number;
}

/** A picture that may be written to a file, with its bytes. */
export interface VettedPicture extends PictureInfo {
  data: Uint8Array;
}

const MAX_SIDE = 30_000;
const SHORTEST = 26;
const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n';

type Size = readonly [width: number, height: number];

export function readPicture(bytes: Uint8Array): PictureInfo | null {
  if (bytes.length < SHORTEST) return null;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const start = String.fromCharCode(...bytes.subarray(0, 16));
  if (start.startsWith(PNG_SIGNATURE) && start.endsWith('IHDR')) {
    return pictureOf('png', 'image/png', [view.getUint32(16), view.getUint32(20)]);
  }
  if (start.startsWith('\xff\xd8\xff')) return pictureOf('jpg', 'image/jpeg', jpegSize(view));
  if (/^GIF8[79]a/.test(start))
    return pictureOf('gif', 'image/gif', [view.getUint16(6, true), view.getUint16(8, true)]);
  // The height is negative if the rows are stored from top to bottom.
  if (start.startsWith('BM')) {
    return pictureOf('bmp', 'image/bmp', [view.getInt32(18, true), Math.abs(view.getInt32(22, true))]);
  }
  return null;
}

function pictureOf(ext: PictureInfo['ext'], mime: string, size: Size | null): PictureInfo | null {
  const isShown = size?.every((side) => side >= 1 && side <= MAX_SIDE);
  return size && isShown ? { ext, mime, width: size[0], height: size[1] } : null;
}

/** The size is in the header of the first frame, which can follow any number of other segments. */
function jpegSize(view: DataView): Size | null {
  let at = 2;
  while (at + 10 <= view.byteLength) {
    if (view.getUint8(at) !== 0xff) return null;
    const marker = view.getUint8(at + 1);
    if (marker === 0xff) {
      at += 1;
    } else if (marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) {
      at += 2;
    } else {
      const length = view.getUint16(at + 2);
      if (length < 2) return null;
      if (isFrame(marker)) return [view.getUint16(at + 7), view.getUint16(at + 5)];
      at += 2 + length;
    }
  }
  return null;
}

/** Three markers in this range are tables, not frames. */
function isFrame(marker: number): boolean {
  return marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
}
