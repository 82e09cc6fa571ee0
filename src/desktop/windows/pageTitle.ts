import type { TitleBar } from '../contract.ts';
import { pageCall } from '../pageScript.ts';

export function titleExpression(title: string): string {
  return pageCall((text: string) => {
    document.title = text;
  }, title);
}

/** The frame is the system's. A browser that colors it takes the color from the page. */
export function titleBarExpression({ color }: TitleBar): string {
  return pageCall((content: string) => {
    const meta = document.querySelector('meta[name=theme-color]') ?? document.createElement('meta');
    document.head.append(Object.assign(meta, { name: 'theme-color', content }));
  }, color);
}
