/**
 * Schedules pushes: shortly after the last of several saves, and with increasing delays after errors. Don't measure the
 * delays with `Date.now()`: when a connection returns, the clock is often corrected too.
 */
import type { ScopedDrawingRepository } from '../syncContract.ts';

const PUSH_DELAY_MS = 1_500;
const RETRY_BASE_MS = 10_000;
export const RETRY_MAX_MS = 300_000;
const RETRY_SOON_MAX_MS = 30_000;

export interface PushTiming {
  delayMs?: number;
  /** Schedules the push even if a retry is waiting. */
  force?: boolean;
}

export type PushSchedule = ReturnType<typeof createPushSchedule>;

export function createPushSchedule(push: (scoped: ScopedDrawingRepository, documentId: string) => Promise<unknown>) {
  const waiting = new Map<string, { scoped: ScopedDrawingRepository; timer: NodeJS.Timeout; dueAt: number }>();
  const retries = new Map<string, { count: number; until: number }>();

  /** Replaces a waiting push of the same document. */
  function schedule(
    scoped: ScopedDrawingRepository,
    documentId: string,
    { delayMs = PUSH_DELAY_MS, force = false }: PushTiming = {},
  ): void {
    const holdMs = force ? 0 : (retries.get(documentId)?.until ?? 0) - performance.now();
    const waitMs = Math.max(delayMs, holdMs);
    cancel(documentId);
    const timer = setTimeout(() => {
      if (waiting.get(documentId)?.timer === timer) waiting.delete(documentId);
      void push(scoped, documentId);
    }, waitMs);
    waiting.set(documentId, { scoped, timer, dueAt: performance.now() + waitMs });
  }

  /** Returns true if a push was waiting. */
  function cancel(documentId: string): boolean {
    clearTimeout(waiting.get(documentId)?.timer);
    return waiting.delete(documentId);
  }

  /** Prevents saves from starting a push before this time has passed. */
  function holdBack(documentId: string, count: number, ms: number): void {
    retries.set(documentId, { count, until: performance.now() + ms });
  }

  const isHeldBack = (documentId: string) => (retries.get(documentId)?.until ?? 0) > performance.now();

  return {
    schedule,
    cancel,
    /** Sends edits that are only waiting for further saves, but no retries. */
    async flush(): Promise<void> {
      const due = [...waiting].filter(([, { dueAt }]) => dueAt - performance.now() <= PUSH_DELAY_MS);
      for (const [documentId] of due) cancel(documentId);
      await Promise.all(due.map(([documentId, { scoped }]) => push(scoped, documentId)));
    },
    holdBack,
    /**
     * `holdsSaves` makes new saves wait for the retry, because they would fail as well. Use `isSoon` for causes that can end at
     * any time, such as an outage or the lease of a colleague. Others are waiting for these edits.
     */
    retryLater(scoped: ScopedDrawingRepository, documentId: string, { holdsSaves = true, isSoon = false } = {}): void {
      const count = (retries.get(documentId)?.count ?? 0) + 1;
      const delayMs = Math.min(RETRY_BASE_MS * 2 ** (count - 1), isSoon ? RETRY_SOON_MAX_MS : RETRY_MAX_MS);
      holdBack(documentId, count, holdsSaves ? delayMs : 0);
      schedule(scoped, documentId, { delayMs, force: true });
    },
    forgetRetry: (documentId: string) => void retries.delete(documentId),
    isWaiting: (documentId: string) => waiting.has(documentId),
    isHeldBack,
  };
}
