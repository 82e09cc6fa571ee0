import { useEffect, useRef } from 'react';
import type { Loaded } from './useLoaded.ts';

export const LIST_REFRESH_MS = 20_000;

/**
 * Calls `check` now, regularly while the window is visible, and when the user returns to it. For screens that show what
 * others may change. `subject` is what is checked, for example an id; another one is checked at once.
 */
export function useChecksWhileVisible(check: () => unknown, subject: unknown, intervalMs: number): void {
  const newest = useRef(check);
  newest.current = check;
  // biome-ignore lint/correctness/useExhaustiveDependencies(subject): a new subject is checked at once
  useEffect(() => {
    const run = () => {
      if (!document.hidden) newest.current();
    };
    run();
    const timer = setInterval(run, intervalMs);
    addEventListener('focus', run);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', run);
    };
  }, [subject, intervalMs]);
}

/** Reloads a list while it is shown. Otherwise, documents that a colleague adds, renames or deletes would look unchanged. */
export function useFreshList(
  loaded: Loaded<unknown>,
  reload: () => Promise<void>,
  subject: unknown,
  intervalMs = LIST_REFRESH_MS,
): void {
  useChecksWhileVisible(() => loaded.status === 'ready' && reload(), subject, intervalMs);
}
