import type { TitleBar } from '../contract.ts';
import { pageCall } from '../pageScript.ts';

export function titleExpression(title: string): string {
  return pageCall((text: string) => {
    document.title = text;
  }, title);
}

/** The frame is drawn by the system. Browsers that color it use the page's theme color. */
export function titleBarExpression({ color }: TitleBar): string {
  return pageCall((content: string) => {
    const meta = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta');
    document.head.append(Object.assign(meta, { name: 'theme-color', content }));
  }, color);
}
