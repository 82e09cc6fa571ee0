/** Shared dependencies and helpers of all changes to projects. */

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
  localBodies: LocalBodies;
  invoke: InvokeMain;
  sync: () => Promise<SyncResult>;
  /** Wraps a change. Lists that were requested before it ends are outdated and not shown. */
  changing: <Result>(change: () => Promise<Result>) => Promise<Result>;
}

export const NOT_SAVED_ONLINE = 'project_not_saved_online';

/** Returns the answer if the server confirmed the change. Otherwise throws an error with the server's code. */
export function confirmed<Answer extends { success: boolean }>(
  answer: Answer | ProjectRefusal | null | undefined,
): Extract<Answer, { success: true }> {
  const { success, source, code, error } = recordOf(answer);
  if (success !== true) {
    const message = String(error || code || 'project_change_failed');
    throw codedError(String(code || message), { message });
  }
  // Only the copy on this computer was changed, and the next list from the server would revert it.
  if (source === 'sqlite-fallback') throw codedError(NOT_SAVED_ONLINE);
  return answer as Extract<Answer, { success: true }>;
}

export function requireUserId(): string {
  const userId = currentExpectedUserId();
  if (!userId) throw codedError('project_write_account_changed');
  return userId;
}
