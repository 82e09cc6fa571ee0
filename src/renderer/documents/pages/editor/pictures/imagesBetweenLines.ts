/**
 * Moves images out of paragraphs and headings, where blogs and mails have them. The editor only keeps images that are between
 * such texts.
 */
import { PAGE_ASSET_URL_SCHEME, parsePageAssetUrl } from '../../../../../shared/pages/pageBlocks.ts';

const TEXT = 'p, h1, h2, h3, h4, h5, h6, blockquote, pre, summary';
const INLINE_CONTENT = '[data-inline-content-type]';

/** Splits texts at the stored images in them. Call `withImagesInCells` first, because cells keep theirs in the text. */
export function withImagesBetweenLines(html: string): string {
  if (!html.includes(PAGE_ASSET_URL_SCHEME)) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const images = [...body.querySelectorAll('img')].filter(
    (image) => parsePageAssetUrl(image.getAttribute('src')) && !image.closest(INLINE_CONTENT),
  );
  // From the last to the first one, so that the images of a title stay in their order below it.
  for (const image of images.toReversed()) {
    removeLineBreaksBeside(image);
    const text = outermostText(image);
    // A toggle list has only one title.
    if (text?.matches('summary')) text.after(image);
    else if (text) splitAt(image, text);
  }
  return body.innerHTML;
}

/** Otherwise, the text below the image would begin with an empty line. */
function removeLineBreaksBeside(image: Element): void {
  const link = image.closest('a');
  const outer = link && !link.textContent.trim() ? link : image;
  for (const side of ['previousSibling', 'nextSibling'] as const) {
    let next = outer[side];
    while (next && (next.nodeName === 'BR' || (next.nodeType === Node.TEXT_NODE && !next.textContent?.trim()))) {
      next.remove();
      next = outer[side];
    }
  }
}

function outermostText(element: Element): Element | null {
  const text = element.parentElement?.closest(TEXT) ?? null;
  return text && (outermostText(text) ?? text);
}

function splitAt(image: Element, text: Element): void {
  const range = text.ownerDocument.createRange();
  range.setStartAfter(image);
  range.setEndAfter(text);
  // This also splits the links and styles around the image.
  text.after(image, range.extractContents());
  for (const part of [text, image.nextElementSibling]) {
    if (part && !part.textContent.trim() && !part.querySelector(`img, ${INLINE_CONTENT}`)) part.remove();
  }
}
