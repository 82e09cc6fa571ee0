/** Expressions by which the browser's windows are placed. Only their pages know the screen they are on. */
import type { Rect } from '../contract.ts';
import { pageCall } from '../pageScript.ts';

type Size = Pick<Rect, 'width' | 'height'>;

interface Opening {
  /** A hidden window is on the screen for an instant: as small as can be, and over the one that opens it. */
  hidden: boolean;
  /** The new page runs in the process of the one that opens it. A page that hangs then stops the other. */
  sharesProcess: boolean;
}

export function openExpression(address: string, { width, height }: Size, { hidden, sharesProcess }: Opening): string {
  const features = sharesProcess ? 'popup' : 'popup,noopener';
  return hidden
    ? pageCall(openConcealed, address, features)
    : pageCall(openCentred, address, features, { width, height });
}

/** Also moves a minimised window, to where it appears when it is restored. */
export function placeExpression({ width, height }: Size): string {
  return pageCall(centre, { width, height });
}

function openConcealed(address: string, features: string) {
  const place = `left=${screenX + outerWidth / 2},top=${screenY + outerHeight / 2}`;
  open(address, '', `${features},width=1,height=1,${place}`);
}

function openCentred(address: string, features: string, size: Size) {
  const { availWidth, availHeight, availLeft = 0, availTop = 0 } = screen as Screen & Partial<ScreenOffset>;
  const [width, height] = [Math.min(size.width, availWidth), Math.min(size.height, availHeight)];
  const left = Math.round(availLeft + (availWidth - width) / 2);
  const top = Math.round(availTop + (availHeight - height) / 2);
  open(address, '', `${features},width=${width},height=${height},left=${left},top=${top}`);
}

function centre(size: Size) {
  const { availWidth, availHeight, availLeft = 0, availTop = 0 } = screen as Screen & Partial<ScreenOffset>;
  const [width, height] = [Math.min(size.width, availWidth), Math.min(size.height, availHeight)];
  resizeTo(width, height);
  moveTo(Math.round(availLeft + (availWidth - width) / 2), Math.round(availTop + (availHeight - height) / 2));
}

interface ScreenOffset {
  availLeft: number;
  availTop: number;
}
