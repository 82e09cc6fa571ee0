/** Simulated failures, which tests add for the next requests. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { Fault } from '../contract.ts';
import { drain } from './request.ts';
import { matches } from './requestLog.ts';

export type Faults = ReturnType<typeof createFaults>;

export function createFaults() {
  const active = new Set<{ fault: Fault; left: number }>();
  let clearing = new AbortController();
  let met = 0;
  return {
    add(fault: Fault): void {
      active.add({ fault, left: fault.times ?? Number.POSITIVE_INFINITY });
    },

    /** Removes all faults. Returns the number of requests that were affected since the last call. */
    clear(): number {
      active.clear();
      clearing.abort();
      clearing = new AbortController();
      const count = met;
      met = 0;
      return count;
    },

    async pause(ms: number): Promise<void> {
      await wait(ms, undefined, { signal: clearing.signal }).catch(() => {}); // Cleared: continue immediately.
    },

    /** Returns the oldest fault for the request and counts it, or null. */
    take(request: { method: string; path: string }): Fault | null {
      for (const entry of active) {
        if (!matches(entry.fault, request)) continue;
        entry.left -= 1;
        met += 1;
        if (entry.left <= 0) active.delete(entry);
        return entry.fault;
      }
      return null;
    },
  };
}

/** Applies the fault. Returns whether the request must still be handled. */
export async function applyFault(
  fault: Fault,
  request: IncomingMessage,
  response: ServerResponse,
  pause: Faults['pause'],
): Promise<boolean> {
  switch (fault.effect) {
    case 'refuse':
    case 'cut':
      await drain(request);
      response.destroy();
      return false;
    case 'status':
      await drain(request);
      response.writeHead(fault.status ?? 500, { 'content-type': 'application/json' });
      response.end(fault.body === undefined ? undefined : JSON.stringify(fault.body));
      return false;
    case 'delay':
      await pause(fault.ms ?? 0);
      return true;
    case 'drop-answer':
      response.write = () => true;
      response.end = () => response.destroy();
      return true;
  }
}
