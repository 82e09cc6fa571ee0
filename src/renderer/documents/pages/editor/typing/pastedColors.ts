/** Replaces pasted colors with the named colors of pages. The editor would store all others, but not show them. */
import { cellColor, pageColorName } from '../../import/pageColors.ts';

export function withNamedColors(html: string): string {
  if (!/(?:color|background):/i.test(html)) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const before = documentElement.outerHTML;
  for (const element of body.querySelectorAll<HTMLElement>('[style*="color" i], [style*="background" i]')) {
    const { style, dataset } = element;
    const [text, background] = [hexOf(style.color), hexOf(style.backgroundColor)];
    if (text) style.color = colorName(text);
    if (!background) continue;
    const isCell = element.matches('td, th');
    const fill = isCell && cellColor(background);
    if (fill) dataset.backgroundColor = fill;
    style.backgroundColor = isCell ? '' : colorName(background);
  }
  return documentElement.outerHTML === before ? html : documentElement.outerHTML;
}

/** Browsers also copy the gray of ordinary text on websites, which would be too pale on a page. */
function colorName(color: string): string {
  const name = pageColorName(color);
  return name === 'gray' ? '' : (name ?? '');
}

/** Returns the color as it looks on white paper, or null for the names of colors and for transparent ones. */
function hexOf(color: string): string | null {
  const [red, green, blue, alpha = 1] = (/^rgba?\((.+)\)$/.exec(color)?.[1] ?? '').split(',').map(Number);
  if (red === undefined || green === undefined || blue === undefined || alpha === 0) return null;
  const onWhite = [red, green, blue].map((part) => Math.round(255 - alpha * (255 - part)));
  return onWhite.map((part) => part.toString(16).padStart(2, '0')).join('');
}
