import type { SourceStatus } from './tour/tourSession.ts';

export type SourceProblem =
  'conflict' | 'personal-conflict' | 'editor' | 'offline' | 'read-only' | 'refused' | 'unsent';

const CONFLICTS: Readonly<Record<string, SourceProblem>> = {
  vr_team_source_local_conflict: 'conflict',
  vr_personal_source_local_conflict: 'personal-conflict',
  vr_team_source_revision_conflict: 'conflict',
  vr_personal_source_revision_conflict: 'personal-conflict',
  vr_source_unreachable: 'offline',
};

/** What stands between the user and saving, the most pressing first. Null while all is well. */
export function sourceProblemOf(
  { readOnly, error, editor, dirty }: SourceStatus,
  saveError: string | null,
): SourceProblem | null {
  const known = error ? CONFLICTS[error] : undefined;
  if (known) return known;
  if (readOnly) return editor ? 'editor' : 'read-only';
  if (saveError) return 'refused';
  // Saved on this computer, but colleagues don't get it, for example because a file is too large for the cloud.
  return error && dirty ? 'unsent' : null;
}
