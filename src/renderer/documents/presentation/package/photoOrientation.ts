const START_OF_IMAGE = 0xffd8;
const METADATA = 0xffe1;
const IMAGE_DATA = 0xffda;
const EXIF = 'Exif\0\0';

/**
 * Removes the orientation from the metadata of a JPEG photo. Office programs ignore it and rotate the shape of the photo
 * instead, so it would be rotated twice.
 */
export function withoutOrientation(photo: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const view = new DataView(photo.buffer, photo.byteOffset, photo.byteLength);
  if (photo.length < 4 || view.getUint16(0) !== START_OF_IMAGE) return photo;
  for (let at = 2; at + 10 <= photo.length; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at);
    if (marker < 0xff00 || marker === IMAGE_DATA) break;
    const name = String.fromCharCode(...photo.subarray(at + 4, at + 10));
    // Without its name, programs ignore the metadata.
    if (marker === METADATA && name === EXIF) return photo.slice().fill(0, at + 4, at + 10);
  }
  return photo;
}
