/**
 * Decides whether to retry an unfinished publication. One that can never succeed must be abandoned, because it would
 * block every later publication of the account.
 */
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../shared/errors/uncertainFailure.ts';

const TEMPORARY_STATUSES: readonly unknown[] = [401, 408, 423, 425, 429, 'timeout'];
const TEMPORARY_CODES =
  /^(auth_|not_authenticated|paid_ai_server_|vr_account_|vr_source_unreachable)|account_changed|already_running|busy|limit|capacity|budget|maintenance|inflight|uncertain|unavailable|timeout/;

export function isTemporary(error: unknown): boolean {
  const code = codeOf(error);
  const { status } = (error ?? {}) as { status?: unknown };
  // Errors of the network or the disk have system codes, such as "ECONNRESET" or "ENOSPC".
  if (code === null || /^[A-Z_]+$/.test(code) || isUncertain(error)) return true;
  return TEMPORARY_STATUSES.includes(status) || Number(status) >= 500 || TEMPORARY_CODES.test(code);
}
