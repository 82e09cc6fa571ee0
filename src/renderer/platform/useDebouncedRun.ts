import { useEffect, useMemo, useRef } from 'react';
import { createDebouncedRun } from '../../shared/async/debouncedRun.ts';

const TIMES = { delayMs: 300, maxWaitMs: 2_000 };

/**
 * Returns a function that calls the latest `run` soon, but only once for many calls. For lists that reload after events: the
 * results of a batch of AI jobs arrive together, and each of them would send a request.
 */
export function useDebouncedRun(run: () => void): () => void {
  const latest = useRef(run);
  latest.current = run;
  const debounced = useMemo(() => createDebouncedRun(() => latest.current(), TIMES), []);
  useEffect(() => debounced.cancel, [debounced]);
  return debounced.schedule;
}
