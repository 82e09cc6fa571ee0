/**
 * Script expressions that place the browser's windows. They run in the pages, because only a page knows the size of its
 * screen.
 */
import type { Rect } from '../contract.ts';
import { pageCall } from '../pageScript.ts';

type Size = Pick<Rect, 'width' | 'height'>;

/** A hidden window is visible for a moment while it opens. So it opens as small as possible, on top of its opener. */
export function openExpression(address: string, { width, height }: Size, hidden: boolean): string {
  return hidden ? pageCall(openHidden, address) : pageCall(openCentered, address, { width, height });
}

/** Also works for a minimized window, which then appears in that place when it is restored. */
export function placeExpression({ width, height }: Size): string {
  return pageCall(centerWindow, { width, height });
}

function openHidden(address: string) {
  const place = `left=${screenX + outerWidth / 2},top=${screenY + outerHeight / 2}`;
  open(address, '', `popup,noopener,width=1,height=1,${place}`);
}

function openCentered(address: string, size: Size) {
  const { availWidth, availHeight, availLeft = 0, availTop = 0 } = screen as Screen & Partial<ScreenOffset>;
  const [width, height] = [Math.min(size.width, availWidth), Math.min(size.height, availHeight)];
  const left = Math.round(availLeft + (availWidth - width) / 2);
  const top = Math.round(availTop + (availHeight - height) / 2);
  open(address, '', `popup,noopener,width=${width},height=${height},left=${left},top=${top}`);
}

function centerWindow(size: Size) {
  const { availWidth, availHeight, availLeft = 0, availTop = 0 } = screen as Screen & Partial<ScreenOffset>;
  const [width, height] = [Math.min(size.width, availWidth), Math.min(size.height, availHeight)];
  resizeTo(width, height);
  moveTo(Math.round(availLeft + (availWidth - width) / 2), Math.round(availTop + (availHeight - height) / 2));
}

interface ScreenOffset {
  availLeft: number;
  availTop: number;
}
