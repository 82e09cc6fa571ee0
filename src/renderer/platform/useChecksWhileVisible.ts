import { useEffect, useRef } from 'react';
import type { Loaded } from './useLoaded.ts';

export const LIST_REFRESH_MS = 20_000;

/**
 * Calls `check` now, regularly while the window is visible, and when the user returns to it. For screens that show what
 * others may change. `subject` is what is checked, for example an id; another one is checked at once. Set `pauseMs` for
 * expensive checks: if the user returns earlier after the last one, the next one waits.
 */
export function useChecksWhileVisible(check: () => unknown, subject: unknown, intervalMs: number, pauseMs = 0): void {
  const newest = useRef(check);
  newest.current = check;
  // biome-ignore lint/correctness/useExhaustiveDependencies(subject): a new subject is checked at once
  useEffect(() => {
    let checkedAt = 0;
    let waiting: ReturnType<typeof setTimeout> | undefined;
    const run = () => {
      if (document.hidden) return;
      clearTimeout(waiting);
      checkedAt = Date.now();
      newest.current();
    };
    const onFocus = () => {
      const wait = checkedAt + pauseMs - Date.now();
      clearTimeout(waiting);
      if (wait > 0) waiting = setTimeout(run, wait);
      else run();
    };
    run();
    const timer = setInterval(run, intervalMs);
    addEventListener('focus', onFocus);
    return () => {
      clearTimeout(waiting);
      clearInterval(timer);
      removeEventListener('focus', onFocus);
    };
  }, [subject, intervalMs, pauseMs]);
}

/**
 * Reloads a list while it is shown. Otherwise, documents that a colleague adds, renames or deletes would look unchanged, and
 * a failure would stay on the screen when the server is back. `refresh` is the second function of `useLoaded`.
 */
export function useFreshList(
  loaded: Loaded<unknown>,
  refresh: () => Promise<void>,
  subject: unknown,
  intervalMs = LIST_REFRESH_MS,
  pauseMs = 0,
): void {
  useChecksWhileVisible(() => loaded.status !== 'loading' && refresh(), subject, intervalMs, pauseMs);
}
