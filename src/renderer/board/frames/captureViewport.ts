/** Renders an element of this page as an image of any size. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { removeInvalidXmlCharacters } from '../../../shared/office/xmlElements.ts';
import { dataUrlOf } from '../assets/dataUrlOf.ts';
import { pageStyles } from './pageStyles.ts';

const XHTML = 'http://www.w3.org/1999/xhtml';

/** Returns a PNG with transparency. All images in the element must be data URLs. */
export async function captureViewportImage(
  element: HTMLElement,
  { width, height, scale }: Size & { scale: number },
): Promise<Blob> {
  const body = document.createElementNS(XHTML, 'body') as HTMLBodyElement;
  body.dataset.theme = 'light';
  const styles = document.createElementNS(XHTML, 'style');
  styles.textContent = await pageStyles();
  body.append(styles, element);
  const markup = xmlOf(body);
  const [widthPx, heightPx] = [Math.round(width * scale), Math.round(height * scale)];
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${widthPx}" height="${heightPx}" viewBox="0 0 ${width} ${height}"><foreignObject width="${width}" height="${height}">${markup}</foreignObject></svg>`;
  const image = new Image();
  image.src = await dataUrlOf(new Blob([svg], { type: 'image/svg+xml' }));
  await image.decode();
  const surface = new OffscreenCanvas(widthPx, heightPx);
  const pen = surface.getContext('2d');
  if (!pen) throw codedError('frame_export_page_not_drawn');
  pen.drawImage(image, 0, 0);
  return surface.convertToBlob({ type: 'image/png' });
}

/**
 * The serializer keeps characters that aren't allowed in XML, and the browser doesn't draw an SVG image with one of them.
 * Text that was copied from a presentation or a PDF can contain them.
 */
export function xmlOf(element: Element): string {
  return removeInvalidXmlCharacters(new XMLSerializer().serializeToString(element));
}
