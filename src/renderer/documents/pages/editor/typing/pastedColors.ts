/** Replaces pasted colors with the named colors of pages. The editor would store all others, but not show them. */
import { COLORS_DEFAULT } from '@blocknote/core';
import { cellColor, pageColorName } from '../../import/pageColors.ts';

export function withNamedColors(html: string): string {
  if (!/(?:color|background):/i.test(html)) return html;
  const { body, documentElement } = new DOMParser().parseFromString(html, 'text/html');
  const before = documentElement.outerHTML;
  for (const element of body.querySelectorAll<HTMLElement>('[style*="color" i], [style*="background" i]')) {
    const { style, dataset } = element;
    const { color, backgroundColor } = style;
    if (color) style.color = colorName(color);
    if (!backgroundColor) continue;
    const isCell = element.matches('td, th');
    const fill = isCell && (cellColor(hexOf(backgroundColor)) ?? colorName(backgroundColor));
    if (fill) dataset.backgroundColor = fill;
    style.backgroundColor = isCell ? '' : colorName(backgroundColor);
  }
  return documentElement.outerHTML === before ? html : documentElement.outerHTML;
}

/** Browsers also copy the gray of ordinary text on websites, which would be too pale on a page. */
function colorName(color: string): string {
  if (color in COLORS_DEFAULT) return color;
  const name = pageColorName(hexOf(color));
  return name === 'gray' ? '' : (name ?? '');
}

/** Returns the color as it looks on white paper, or nothing for the names of colors and for transparent ones. */
function hexOf(color: string): string | undefined {
  const [red, green, blue, alpha = 1] = (/^rgba?\((.+)\)$/.exec(color)?.[1] ?? '').split(',').map(Number);
  if (red === undefined || green === undefined || blue === undefined || alpha === 0) return undefined;
  const onWhite = [red, green, blue].map((part) => Math.round(255 - alpha * (255 - part)));
  return onWhite.map((part) => part.toString(16).padStart(2, '0')).join('');
}
