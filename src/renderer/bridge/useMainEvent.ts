import { useEffect, useRef } from 'react';
import type { Events } from '../../shared/channels/index.ts';
import { onMainEvent } from './calls.ts';

/**
 * Subscribes to an event while the component is mounted. The latest listener is called, so callers need not memoize it.
 */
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
        // The window is closing, which ends the subscription anyway.
      }
    };
  }, [channel]);
}
