import { useEffect, useRef } from 'react';
import type { Events } from '../../shared/channels/index.ts';
import { onMainEvent } from './calls.ts';

/** Listens while the screen is shown. The newest listener is called, so it need not be kept stable. */
export function useMainEvent<Name extends keyof Events>(
  channel: Name,
  listener: (payload: Events[Name]) => void,
): void {
  const newest = useRef(listener);
  newest.current = listener;
  useEffect(() => {
    const release = onMainEvent(channel, (_event, payload) => newest.current(payload));
    return () => {
      try {
        release();
      } catch {
        // The window is going away, and the subscription with it.
      }
    };
  }, [channel]);
}
