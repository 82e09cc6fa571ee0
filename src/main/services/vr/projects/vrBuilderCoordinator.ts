/** The tours of an account on this computer. Errors are thrown; the channels convert them to answers. */

import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createVrProjectIn } from '../../../../shared/vr/newTour.ts';
import {
  createEmptyVrProject,
  DEFAULT_PROJECT_TITLE,
  type NoVrProject,
  normalizeVrProject,
  resolveVrProjectStartSceneId,
  touchVrProject,
  withVrProjectTitle,
} from '../../../../shared/vr/project.ts';
import { cleanNullableString, cleanString } from '../../../../shared/vr/values.ts';
import { assertProjectId, isProjectId, vrConfigPath, vrProjectDir, vrProjectRoot } from '../account/vrPaths.ts';
import { enqueueVrProjectMutation } from '../account/vrProjectMutationQueue.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { referenceImportedVrAssets } from '../assets/vrImportAssetCopy.ts';
import type { VrLocalAssetGc } from '../assets/vrLocalAssetGcService.ts';
import { loadStoredProject, readStoredProject, writeProjectFile } from './vrProjectFile.ts';
import { collectImportedProjectAssetIds, validateProjectReferenceShape } from './vrProjectReferences.ts';
import { mergeImportedProjectAsType } from './vrProjectTypeImport.ts';

export type VrBuilderCoordinator = ReturnType<typeof createVrBuilderCoordinator>;

/**
 * Added to the source's title if the caller gives none, so 'Loft' becomes 'Loft (복사본)'.
 */
const COPY_SUFFIX = ' (복사본)';

/**
 * Public methods that write do so in a task of the mutation queue. The two helpers below don't
 * enter the queue themselves, so they may only be called from such a task.
 */
export function createVrBuilderCoordinator({
  scheduleUnreferencedVrAssetsExclusive: scheduleUnreferenced,
}: Pick<VrLocalAssetGc, 'scheduleUnreferencedVrAssetsExclusive'>) {
  async function replaceProject(incoming: VrProject): Promise<{ project: VrProject; gcCleanupDeferred: boolean }> {
    // Asked before the write creates the file. A damaged file reads as an empty object, just like
    // a missing one, and only this tells them apart: a damaged one ends with gcCleanupDeferred
    // true, a new tour with false.
    const existed = await files.exists(vrConfigPath(incoming.id));
    const stored = await readStoredProject(incoming.id);
    const project = touchVrProject(withStoredBinding(incoming, normalizeVrProject(stored)));
    // Must succeed before assets are released. Otherwise a failed write would leave a stored tour
    // whose assets are already scheduled for deletion.
    await writeProjectFile(project);
    return { project, gcCleanupDeferred: existed && !(await releaseAssets(project.id, stored, project)) };
  }

  /** Returns false if this fails. The tour itself is already saved, and a later start finds the unused assets. */
  async function releaseAssets(tourId: TourId, stored: object, project: VrProject | null): Promise<boolean> {
    try {
      // Must come before collecting, which normalizes the project and would silently pass over
      // unreadable parts. A stored tour that fails here releases nothing.
      validateProjectReferenceShape(stored, tourId);
      // For a deleted tour, `project` is null and this set is empty, so all of its assets are
      // released.
      const shown = new Set(collectImportedProjectAssetIds(project));
      // If the stored tour used a and b and the new one uses b and c, only a is scheduled. Other
      // tours are not considered here, though they may share the asset.
      await scheduleUnreferenced(collectImportedProjectAssetIds(stored).filter((assetId) => !shown.has(assetId)));
      return true;
    } catch (error) {
      console.warn('[vr] unused assets are left for a later start:', error);
      return false;
    }
  }

  return {
    /** Without `persist`, nothing is written before the first save. */
    async createProject({ title, language, persist }: { title?: unknown; language?: unknown; persist?: unknown }) {
      const project = createVrProjectIn(language, title);
      // Any other value than `true` itself, even a truthy one, leaves the tour unsaved.
      if (persist === true) await enqueueVrProjectMutation(() => writeProjectFile(project));
      return { project };
    },

    loadProject: async (projectId: unknown) => ({ project: await loadStoredProject(projectId) }),

    async saveConfig(incoming: unknown) {
      // Done before queueing, so input without a usable project is rejected without waiting for
      // other tasks.
      const project = normalizeVrProject(incoming);
      if (!project?.id) throw codedError('project_required');
      return enqueueVrProjectMutation(() => replaceProject(project));
    },

    async importProjectAsType({ project, sourceProjectId }: { project: unknown; sourceProjectId: unknown }) {
      const targetId = cleanNullableString(recordOf(project).id);
      if (!targetId) throw codedError('target_project_required');
      // Both ids are validated before they are compared. A tour can't be merged into itself.
      if (assertProjectId(sourceProjectId) === assertProjectId(targetId)) throw codedError('vr_import_same_project');
      return enqueueVrProjectMutation(async () => {
        // Throws if an asset file of the source is missing or has the wrong size. Nothing has been
        // written by then, so the target stays as it was.
        await referenceImportedVrAssets(await loadStoredProject(sourceProjectId));
        // Read again in its stored form, because the merge reports option sets that normalizing
        // would drop. The target is the project passed in, so unsaved changes of the window are
        // saved with it.
        const merged = mergeImportedProjectAsType(project, await readStoredProject(sourceProjectId));
        // The order matters: the saved project, with its new time and stored binding, replaces the
        // merged one.
        return { ...merged, ...(await replaceProject(merged.project)) };
      });
    },

    /** Newest first. An entry that can't be read must not hide the other tours. */
    async listProjects(): Promise<{ projects: VrProjectListEntry[] }> {
      // An account without tours gets an empty list instead of an error for a missing folder.
      await files.ensureDir(vrProjectRoot());
      const entries = await files.readDir(vrProjectRoot(), { withFileTypes: true });
      // Links and plain files are left out, whatever their names.
      const folders = entries.filter((entry) => entry.isDirectory() && isProjectId(entry.name));
      const stored = await Promise.all(
        folders.map(({ name }) =>
          readStoredProject(name).catch((error): LooseRecord => {
            console.warn('[vr] a tour is missing in the list:', name, messageOf(error));
            return {};
          }),
        ),
      );
      // Missing, damaged and unreadable tours have all become objects without an id.
      const projects = stored.filter(({ id }) => id).map(listEntryOf);
      // The arguments are swapped to sort in descending order.
      return { projects: projects.sort((one, other) => compareTimes(other.updatedAt, one.updatedAt)) };
    },

    async deleteProject(id: unknown) {
      const projectId = assertProjectId(id);
      return enqueueVrProjectMutation(async () => {
        // Looks for the folder, not the config file, so a folder left by an interrupted first save
        // can be deleted too.
        const deleted = await files.exists(vrProjectDir(projectId));
        // The assets must be read before the folder is gone. If reading throws, nothing is
        // removed.
        const stored = await readStoredProject(projectId);
        await files.removeDir(vrProjectDir(projectId));
        return { projectId, deleted, gcCleanupDeferred: deleted && !(await releaseAssets(projectId, stored, null)) };
      });
    },

    async duplicateProject(projectId: unknown, title?: string) {
      return enqueueVrProjectMutation(async () => {
        // Loaded inside the task, so that saves queued earlier are part of the copy.
        const source = await loadStoredProject(projectId);
        const assetIds = await referenceImportedVrAssets(source);
        const project = copyOfProject(source, title);
        // Written directly, because a new id replaces no stored tour: there is no binding to keep
        // and no asset to release.
        await writeProjectFile(project);
        return { project, projectId: project.id, assetCount: assetIds.length };
      });
    },
  };
}

/** Returns an independent copy, which is neither published nor bound to a cloud copy. */
export function copyOfProject({ teamSource, personalSource, ...source }: VrProject, copyTitle?: string): VrProject {
  const fresh = createEmptyVrProject(
    cleanString(copyTitle, cleanString(source.title, DEFAULT_PROJECT_TITLE) + COPY_SUFFIX),
  );
  // These fields come from an empty tour, everything else from the source. They are spread last
  // below, so that the source's id, times and publication can't survive in the copy.
  const { id, title = DEFAULT_PROJECT_TITLE, createdAt, updatedAt, status, publishedAt, expiresAt, publishUrl } = fresh;
  return { ...withVrProjectTitle(source, title), id, createdAt, updatedAt, status, publishedAt, expiresAt, publishUrl };
}

/** Keeps the stored binding to the cloud copy, because the one from a window may be outdated. */
function withStoredBinding(
  { teamSource: _, personalSource: __, ...project }: VrProject,
  stored: VrProject | NoVrProject,
): VrProject {
  // Without a stored tour, the incoming binding is dropped as well.
  if (!stored?.id) return project;
  const { teamSource, personalSource } = stored;
  // A binding that is absent adds no key at all, not one with an undefined value.
  return { ...project, ...(teamSource && { teamSource }), ...(personalSource && { personalSource }) };
}

/**
 * Gets the stored form, which has not been normalized, so each value is checked or given a default
 * here.
 */
function listEntryOf(project: Readonly<Record<string, unknown>>): VrProjectListEntry {
  const scenes = recordOf(project.scenes);
  const startScene = recordOf(memberOf(scenes, resolveVrProjectStartSceneId(project) ?? ''));
  const createdAt = cleanNullableString(project.createdAt);
  // The team's copy takes precedence if a tour has both bindings.
  const { revision } = recordOf(project.teamSource ?? project.personalSource);
  return {
    id: String(project.id),
    title: cleanString(project.title, DEFAULT_PROJECT_TITLE),
    thumbnailAssetId: cleanNullableString(recordOf(recordOf(startScene.image).thumbnail).assetId),
    updatedAt: cleanNullableString(project.updatedAt) ?? createdAt,
    createdAt,
    sceneCount: Object.keys(scenes).length,
    status: cleanString(project.status, 'draft'),
    ...(typeof revision === 'number' && { cloudRevision: revision }),
  };
}

function compareTimes(one: string | null, other: string | null): number {
  // Compares the times as text. A missing time counts as the smallest, so such a tour comes last
  // in the list.
  return (one ?? '').localeCompare(other ?? '');
}
