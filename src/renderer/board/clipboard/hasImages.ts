import { clipFromHtml, isImage } from './boardClip.ts';
import { embeddedImages, hasLinkedImages } from './readTransfer.ts';

/** Returns whether copied content contains images, which texts and sheets leave out. */
export function hasImages(html: string): boolean {
  if (clipFromHtml(html)?.nodes.some(isImage) || embeddedImages(html).length > 0) return true;
  // Parsing a large table takes a while.
  return /<img/i.test(html) && hasLinkedImages(html);
}
