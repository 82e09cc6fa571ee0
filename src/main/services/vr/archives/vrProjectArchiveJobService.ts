/**
 * Exports, backups and restores run as jobs. Each job has a folder with a manifest, which is on disk before any other
 * file is changed. After a crash, the job can therefore be undone: an incomplete file in one of the user's folders, or
 * the files of an incomplete restore.
 */

import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { truncateToBytes } from '../../../../shared/files/fileNames.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { readableTime } from '../../../../shared/records/shapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { authorizeVrTrustedExternalPath } from '../account/vrPathBoundary.ts';
import {
  isAssetId,
  isProjectId,
  vrAssetDir,
  vrConfigPath,
  vrProjectDir,
  vrProjectRoot,
  vrRootDir,
} from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { assertVrExportDestinationAuthorized, type VrExportSaveSelection } from '../exports/exportDestination.ts';
import { readProjectStrictly } from '../projects/vrProjectFile.ts';
import { collectImportedProjectAssetIds } from '../projects/vrProjectReferences.ts';

export interface ArchiveExportJob {
  readonly version: 1;
  readonly kind: 'export';
  readonly operationId: string;
  readonly createdAt: string;
  readonly finalPath: string;
  /** The new file while it is written: a hidden file next to the destination. */
  readonly tempPath: string;
  /** The old file, on systems that can't replace a file in one step. */
  readonly rollbackPath: string;
}

export interface ArchiveImportJob {
  readonly version: 1;
  readonly kind: 'import';
  readonly operationId: string;
  /** The id of the tour that the restore creates. */
  readonly projectId: TourId;
  readonly createdAt: string;
  readonly targets: readonly ArchiveImportTarget[];
}

export interface ArchiveImportTarget {
  readonly sourceAssetId: string;
  readonly targetAssetId: string;
  readonly extension: string;
}

export type VrProjectArchiveJob = ArchiveExportJob | ArchiveImportJob;

export interface ArchiveJobCleanup {
  cleanedCount: number;
  failureCount: number;
  /** The number of entries that were not checked this time. */
  remainingCount: number;
  failures: { operationId: string; code: string }[];
}

const OPERATION_ID = /^vr_archive_(?:export|import)_[0-9a-f]{32}$/;
const MAX_STARTUP_JOBS = 128;
/** Common file systems allow 255 bytes. The rest is for the additions to hidden names. */
const MAX_VISIBLE_NAME_BYTES = 180;

const job = { version: z.literal(1), operationId: z.string().regex(OPERATION_ID), createdAt: readableTime };
const path = z.string().min(1);
const assetId = z.custom<string>(isAssetId);
const manifestShape = z.discriminatedUnion('kind', [
  z.strictObject({ ...job, kind: z.literal('export'), finalPath: path, tempPath: path, rollbackPath: path }),
  z.strictObject({
    ...job,
    kind: z.literal('import'),
    projectId: z.custom<string>(isProjectId),
    targets: z.array(
      z.strictObject({ sourceAssetId: assetId, targetAssetId: assetId, extension: z.string().regex(/^[a-z0-9]+$/) }),
    ),
  }),
]);

const durableFiles = createDurableFiles(files);
/** Jobs that are running now, so that a cleanup does not undo them. */
const running = new Set<string>();
const cleanups = createSingleFlight<ArchiveJobCleanup>();

const archiveJobRoot = () => files.join(vrRootDir(), 'vr-project-archive-jobs');
const archiveJobDir = (operationId: string) => files.join(archiveJobRoot(), operationId);
const archiveJobManifestPath = (operationId: string) => files.join(archiveJobDir(operationId), 'manifest.json');

export async function createVrProjectArchiveExportJob(finalPath: string): Promise<ArchiveExportJob> {
  const operationId = createOperationId('export');
  return begin({ ...newJob(operationId), kind: 'export', finalPath, ...(await exportPaths(finalPath, operationId)) });
}

export async function createVrProjectArchiveImportJob(
  tourId: TourId,
  targets: readonly ArchiveImportTarget[],
): Promise<ArchiveImportJob> {
  return begin({ ...newJob(createOperationId('import')), kind: 'import', projectId: tourId, targets });
}

/** If the work fails, everything that the job did is undone, and the error is thrown. */
export async function runVrProjectArchiveJob<Result>(
  begun: VrProjectArchiveJob,
  work: () => Promise<Result>,
): Promise<Result> {
  let result: Result;
  try {
    result = await work();
  } catch (error) {
    await recoverVrProjectArchiveJob(begun).catch((cause) => {
      console.warn('[vr] an interrupted export is left for the next one to clean up:', codeOf(cause));
    });
    throw error;
  }
  await completeVrProjectArchiveJob(begun).catch(() => {}); // The next job deletes the remaining files.
  return result;
}

/** The path to which the restore first writes the file of an asset. */
export function importStagedAssetPath(
  { operationId }: ArchiveImportJob,
  { targetAssetId, extension }: ArchiveImportTarget,
): string {
  return files.join(archiveJobDir(operationId), 'assets', targetAssetId, `original.${extension}`);
}

/** Moves the finished file into place. A file that the user has agreed to replace stays until that moment. */
export async function promoteVrProjectArchiveExport(
  finished: ArchiveExportJob,
  selection: VrExportSaveSelection,
): Promise<void> {
  const { tempPath, finalPath } = finished;
  await assertVrExportDestinationAuthorized(selection);
  if (selection.overwriteProof) {
    await files.rename(tempPath, finalPath).catch((error) => {
      if (!['EEXIST', 'EPERM'].includes(codeOf(error) ?? '')) throw error;
      return replaceInSteps(finished);
    });
  } else {
    await placeNewFile(finished);
  }
  await durableFiles.flushFolder(files.dirname(finalPath));
}

/** Moves the files to the account's assets. If it fails, the recovery deletes those that were already moved. */
export async function promoteVrProjectArchiveImport({ operationId, targets }: ArchiveImportJob): Promise<void> {
  for (const { targetAssetId } of targets) {
    const folder = vrAssetDir(targetAssetId);
    if (await files.exists(folder)) throw codedError('vrproj_archive_job_target_exists');
    await files.rename(files.join(archiveJobDir(operationId), 'assets', targetAssetId), folder);
  }
}

/** Undoes an unfinished job, and keeps the result of a finished one. */
async function recoverVrProjectArchiveJob({ operationId }: Pick<VrProjectArchiveJob, 'operationId'>) {
  // If this fails, the next cleanup tries again.
  running.delete(operationId);
  const manifest = await readManifest(operationId);
  if (manifest && manifest.operationId !== operationId) throw codedError('vrproj_archive_job_id_mismatch');
  if (manifest?.kind === 'export') await recoverExportJob(manifest);
  if (manifest?.kind === 'import') await recoverImportJob(manifest);
  await completeVrProjectArchiveJob({ operationId });
}

async function completeVrProjectArchiveJob({ operationId }: Pick<VrProjectArchiveJob, 'operationId'>) {
  running.delete(operationId);
  await files.removeDir(archiveJobDir(operationId));
}

/** Cleans up jobs that were interrupted by a crash or an account change. Call this before every new job. */
export function cleanupStaleVrProjectArchiveJobs(): Promise<ArchiveJobCleanup> {
  return cleanups.run(archiveJobRoot(), recoverStaleJobs);
}

async function recoverStaleJobs(): Promise<ArchiveJobCleanup> {
  await files.ensureDir(archiveJobRoot());
  const entries = await files.readDir(archiveJobRoot(), { withFileTypes: true });
  const left = entries.filter(({ name }) => !running.has(name));
  const candidates = left
    .filter((entry) => entry.isDirectory() && OPERATION_ID.test(entry.name))
    .map(({ name }) => name)
    .sort()
    .slice(0, MAX_STARTUP_JOBS);
  const failures: ArchiveJobCleanup['failures'] = [];
  for (const operationId of candidates) {
    try {
      await recoverVrProjectArchiveJob({ operationId });
    } catch (error) {
      failures.push({ operationId, code: codeOf(error) ?? 'vrproj_archive_job_cleanup_failed' });
    }
  }
  if (failures.length > 0) console.warn('[vr] interrupted exports that could not be cleaned up:', failures);
  return {
    cleanedCount: candidates.length - failures.length,
    failureCount: failures.length,
    remainingCount: left.length - candidates.length,
    failures,
  };
}

async function begin<Job extends VrProjectArchiveJob>(created: Job): Promise<Job> {
  running.add(created.operationId);
  await files.ensureDir(archiveJobDir(created.operationId));
  await durableFiles.replace(archiveJobManifestPath(created.operationId), JSON.stringify(created, null, 2));
  return created;
}

function newJob(operationId: string) {
  return { version: 1, operationId, createdAt: new Date().toISOString() } as const;
}

function createOperationId(kind: VrProjectArchiveJob['kind']): string {
  return `vr_archive_${kind}_${randomUUID().replaceAll('-', '')}`;
}

/**
 * Derives the hidden paths from the final path only, so that a changed manifest can't make the cleanup delete other
 * files.
 */
async function exportPaths(finalPath: string, operationId: string) {
  const context = requireVrAccountContext();
  const folder = files.dirname(finalPath);
  const name = truncateToBytes(files.basename(finalPath), MAX_VISIBLE_NAME_BYTES);
  const hidden = (ending: string) =>
    authorizeVrTrustedExternalPath(context, files.join(folder, `.${name}.${operationId}.${ending}`));
  await authorizeVrTrustedExternalPath(context, folder);
  await authorizeVrTrustedExternalPath(context, finalPath);
  return { tempPath: await hidden('tmp'), rollbackPath: await hidden('rollback') };
}

/** Returns null if a crash ended the job before it changed anything. Throws if the disk can't be read now. */
async function readManifest(operationId: string): Promise<VrProjectArchiveJob | null> {
  const text = await files.readFile(archiveJobManifestPath(operationId), 'utf8').catch((error) => {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  });
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    return null;
  }
  return readExact(manifestShape, stored, () => codedError('vrproj_archive_job_manifest_invalid'));
}

/** Never replaces a file, even if one with that name is created at the same moment. */
async function placeNewFile({ tempPath, finalPath }: ArchiveExportJob): Promise<void> {
  const refuse = (error: unknown) => {
    throw codeOf(error) === 'EEXIST' ? codedError('vr_export_destination_exists') : error;
  };
  const isLinked = await files.link(tempPath, finalPath).then(
    () => true,
    (error) => codeOf(error) === 'EEXIST' && refuse(error),
  );
  if (isLinked) {
    await files.removeFile(tempPath);
    return;
  }
  // Most USB sticks don't support hard links. For them, reserve the name with an empty file first.
  const reserved = await files.open(finalPath, 'wx').catch(refuse);
  await reserved.close();
  await files.rename(tempPath, finalPath).catch(async (error) => {
    await files.removeFile(finalPath);
    throw error;
  });
}

/** For systems that can't replace an existing file. */
async function replaceInSteps({ tempPath, finalPath, rollbackPath }: ArchiveExportJob): Promise<void> {
  if (await files.exists(rollbackPath)) throw codedError('vrproj_archive_export_rollback_conflict');
  await files.rename(finalPath, rollbackPath);
  try {
    await files.rename(tempPath, finalPath);
  } catch (error) {
    await files.rename(rollbackPath, finalPath).catch((cause) => {
      throw codedError('vrproj_archive_export_restore_required', { cause: [error, cause] });
    });
    throw error;
  }
  await files.removeFile(rollbackPath);
}

async function recoverExportJob({ finalPath, operationId, ...stored }: ArchiveExportJob): Promise<void> {
  const { tempPath, rollbackPath } = await exportPaths(finalPath, operationId);
  if (stored.tempPath !== tempPath || stored.rollbackPath !== rollbackPath) {
    throw codedError('vrproj_archive_job_path_invalid');
  }
  const old = await durableFiles.statusOf(rollbackPath);
  if (old && !(await durableFiles.statusOf(finalPath))) {
    if (!old.isFile()) throw codedError('vrproj_archive_export_rollback_unsafe');
    await files.rename(rollbackPath, finalPath);
  } else if (old) {
    await files.removeFile(rollbackPath);
  }
  await files.removeFile(tempPath);
}

async function recoverImportJob({ projectId, targets }: ArchiveImportJob): Promise<void> {
  if (await files.exists(vrConfigPath(projectId))) return;
  await files.removeDir(vrProjectDir(projectId));
  const unused = targets.map(({ targetAssetId }) => targetAssetId);
  const shown = await collectShownAssetIds();
  for (const targetAssetId of unused.filter((id) => !shown.has(id))) await files.removeDir(vrAssetDir(targetAssetId));
}

/**
 * Collects the assets of all tours. A restored tour may have been copied, or moved to a team, and then deleted before
 * its job was cleaned up.
 */
async function collectShownAssetIds(): Promise<Set<string>> {
  await files.ensureDir(vrProjectRoot());
  const shown = new Set<string>();
  for (const projectId of (await files.readDir(vrProjectRoot())).filter(isProjectId)) {
    for (const id of collectImportedProjectAssetIds(await readProjectStrictly(projectId))) shown.add(id);
  }
  return shown;
}
