import {
  isBoardReadOnly,
  isTeamProjectAccess,
  SHARED_PROJECT_ID,
} from '../../../shared/board/access/boardAccessMode.ts';
import { isSharedWithOthersMode, readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';

export interface OwnedProject {
  id: string;
  name: string;
  /** True if other people are members. */
  members: boolean;
}

/** Returns the account's own shared projects, which their members lose when the account is deleted. */
export function sharedOwnProjects(folders: readonly ProjectRecord[]): OwnedProject[] {
  return folders
    .filter((folder) => folder.id !== SHARED_PROJECT_ID && !isTeamProjectAccess(folder))
    .flatMap((folder) => folder.boards)
    .filter((board) => !isBoardReadOnly(board) && isSharedWithOthersMode(readBoardSharingMode(board)))
    .map(({ id, name }) => ({ id, name, members: true }));
}
