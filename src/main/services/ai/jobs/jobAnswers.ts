/** Answers for job requests: who confirmed them, or why they failed. */
import type { JobRefusal } from '../../../../shared/channels/job.ts';

export const API_SERVER = 'api-server';

/**
 * Carries `cancelled` as well, so that cancellation and acknowledgement can return the same
 * answer.
 */
export function accountChanged(): JobRefusal {
  return { success: false, cancelled: false, skipped: true, error: 'job_account_changed', reason: 'account_changed' };
}

export function ownerConflict(): JobRefusal {
  const reason = 'job_owner_conflict';
  return { success: false, cancelled: false, skipped: true, error: reason, reason };
}

/**
 * The type parameter keeps the literal reason in the answer's type, so callers can match it
 * against their own.
 */
export function refusal<Reason extends string>(reason: Reason) {
  return { success: false as const, skipped: true, reason };
}
