/** Font size, alignment and pasted text of the rich text editor, for which the browser's commands are too limited. */
import { collapseSpaces, replaceBlocks } from '../../../board/text/copiedLines.ts';
import { sanitizeVrInfoHtml } from '../../viewer/sanitizeVrHtml.ts';

/**
 * The browser's command only supports the sizes 1 to 7. The largest one marks the selection, and is then replaced with
 * the real size.
 */
const MARKER_SIZE = '7';

export function applyEditorFontSize(root: HTMLElement | null, size: number): void {
  if (!root || !Number.isFinite(size) || size <= 0) return;
  document.execCommand('styleWithCSS', false, 'false');
  document.execCommand('fontSize', false, MARKER_SIZE);
  document.execCommand('styleWithCSS', false, 'true');
  for (const marker of root.querySelectorAll(`font[size="${MARKER_SIZE}"]`)) {
    const span = document.createElement('span');
    span.style.fontSize = `${size}px`;
    span.append(...marker.childNodes);
    marker.replaceWith(span);
    // Otherwise, elements inside the selection would keep their old size.
    for (const inner of span.querySelectorAll<HTMLElement>('[style]')) inner.style.fontSize = '';
  }
}

export function readEditorFontSize(root: HTMLElement, fallback: number): number {
  const element = selectedElement(root);
  const size = element ? Math.round(Number.parseFloat(getComputedStyle(element).fontSize)) : Number.NaN;
  return Number.isFinite(size) ? size : fallback;
}

export function readEditorTextAlign(root: HTMLElement): 'left' | 'center' | 'right' {
  const element = selectedElement(root);
  const align = element ? getComputedStyle(element).textAlign : '';
  return align === 'center' || align === 'right' ? align : 'left';
}

function selectedElement(root: HTMLElement): Element | null {
  const anchor = getSelection()?.anchorNode;
  if (!anchor || !root.contains(anchor)) return null;
  return anchor instanceof Element ? anchor : anchor.parentElement;
}

/**
 * Returns tables only as plain text. Descriptions can't contain tables, so cells would run together: "3" and "45,000"
 * would become "345,000".
 */
export function readCopiedText(clipboard: Pick<DataTransfer, 'getData'>): { html: string; plain: string } {
  const html = clipboard.getData('text/html');
  const plain = clipboard.getData('text/plain');
  const hasTable = /<table\b/i.test(html);
  if (hasTable && plain) return { html: '', plain };
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  // Descriptions are shown with the line breaks of their HTML, and that of Word has them within sentences.
  collapseSpaces(body, ' ');
  replaceBlocks(body, ':not(p, div, li, h1, h2, h3, h4, blockquote)');
  return { html: sanitizeVrInfoHtml(body.innerHTML), plain };
}
