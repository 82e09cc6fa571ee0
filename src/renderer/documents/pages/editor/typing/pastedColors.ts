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

/** Returns null for the names of colors. */
function hexOf(color: string): string | null {
  const [, ...parts] = /^rgba?\((\d+), (\d+), (\d+)/.exec(color) ?? [];
  return parts.length > 0 ? parts.map((part) => Number(part).toString(16).padStart(2, '0')).join('') : null;
}
