/**
 * How the commands end. A failed write never falls back to this computer's copy, and a failed step after a confirmed
 * write never makes it a failure.
 */

import type { BoardWriteError } from '../../../../shared/board/saving/boardWriteError.ts';
import type { StaleBoardFacts } from '../../../../shared/channels/project.ts';
import type { ProjectRefusal, ProjectSuccess, ProjectWarning } from '../../../../shared/channels/projectAnswers.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { ProjectUserWriteContext } from '../projectAccount.ts';
import type { ProjectParts } from '../projectParts.ts';
import { refused } from '../projectRefusals.ts';

/** Nobody is signed in, or the session cannot be used now: the copy alone changes, and the answer says so. */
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
  /** The copy's own word for "no such row", and what is answered then: the wish is fulfilled already. */
  missing: string;
  nothing: Nothing;
}

/** The server proved that it holds no such row for this account, so only the copy is left to remove. */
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

/** Null when the step failed; the warning tells why. */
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

/** Skipped when another account has taken over: its copy must not get this one's rows. */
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

/** With what the server told about the row that it left as it is. */
export function failedWrite(
  error: unknown,
  facts: readonly (keyof StaleBoardFacts)[],
): ProjectRefusal & StaleBoardFacts {
  const told: Partial<BoardWriteError> = recordOf(error);
  const known = facts.filter((fact) => told[fact] !== undefined).map((fact) => [fact, told[fact]]);
  return { ...refused('supabase-error', messageOf(error)), code: codeOf(error), ...Object.fromEntries(known) };
}
