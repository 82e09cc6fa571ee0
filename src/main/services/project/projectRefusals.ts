/** Answers that several operations give instead of doing their work. */
import type { ProjectAnswerSource, ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';

export function refused(source: ProjectAnswerSource, error: string): ProjectRefusal {
  return { success: false, source, error };
}

/** Another account, or another sign-in of it, has taken over. */
export const ACCOUNT_CHANGED = Object.freeze(refused('account-mismatch', 'project_write_account_changed'));
