/**
 * Removes the metadata of photos from printed documents. The browser copies JPEG files into a PDF unchanged, so clients who
 * get the PDF could read where a photo was taken and who owns the camera.
 */
import { imageMetadataIn } from '../../../../server/shared/mediaMetadata/imageMetadata.ts';
import { hideMetadata, type Mask } from '../../../../server/shared/mediaMetadata/metadataMasks.ts';

const JPEG_FILTER = '/DCTDecode';
/** The filter and the length are at the end of the description, directly before the data. */
const MAX_DESCRIPTION = 200;
const JPEG_ADDRESS = /(?<=data:image\/jpeg;base64,)[A-Za-z0-9+/]+=*/g;

/** Changes the given bytes. */
export async function removePhotoMetadata(pdf: Uint8Array): Promise<void> {
  const bytes = Buffer.from(pdf.buffer, pdf.byteOffset, pdf.length);
  for (let found = bytes.indexOf(JPEG_FILTER); found >= 0; found = bytes.indexOf(JPEG_FILTER, found + 1)) {
    const description = bytes.toString('latin1', found, found + MAX_DESCRIPTION);
    const [head = '', length] = /^[^>]*\/Length (\d+)>> stream\n/.exec(description) ?? [];
    if (length === undefined) continue;
    const start = found + head.length;
    await hideMetadataOf(bytes.subarray(start, start + Number(length)));
  }
}

/** For documents that are printed from a dialog, because the user can also save them as a PDF there. */
export async function withoutPhotoMetadata(html: string): Promise<string> {
  const parts: string[] = [];
  let end = 0;
  for (const { index, 0: encoded } of html.matchAll(JPEG_ADDRESS)) {
    const photo = Buffer.from(encoded, 'base64');
    await hideMetadataOf(photo);
    parts.push(html.slice(end, index), photo.toString('base64'));
    end = index + encoded.length;
  }
  return [...parts, html.slice(end)].join('');
}

async function hideMetadataOf(photo: Buffer): Promise<void> {
  const read = async (position: number, size: number) => photo.subarray(position, position + size);
  const masks: Mask[] = [];
  for await (const mask of imageMetadataIn({ size: photo.length, read })) masks.push(mask);
  hideMetadata(photo, 0, masks);
}
