import type { AppWindow, Off } from '../contract.ts';

/** Blocks the input of a window while another window or dialog needs an answer first. */
export interface InputBlocker {
  /** A click on the blocked window activates `inFront`, if that is one of our windows. */
  hold(inFront?: AppWindow): Off;
  readonly held: boolean;
  readonly inFront: AppWindow | undefined;
}

export function createInputBlocker(onChange: (held: boolean) => void): InputBlocker {
  const holders = new Set<{ inFront: AppWindow | undefined }>();
  return {
    hold(inFront) {
      const holder = { inFront };
      holders.add(holder);
      onChange(true);
      return () => {
        if (holders.delete(holder)) onChange(holders.size > 0);
      };
    },
    get held() {
      return holders.size > 0;
    },
    get inFront() {
      return [...holders].findLast((holder) => holder.inFront)?.inFront;
    },
  };
}
