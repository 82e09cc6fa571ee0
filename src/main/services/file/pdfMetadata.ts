import { imageMetadataIn } from '../storage/imageMetadata.ts';
import { hideMetadata, type Mask } from '../storage/metadataMasks.ts';

const JPEG_FILTER = '/DCTDecode';
/** The filter and the length are at the end of the description, directly before the data. */
const MAX_DESCRIPTION = 200;

/**
 * Removes the metadata of the photos in a PDF. The browser copies JPEG files into it unchanged, so clients who get the PDF
 * could read where a photo was taken and who owns the camera.
 */
export async function removePhotoMetadata(pdf: Uint8Array): Promise<void> {
  const bytes = Buffer.from(pdf.buffer, pdf.byteOffset, pdf.length);
  for (let found = bytes.indexOf(JPEG_FILTER); found >= 0; found = bytes.indexOf(JPEG_FILTER, found + 1)) {
    const description = bytes.toString('latin1', found, found + MAX_DESCRIPTION);
    const [head = '', length] = /^[^>]*\/Length (\d+)>> stream\n/.exec(description) ?? [];
    if (length === undefined) continue;
    const start = found + head.length;
    const photo = bytes.subarray(start, start + Number(length));
    const read = async (position: number, size: number) => photo.subarray(position, position + size);
    const masks: Mask[] = [];
    for await (const mask of imageMetadataIn({ size: photo.length, read })) masks.push(mask);
    hideMetadata(photo, 0, masks);
  }
}
