/**
 * The results of project commands. After a failed write to the server, the local copy is not changed. After a
 * successful one, errors in later steps are only warnings.
 */

import type { BoardWriteError } from '../../../../shared/board/saving/boardWriteError.ts';
import type { StaleBoardFacts } from '../../../../shared/channels/project.ts';
import type { ProjectRefusal, ProjectSuccess, ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import type { ProjectParts } from '../projectParts.ts';
import { refused } from '../projectRefusals.ts';

/** Changes only the local copy, because nobody is signed in or the session can't be used. The answer says so. */
export async function changeLocalCopy<Receipt extends object>(
  change: () => Promise<Receipt>,
): Promise<(ProjectSuccess & Receipt) | ProjectRefusal> {
  try {
    return { success: true, source: 'sqlite-fallback', reason: 'no-user-or-supabase', ...(await change()) };
  } catch (error) {
    return refused('sqlite-fallback', messageOf(error));
  }
}

interface LocalRemoval<Receipt, Nothing> {
  remove: () => Promise<Receipt>;
  /**
   * The local copy's error message for a missing row. In that case, `nothing` is returned as a success, because the row
   * is already gone.
   */
  missing: string;
  nothing: Nothing;
}

/** The server has confirmed that the account has no such row, so only the local copy is deleted. */
export async function removeLocalOnly<Receipt extends object, Nothing extends object>(
  reason: string,
  { remove, missing, nothing }: LocalRemoval<Receipt, Nothing>,
): Promise<(ProjectSuccess & (Receipt | Nothing)) | ProjectRefusal> {
  const done = { success: true, source: 'sqlite-local-only', requiresRemoteReload: true } as const;
  try {
    return { ...done, reason, ...(await remove()) };
  } catch (error) {
    return messageOf(error) === missing ? { ...done, ...nothing } : refused('sqlite-local-only', messageOf(error));
  }
}

/** Returns null if the step fails, and adds a warning with the reason. */
export async function warnOnFailure<Result>(
  warnings: ProjectWarning[],
  warning: ProjectWarning & { log: string },
  step: () => Promise<Result>,
): Promise<Result | null> {
  try {
    return await step();
  } catch (error) {
    warn(warnings, warning, error);
    return null;
  }
}

export function warn(
  warnings: ProjectWarning[],
  { log, ...warning }: ProjectWarning & { log: string },
  error: unknown,
): void {
  warnings.push({ ...warning, error: messageOf(error) });
  console.warn(log, warning.projectId ?? warning.boardId ?? '', messageOf(error));
}

/** Does nothing if the account has changed, because rows of one account must not be stored for another. */
export async function updateCopy(
  { account }: Pick<ProjectParts, 'account'>,
  context: ProjectUserWriteContext,
  warnings: ProjectWarning[],
  { log, update }: { log: string; update: () => Promise<unknown> },
): Promise<void> {
  if (account.isContextCurrent(context)) {
    await warnOnFailure(warnings, { code: 'sqlite_cache_update_failed', log }, update);
  } else {
    warnings.push({ code: 'sqlite_cache_skipped_account_changed' });
  }
}

/** Adds the server's current values of the row that it did not change. */
export function failedWrite(
  error: unknown,
  facts: readonly (keyof StaleBoardFacts)[] = [],
): ProjectRefusal & StaleBoardFacts {
  const told: Partial<BoardWriteError> = recordOf(error);
  const known = facts.filter((fact) => told[fact] !== undefined).map((fact) => [fact, told[fact]]);
  return { ...refused('supabase-error', messageOf(error)), code: codeOf(error), ...Object.fromEntries(known) };
}
