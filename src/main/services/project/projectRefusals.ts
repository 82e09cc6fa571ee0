/** Answers that several operations give instead of doing their work. */

import type { ProjectAnswerSource, ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';

export function refused(source: ProjectAnswerSource, error: string): ProjectRefusal {
  return { success: false, source, error };
}

/** Another account, or another sign-in of it, has taken over. */
export const ACCOUNT_CHANGED = Object.freeze(refused('account-mismatch', 'project_write_account_changed'));

export const AUTH_UNAVAILABLE = Object.freeze(refused('auth-unavailable', 'project_auth_unavailable'));

/** The back end's refusal of a permission is nobody's fault at this computer, so the log says where to look. */
export function logRemoteFailure(text: string, error: unknown): void {
  if (codeOf(error) === '42501') console.error('[project] RLS denied — policy/grant misconfig:', messageOf(error));
  console.warn(text, messageOf(error));
}
