/**
 * A board row refers to three places: the folder that is used for navigation, the folder that contains it, and the
 * workspace. Older rows lack the last two, so there is a fallback for each.
 */
import { firstPresent, type LooseRecord, recordOf } from '../../records/looseValues.ts';

type Board = LooseRecord | null | undefined;

export function personalProjectId(userId: string | null | undefined): string | null {
  return userId ? workspaceIdOf(userId) : null;
}

export function workspaceIdOf(userId: string): string {
  return `personal_${userId}`;
}

export function boardFolderIdFor(board: Board, fallbackProjectId?: string | null): string | null {
  const { boardFolderId, board_folder_id, projectId, project_id } = recordOf(board);
  return idOrNull(firstPresent(boardFolderId, board_folder_id, projectId, project_id, fallbackProjectId));
}

export function realProjectIdFor(
  board: Board,
  userId?: string | null,
  fallbackProjectId?: string | null,
): string | null {
  const { realProjectId, real_project_id } = recordOf(board);
  return idOrNull(firstPresent(realProjectId, real_project_id, fallbackProjectId, personalProjectId(userId)));
}

export function idOrNull(value: unknown): string | null {
  return value ? String(value) : null;
}
