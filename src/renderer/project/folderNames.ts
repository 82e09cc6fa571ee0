import { SHARED_PROJECT_ID, TEAM_EXTERNAL_PROJECT_ID } from '../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { i18n } from '../locales/index.ts';
import { DEFAULT_FOLDER_NAME } from './actions/folders.ts';

/** Folders that the program makes itself carry a mark for a name. The page that asks has loaded the texts of "tools". */
export function folderNameOf(folder: ProjectRecord): string {
  if (folder.id === SHARED_PROJECT_ID) return i18n.t('common:boardList.where.shared');
  if (folder.id === TEAM_EXTERNAL_PROJECT_ID) return i18n.t('common:boardList.where.guest');
  return folder.name && folder.name !== DEFAULT_FOLDER_NAME ? folder.name : i18n.t('tools:project.general');
}

/** The name of the team that a folder belongs to. */
export function teamNameOf(folder: ProjectRecord | undefined): string {
  return folder?.organizationName || i18n.t('common:boardList.ownerTeamNoName');
}

/** Every team has a folder with the same name, so the team is named too. */
export function folderWithTeam(folder: ProjectRecord): string {
  return folder.organizationId ? `${teamNameOf(folder)} / ${folderNameOf(folder)}` : folderNameOf(folder);
}
