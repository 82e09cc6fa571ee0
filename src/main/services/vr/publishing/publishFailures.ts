/**
 * Decides whether an unfinished publication is retried. One that can never succeed must be abandoned, because it would
 * block all later publications of the account.
 */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../shared/errors/uncertainFailure.ts';

const TEMPORARY_STATUSES: readonly unknown[] = [401, 408, 423, 425, 429, 'timeout'];
const TEMPORARY_CODES =
  /^(auth_|not_authenticated|paid_ai_server_|vr_account_|vr_source_unreachable)|account_changed|already_running|busy|limit|capacity|budget|maintenance|inflight|uncertain|unavailable|timeout/;

/** Finishes one publication after another. After an error, it continues with the others and throws the error last. */
export async function finishEach<Item, Result>(
  items: readonly Item[],
  finish: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const failures: unknown[] = [];
  for (const item of items) {
    try {
      results.push(await finish(item));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return results;
}

export function isTemporary(error: unknown): boolean {
  const code = codeOf(error);
  const { status } = (error ?? {}) as { status?: unknown };
  // Network and disk errors have system codes, such as "ECONNRESET" or "ENOSPC".
  if (code === null || /^[A-Z_]+$/.test(code) || isUncertain(error)) return true;
  return TEMPORARY_STATUSES.includes(status) || Number(status) >= 500 || TEMPORARY_CODES.test(code);
}

/**
 * Handles errors while publications are discarded. Returns an empty list if the server has rejected the publication, because
 * nothing is online then. Throws temporary errors again.
 */
export function noneIfRejected(error: unknown): never[] {
  if (isTemporary(error)) throw error;
  return [];
}
