import { useCallback, useEffect, useRef, useState } from 'react';
import { useOnlineRetry } from './useOnlineRetry.ts';

export type Loaded<Value> =
  { status: 'loading' } | { status: 'failed'; error: string } | { status: 'ready'; value: Value };

/**
 * Loads data when a component mounts. Returns the state and a function that reloads. During a reload, and if it fails, the
 * previous value stays. Outdated answers are ignored. If the first load failed, it is repeated when the connection is back.
 */
export function useLoaded<Value>(load: () => Promise<Value>): [loaded: Loaded<Value>, reload: () => Promise<void>] {
  const [loaded, setLoaded] = useState<Loaded<Value>>({ status: 'loading' });
  const newestLoad = useRef(load);
  newestLoad.current = load;
  const latestRequest = useRef(0);

  const reload = useCallback(async () => {
    setLoaded((held) => (held.status === 'failed' ? { status: 'loading' } : held));
    latestRequest.current += 1;
    const request = latestRequest.current;
    const next = await newestLoad.current().then(
      (value): Loaded<Value> => ({ status: 'ready', value }),
      (error): Loaded<Value> => ({ status: 'failed', error: error instanceof Error ? error.message : String(error) }),
    );
    if (request !== latestRequest.current) return;
    setLoaded((held) => (next.status === 'failed' && held.status === 'ready' ? held : next));
  }, []);

  useEffect(() => {
    void reload();
    return () => {
      latestRequest.current += 1;
    };
  }, [reload]);
  const attempt = useOnlineRetry(loaded.status === 'failed');
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new `attempt` repeats the request
  useEffect(() => {
    // If the screen has a `RetryButton`, the button has already repeated the request.
    if (loaded.status === 'failed') void reload();
  }, [attempt]);
  return [loaded, reload];
}
