import type { ProjectRecord } from '../../shared/board/records.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import type { FolderId } from '../../shared/ids.ts';
import { i18n } from '../locales/index.ts';
import { openPage, openPageFromHere, placeOf } from '../platform/pages/navigation.ts';
import { describeAccessChange, readAccessChange } from '../project/access/folderAccess.ts';
import { createFolderId } from '../project/actions/folders.ts';
import { showChangeFailure } from '../project/commands/changeFailure.ts';
import { change } from '../project/commands/projectCommands.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { boardSharing, projectActions, projects } from '../project/index.ts';
import { addToast, confirm } from '../ui/index.ts';

export async function createFolder(name: string): Promise<void> {
  const openNext = openPageFromHere();
  const id = createFolderId();
  const create = async () => openNext('home', { in: await projectActions.createFolder(name, { id }) });
  await change(create);
}

export async function createTeamFolder(beside: ProjectRecord, name: string): Promise<void> {
  const openNext = openPageFromHere();
  const replaceKey = 'team-folder-create';
  try {
    openNext('home', { in: await projectActions.createFolder(name, { beside }) });
    addToast({ type: 'success', message: i18n.t('tools:project.teamFolderCreated'), replaceKey });
  } catch (error) {
    console.warn('[teams] a folder was not created:', messageOf(error));
    await showChangeFailure(i18n.t('tools:project.teamFolderCreateFailed'), error, {
      replaceKey,
      retry: () => createTeamFolder(beside, name),
    });
  }
}

export async function renameFolder(folderId: FolderId, name: string): Promise<void> {
  await change(() => projectActions.renameFolder(folderId, name));
}

export async function deleteFolder(folder: ProjectRecord): Promise<void> {
  if (folder.isDefault) {
    addToast({ message: i18n.t('tools:project.generalStays', { general: folderNameOf(folder) }) });
    return;
  }
  const isBeside = ({ organizationId = null }: ProjectRecord) => organizationId === (folder.organizationId ?? null);
  // The user may have renamed the general folder.
  const target = projects.store.getState().projects.find((other) => other.isDefault && isBeside(other));
  const general = target ? folderNameOf(target) : i18n.t('tools:project.general');
  await change(async () => {
    const move = { boards: folder.boards, from: folder.id, to: target?.id ?? null };
    const accessChange = folder.organizationId
      ? null
      : describeAccessChange(await readAccessChange(move, boardSharing));
    const detail = i18n.t('tools:project.deleteFolderDetail', { general });
    const isAgreed = await confirm({
      title: i18n.t('tools:project.deleteFolderQuestion', { name: folderNameOf(folder) }),
      message: accessChange ? `${detail} ${accessChange}` : detail,
      confirmLabel: i18n.t('tools:project.deleteFolder'),
      danger: true,
    });
    if (!isAgreed) return;
    await projectActions.deleteFolder(folder.id);
    // The user may have deleted a folder that isn't open, or gone to another page in the meantime. The home page itself
    // leaves the folders of teams, because colleagues also delete them.
    const { route, params } = placeOf(location.hash);
    if (route === 'home' && params.in === folder.id && !folder.organizationId) openPage('home');
  });
}
