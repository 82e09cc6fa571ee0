import { pause } from '../../../shared/async/pause.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import type { SkippedItemCounts } from '../../../shared/channels/project.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { commonFailureOf } from '../../platform/errors/commonFailures.ts';
import type { BoardRows } from '../saving/boardRows.ts';

export interface CopyResult {
  boardId: ProjectId;
  /** False if the copy can lack the latest edits. */
  isWhole: boolean;
  skipped: SkippedItemCounts | undefined;
}

interface CopyOutcome<Answer> {
  answer: Answer;
  /**
   * True if an earlier attempt has made the copy, and the source may have changed since, or if office files have edits that
   * could not be uploaded.
   */
  isOutdated: boolean;
}

const RETRY_AFTER_MS = [1_000, 4_000];
/** The versions of the sources when their copies were first requested, by the ids of the copies. */
const firstVersions = new Map<string, number | null>();

/** Returns null if the version is unknown: edits of shared boards don't change the revision. */
export function versionOf(source: BoardRecord | undefined, rows: BoardRows): number | null {
  return source?.collaborationSharingMode === 'private' ? rows.revisionOf(source.id) : null;
}

/**
 * Repeats the request if its answer may have been lost. The server makes only one copy for each id. Otherwise, users would
 * read that the copy has failed, and choosing the command again would make a second one.
 */
export async function requestCopy<Answer>(
  { id, version }: { id: string; version: number | null },
  ask: () => Promise<Answer>,
): Promise<CopyOutcome<Answer>> {
  const first = firstVersions.get(id);
  if (first === undefined) firstVersions.set(id, version);
  const isSameVersion = first === undefined || (first !== null && first === version);
  let answer = await ask();
  for (const delay of RETRY_AFTER_MS) {
    if (!isLost(answer)) break;
    await pause(delay);
    answer = await ask();
  }
  const { replay, lacksFileEdits } = recordOf(answer);
  return { answer, isOutdated: (!isSameVersion && replay === true) || lacksFileEdits === true };
}

function isLost(answer: unknown): boolean {
  const { success, error, code } = recordOf(answer);
  return success !== true && ['offline', 'serverBusy'].includes(commonFailureOf({ code, message: error }) ?? '');
}
