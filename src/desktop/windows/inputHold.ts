import type { AppWindow, Off } from '../contract.ts';

/** Keeps a window from taking input while something else asks for an answer first. */
export interface InputHold {
  /** A click on the held window leads to `inFront`, when that is a window of ours. */
  hold(inFront?: AppWindow): Off;
  readonly held: boolean;
  readonly inFront: AppWindow | undefined;
}

export function createInputHold(onChange: (held: boolean) => void): InputHold {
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
