import type { Off, Prevent } from './contract.ts';

type Listeners<Events> = { [E in keyof Events]?: Set<Events[E]> };

export interface Events<Map extends { [E in keyof Map]: (...args: never[]) => void }> {
  on<E extends keyof Map>(event: E, listener: Map[E]): Off;
  once<E extends keyof Map>(event: E, listener: Map[E]): Off;
  emit<E extends keyof Map>(event: E, ...args: Parameters<Map[E]>): void;
  hasListener(event: keyof Map): boolean;
}

/**
 * Calls listeners in the order in which they were added. An error in one listener is reported and doesn't stop the
 * others.
 */
export function createEvents<Map extends { [E in keyof Map]: (...args: never[]) => void }>(): Events<Map> {
  const listeners: Listeners<Map> = {};

  function on<E extends keyof Map>(event: E, listener: Map[E]): Off {
    const group: Set<Map[E]> = listeners[event] ?? new Set();
    listeners[event] = group.add(listener);
    return () => group.delete(listener);
  }

  return {
    on,
    once(event, listener) {
      const off = on(event, ((...args: never[]) => {
        off();
        listener(...args);
      }) as typeof listener);
      return off;
    },
    emit(event, ...args) {
      for (const listener of [...(listeners[event] ?? [])]) {
        try {
          listener(...(args as never[]));
        } catch (error) {
          console.error(`[desktop] A listener of "${String(event)}" failed:`, error);
        }
      }
    },
    hasListener: (event) => (listeners[event]?.size ?? 0) > 0,
  };
}

/** Announces an event that listeners can prevent. Returns true if one of them did. */
export function isPrevented(announce: (request: Prevent) => void): boolean {
  let prevented = false;
  announce({
    prevent() {
      prevented = true;
    },
  });
  return prevented;
}
