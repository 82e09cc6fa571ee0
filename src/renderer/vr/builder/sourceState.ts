import type { SourceStatus } from './tour/tourSession.ts';

export type SourceProblem =
  'conflict' | 'personal-conflict' | 'editor' | 'offline' | 'removed' | 'deleted' | 'read-only' | 'refused' | 'unsent';

const PROBLEMS: Readonly<Record<string, SourceProblem>> = {
  vr_team_source_local_conflict: 'conflict',
  vr_personal_source_local_conflict: 'personal-conflict',
  vr_team_source_revision_conflict: 'conflict',
  vr_personal_source_revision_conflict: 'personal-conflict',
  vr_source_unreachable: 'offline',
  vr_team_source_forbidden: 'removed',
  vr_team_source_not_found: 'deleted',
  vr_personal_source_not_found: 'deleted',
};

/** Returns the most urgent reason why edits can't be saved or sent, or null if there is none. */
export function sourceProblemOf(
  { readOnly, error, editor, dirty }: SourceStatus,
  saveError: string | null,
): SourceProblem | null {
  const known = error ? PROBLEMS[error] : undefined;
  if (known) return known;
  if (readOnly) return editor ? 'editor' : 'read-only';
  if (saveError) return 'refused';
  // The edits are saved on this computer, but were not sent to colleagues, for example because a file is too large.
  return error && dirty ? 'unsent' : null;
}
