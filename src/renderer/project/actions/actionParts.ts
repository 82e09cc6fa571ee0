/** What every change of the projects needs, and how a refused one is told. */

import type { ProjectRefusal } from '../../../shared/channels/projectAnswers.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { currentExpectedUserId, type InvokeMain } from '../../bridge/index.ts';
import type { BoardRows } from '../saving/boardRows.ts';
import type { LocalBodies } from '../saving/localBodies.ts';
import type { OpenBoards } from '../session/openBoards.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import type { SyncResult } from '../sync/projectSync.ts';

export interface ActionParts {
  projects: ProjectStore;
  openBoards: OpenBoards;
  rows: BoardRows;
  kept: LocalBodies;
  invoke: InvokeMain;
  sync: () => Promise<SyncResult>;
  /** A list that was asked for before this ends is too old to be shown. */
  changing: <Result>(change: () => Promise<Result>) => Promise<Result>;
}

export const NOT_SAVED_ONLINE = 'project_not_saved_online';

/** The answer of a change that the server has confirmed; everything else is thrown with its code. */
export function confirmed<Answer extends { success: boolean }>(
  answer: Answer | ProjectRefusal | null | undefined,
): Extract<Answer, { success: true }> {
  const { success, source, code, error } = recordOf(answer);
  if (success !== true) throw codedError(String(code || error || 'project_change_failed'));
  // Only this computer's copy was changed, and the next list takes that back.
  if (source === 'sqlite-fallback') throw codedError(NOT_SAVED_ONLINE);
  return answer as Extract<Answer, { success: true }>;
}

export function requireUserId(): string {
  const userId = currentExpectedUserId();
  if (!userId) throw codedError('project_write_account_changed');
  return userId;
}
