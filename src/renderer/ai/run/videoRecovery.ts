import type { Calls } from '../../../shared/channels/index.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { hasDesktopBridge, type InvokeMain, invokeMain } from '../../bridge/index.ts';

type Recovery = Calls['video:recover-pending']['answer'];

const THROTTLE_MS = 5_000;
let lastStart = Number.NEGATIVE_INFINITY;

/**
 * Tells the main process to resume videos that were started before a restart. Returns null if this was already
 * requested a short time ago.
 */
export async function recoverPendingVideoJobs(
  reason = 'unknown',
  { invoke = invokeMain, now = Date.now }: { invoke?: InvokeMain; now?: () => number } = {},
): Promise<Recovery | null> {
  if (!hasDesktopBridge() || now() - lastStart < THROTTLE_MS) return null;
  lastStart = now();
  try {
    const answer = await invoke('video:recover-pending');
    if (answer.scheduled > 0) console.debug('[VideoRecovery] pending jobs scheduled:', reason, answer.scheduled);
    return answer;
  } catch (error) {
    console.warn('[VideoRecovery] pending recovery failed:', reason, messageOf(error));
    return null;
  }
}
