/** Reads the company details with which new estimates start. */
import type { EstimateBusinessProfile } from '../../../../../shared/pages/pageEstimateContract.ts';
import { currentExpectedUserId, invokeMain } from '../../../../bridge/index.ts';

const FRESH_MS = 30_000;

let latest: { userId: string | null; readAt: number; profile: Promise<EstimateBusinessProfile | null> } | null = null;

/**
 * Returns null if there is none or it can't be read. Call it as soon as the user may insert an estimate: until it has the
 * details, the estimate can't be edited, and the first letters would go to the line below.
 */
export function readBusinessProfile(): Promise<EstimateBusinessProfile | null> {
  const userId = currentExpectedUserId();
  if (latest?.userId === userId && Math.abs(Date.now() - latest.readAt) < FRESH_MS) return latest.profile;
  const profile = invokeMain('pages:get-business-profile')
    .catch(() => null)
    .then((answer) => {
      if (answer?.success) return answer.profile;
      forgetBusinessProfile(); // The next estimate tries again.
      return null;
    });
  latest = { userId, readAt: Date.now(), profile };
  return profile;
}

/** Call it when the details have changed. */
export function forgetBusinessProfile(): void {
  latest = null;
}
