/** Moves projects that an older version stored in the page to the main process. Runs once on each computer. */
import { useEffect } from 'react';
import { hasBoardBodyFields, isBoardBodyLoaded } from '../../../shared/board/rows/boardBodyLoadState.ts';
import type { ProjectCalls } from '../../../shared/channels/project.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import {
  captureAccountScope,
  hasDesktopBridge,
  invokeMain,
  isAccountMismatch,
  isAccountScopeCurrent,
  onMainEvent,
} from '../../bridge/index.ts';
import { projectsStorage } from '../state/projectsPayload.ts';
import { NO_PROJECTS, type ProjectsState } from '../state/projectsState.ts';

type Migration = ProjectCalls['project:migrate-from-localstorage'];
type MigrationAnswer = Migration['answer'];

/**
 * The hook only checks whether this key has a value; the stored time itself is not evaluated here.
 */
export const localProjectMigrationFlagKey = 'tarvexbrd.localProjectsMigrated';

const ACCOUNT_MISMATCH = Object.freeze({
  success: false,
  source: 'account-mismatch',
  error: 'project_write_account_changed',
} as const);

export interface LocalMigrationParts {
  flush?: () => void;
  read?: () => ProjectsState | null;
  invokeMigration?: (data: Migration['argument']) => Promise<MigrationAnswer>;
  storage?: Pick<Storage, 'setItem'>;
  now?: () => Date;
}

/**
 * Checks the account before reading, before sending and after the answer, because the projects
 * read here must not be sent or marked as moved for someone else.
 */
export async function migrateLocalProjectsToMain({
  flush = projectsStorage.flush,
  read = projectsStorage.loadFromStorage,
  invokeMigration = (data) => invokeMain('project:migrate-from-localstorage', data),
  storage = localStorage,
  now = () => new Date(),
}: LocalMigrationParts = {}): Promise<MigrationAnswer> {
  const scope = captureAccountScope();
  if (!scope.userId) return ACCOUNT_MISMATCH;
  // Must come before the read, so that changes still waiting to be stored are included.
  flush();
  const { projects, currentProjectId, currentBoardId } = read() ?? NO_PROJECTS;
  if (!isAccountScopeCurrent(scope)) return ACCOUNT_MISMATCH;
  const answer = await invokeMigration({
    // Skip rows without content, because they would be imported as empty boards.
    projects: projects.flatMap((project) => {
      // A project with three boards, of which one has content, is sent with that one. A project
      // without any such board is left out entirely.
      const boards = project.boards.filter((board) => isBoardBodyLoaded(board) && hasBoardBodyFields(board));
      return boards.length > 0 ? [{ ...project, boards }] : [];
    }),
    currentProjectId,
    currentBoardId,
    expectedUserId: scope.userId,
  });
  // The account may have changed during the call. The flag then stays unset, so the next start can
  // try again.
  if (!isAccountScopeCurrent(scope)) return ACCOUNT_MISMATCH;
  // A failed answer leaves the flag unset, too.
  if (answer.success) storage.setItem(localProjectMigrationFlagKey, now().toISOString());
  return answer;
}

export function useLocalProjectMigration(): void {
  useEffect(() => {
    // With the flag set, no listener is registered, and later requests from the main process find
    // no handler here.
    if (!hasDesktopBridge() || localStorage.getItem(localProjectMigrationFlagKey)) return;
    // The returned value serves as the cleanup of the effect when the component unmounts.
    return onMainEvent('project:request-migration-data', async () => {
      try {
        const answer = await migrateLocalProjectsToMain();
        // A changed account is an expected outcome and is not logged.
        if (!answer.success && !isAccountMismatch(answer)) {
          console.warn('[useProjectStore] SQLite migration failed:', answer);
        }
      } catch (error) {
        console.warn('[useProjectStore] SQLite migration error:', messageOf(error));
      }
    });
  }, []);
}
