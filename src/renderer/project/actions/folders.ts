/** Actions for project folders. Every account has a general folder, which is created when it is first needed. */

import { isProjectReadOnly } from '../../../shared/board/access/boardAccessMode.ts';
import type { ProjectRecord } from '../../../shared/board/records.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderId } from '../../../shared/ids.ts';
import { requestProjectCatalogEntry } from '../records/serverBoard.ts';
import { appendProjectIfAbsent } from '../state/projectChanges.ts';
import { type ActionParts, confirmed, requireUserId } from './actionParts.ts';

export const DEFAULT_FOLDER_NAME = '__default__';

/**
 * Use the same id for all attempts: the server answers a repeated request with the folder that it has already created.
 */
export function createFolderId(): string {
  return `proj_${crypto.randomUUID()}`;
}

export type FolderActions = ReturnType<typeof createFolders>;

export function createFolders({ projects, invoke, sync, changing }: ActionParts) {
  const { store } = projects;
  /** Excludes folders that exist only on this computer, because the server could not create anything in them. */
  const ownFolders = () =>
    store.getState().projects.filter((project) => !isProjectReadOnly(project) && project.isOnlyHere !== true);

  async function createFolder(name: string, projectId = createFolderId()): Promise<string> {
    const answer = await changing(() => requestProjectCatalogEntry({ projectId, name: name.trim() }, { invoke }));
    const { catalog } = confirmed(answer);
    const { name: folderName, isDefault, createdAt, updatedAt } = catalog;
    const folder = { id: catalog.projectId, name: folderName, isDefault, createdAt, updatedAt, boards: [] };
    const next = appendProjectIfAbsent(store.getState().projects, folder);
    if (next) projects.commitProjects(next);
    return folder.id;
  }

  /** Returns the requested folder if it exists, otherwise the general one. */
  async function ensureFolder(folderId?: FolderId | null): Promise<string> {
    const folderOf = () =>
      ownFolders().find(({ id }) => id === folderId) ?? ownFolders().find(({ isDefault }) => isDefault);
    const known = folderOf();
    if (known) return known.id;
    try {
      return await createFolder(DEFAULT_FOLDER_NAME);
    } catch (error) {
      // Another computer of the account may have just created it.
      await sync();
      const found = folderOf();
      if (found) return found.id;
      throw error;
    }
  }

  return {
    createFolder,
    ensureFolder,

    async renameFolder(folderId: FolderId, name: string): Promise<void> {
      const expectedUserId = requireUserId();
      const answer = await changing(() =>
        invoke('project:update-project-metadata', { expectedUserId, projectId: folderId, name: name.trim() }),
      );
      const { updatedAt } = confirmed(answer);
      patchFolder(folderId, { name: name.trim(), updatedAt });
    },

    /** Moves its projects to the general folder. */
    async deleteFolder(folderId: FolderId): Promise<void> {
      const folder = ownFolders().find(({ id }) => id === folderId);
      if (folder?.isDefault) throw codedError('default_project_delete_refused');
      const expectedUserId = requireUserId();
      // An account that created its own folders first has no general folder yet, and the server needs one.
      const targetProjectId = await ensureFolder();
      const answer = await changing(() =>
        invoke('project:delete', { expectedUserId, projectId: folderId, targetProjectId }),
      );
      confirmed(answer);
      await sync();
    },
  };

  function patchFolder(folderId: FolderId, patch: Partial<ProjectRecord>): void {
    const next = store.getState().projects.map((one) => (one.id === folderId ? { ...one, ...patch } : one));
    projects.commitProjects(next);
  }
}
