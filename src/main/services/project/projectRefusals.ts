/** Refusals that several operations return. */

import type { ProjectAnswerSource, ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';

export function refused(source: ProjectAnswerSource, error: string): ProjectRefusal {
  return { success: false, source, error };
}

/** Another account has signed in, or the same one has signed in again. */
export const ACCOUNT_CHANGED = Object.freeze(refused('account-mismatch', 'project_write_account_changed'));

export const AUTH_UNAVAILABLE = Object.freeze(refused('auth-unavailable', 'project_auth_unavailable'));

const DENIED = {
  read: '[project:read] RLS denied — policy/grant misconfig:',
  board: '[board:write] RLS denied — policy/grant misconfig:',
  folder: '[project:write] RLS denied — policy/grant misconfig:',
  delete: '[project:delete] RLS/EXECUTE denied — grant/policy misconfig:',
} as const;

/**
 * Logs a failed request. If the back end denied permission, the log says where to look, because the cause is not on
 * this computer.
 */
export function logRemoteFailure(request: keyof typeof DENIED, text: string, error: unknown): void {
  if (codeOf(error) === '42501') console.error(DENIED[request], messageOf(error));
  console.warn(text, messageOf(error));
}
