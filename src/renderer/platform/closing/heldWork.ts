/** Something in the window that may hold unsaved work: an open board, a page being written, a list not yet sent. */
export interface HeldWork {
  /** Takes no further edits until `thaw`. */
  freeze(): void;
  thaw(): void;
  /**
   * Resolves when everything accepted so far is safe. A rejection's `code` says why the window has to stay, best one of
   * `closeBlockedSituations`. Nobody waits any longer once the signal aborts.
   */
  drain(signal: AbortSignal): Promise<void>;
}

export interface FreezeClaim {
  readonly work: HeldWork;
  readonly reason: string;
}

/** Work can be frozen for several reasons at once; it thaws when the last of them is released. */
export function createFreezer() {
  const held = new Map<HeldWork, Set<FreezeClaim>>();

  return {
    freeze(work: HeldWork, reason: string): FreezeClaim {
      const claim = Object.freeze({ work, reason });
      const claims = held.get(work);
      if (claims) claims.add(claim);
      else {
        work.freeze();
        held.set(work, new Set([claim]));
      }
      return claim;
    },
    /** Releasing twice does nothing more. */
    releaseSessionFreeze(claim: FreezeClaim): void {
      const claims = held.get(claim.work);
      if (!claims?.delete(claim) || claims.size > 0) return;
      held.delete(claim.work);
      claim.work.thaw();
    },
  };
}

export type Freezer = ReturnType<typeof createFreezer>;
