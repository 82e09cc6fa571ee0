/** Reads and writes the stored form of a tour. Only tasks in the mutation queue may write it. */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { readJsonIfSound } from '../../../utils/damagedFiles.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { vrConfigPath, vrProjectDir } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { validateProjectReferenceShape } from './vrProjectReferences.ts';

/** The suffix of the temporary file. An interrupted write leaves it, and the next write deletes it. */
const STAGING_SUFFIX = '.save-tmp';

const durableFiles = createDurableFiles(files);

/**
 * Returns an empty object if the project is missing or damaged. Throws if it can't be read at the moment, because the next
 * save would remove its link to the cloud copy.
 */
export async function readStoredProject(projectId: unknown): Promise<LooseRecord> {
  return recordOf(await readJsonIfSound(vrConfigPath(projectId), files));
}

export async function loadStoredProject(projectId: unknown): Promise<VrProject> {
  const project = normalizeVrProject(await readStoredProject(projectId));
  if (!project?.id) throw codedError('vr_project_not_found');
  return project;
}

/** For deleting unused assets. Throws unless all assets of the project can be found in it. */
export async function readProjectStrictly(tourId: TourId): Promise<unknown> {
  try {
    const names = await files.readDir(vrProjectDir(tourId));
    // A crash during the first save leaves only a temporary file. Such a project never existed.
    if (names.every((name) => name.endsWith(STAGING_SUFFIX))) return null;
    const project: unknown = JSON.parse(await files.readFile(vrConfigPath(tourId), 'utf8'));
    validateProjectReferenceShape(project, tourId);
    return project;
  } catch (cause) {
    throw codedError(`vr_local_asset_gc_project_scan_failed:${tourId}`, { cause });
  }
}

/** After a crash, the file has either its old or its new content. */
export async function writeProjectFile(project: VrProject): Promise<void> {
  const path = vrConfigPath(project.id);
  const staging = path + STAGING_SUFFIX;
  await files.ensureDir(vrProjectDir(project.id));
  await files.removeFile(staging);
  await durableFiles.replace(path, JSON.stringify(project, null, 2), staging);
}
