import { SHARED_PROJECT_ID, TEAM_EXTERNAL_PROJECT_ID } from '../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { i18n } from '../locales/index.ts';
import { DEFAULT_FOLDER_NAME } from './actions/folders.ts';

/**
 * Folders that the program creates have an internal name, so their title is translated. Load the "tools" texts first.
 */
export function folderNameOf(folder: ProjectRecord): string {
  if (folder.id === SHARED_PROJECT_ID) return i18n.t('common:boardList.where.shared');
  if (folder.id === TEAM_EXTERNAL_PROJECT_ID) return i18n.t('common:boardList.where.guest');
  return folder.name && folder.name !== DEFAULT_FOLDER_NAME ? folder.name : i18n.t('tools:project.general');
}

/** Returns the name of the team that owns the folder, or a general label if it has none. */
export function teamNameOf(folder: ProjectRecord | undefined): string {
  return folder?.organizationName || i18n.t('common:boardList.ownerTeamNoName');
}

/** Adds the team's name, because the general folders of all teams have the same title. */
export function folderWithTeam(folder: ProjectRecord): string {
  return folder.organizationId ? `${teamNameOf(folder)} / ${folderNameOf(folder)}` : folderNameOf(folder);
}
