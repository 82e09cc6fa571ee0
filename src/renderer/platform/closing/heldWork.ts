/** Something in the window that may have unsaved work: an open board, a page that is being edited, an unsent list. */
export interface HeldWork {
  /** Stops accepting edits until `thaw` is called. */
  freeze(): void;
  thaw(): void;
  /**
   * Resolves when all edits so far are saved. If it rejects, the error's `code` says why the window must stay open,
   * preferably one of `closeBlockedSituations`. After the signal aborts, the result is ignored.
   */
  drain(signal: AbortSignal): Promise<void>;
}

export interface FreezeClaim {
  readonly work: HeldWork;
  readonly reason: string;
}

/** Work can be frozen for several reasons at once. It accepts edits again when the last one is released. */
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
    /** Releasing a claim twice has no effect. */
    releaseSessionFreeze(claim: FreezeClaim): void {
      const claims = held.get(claim.work);
      if (!claims?.delete(claim) || claims.size > 0) return;
      held.delete(claim.work);
      claim.work.thaw();
    },
  };
}

export type Freezer = ReturnType<typeof createFreezer>;
