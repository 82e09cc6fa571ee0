import { useCallback, useEffect, useRef, useState } from 'react';

export type Loaded<Value> =
  { status: 'loading' } | { status: 'failed'; error: string } | { status: 'ready'; value: Value };

/**
 * What a screen reads when it opens. Reading again leaves the old value on the screen until the new one is there, and
 * when it fails. Answers that came too late are dropped.
 */
export function useLoaded<Value>(load: () => Promise<Value>): [Loaded<Value>, () => Promise<void>] {
  const [loaded, setLoaded] = useState<Loaded<Value>>({ status: 'loading' });
  const newestLoad = useRef(load);
  newestLoad.current = load;
  const asked = useRef(0);

  const read = useCallback(async () => {
    asked.current += 1;
    const question = asked.current;
    setLoaded((held) => (held.status === 'failed' ? { status: 'loading' } : held));
    const next = await newestLoad.current().then(
      (value): Loaded<Value> => ({ status: 'ready', value }),
      (error): Loaded<Value> => ({ status: 'failed', error: error instanceof Error ? error.message : String(error) }),
    );
    if (question !== asked.current) return;
    setLoaded((held) => (next.status === 'failed' && held.status === 'ready' ? held : next));
  }, []);

  useEffect(() => {
    void read();
    return () => {
      asked.current += 1;
    };
  }, [read]);
  return [loaded, read];
}
