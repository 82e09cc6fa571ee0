/** Backs up a tour to one file, and restores such a file as a new tour. */

import type { ChannelEvent } from '../../../../desktop/contract.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createEmptyVrProject, normalizeVrProject, touchVrProject } from '../../../../shared/vr/project.ts';
import { cleanString } from '../../../../shared/vr/values.ts';
import { requireVrAccountContext, runWithVrAccountContext } from '../account/vrAccountScope.ts';
import { authorizeChosenFile } from '../account/vrPathBoundary.ts';
import { assertProjectId } from '../account/vrPaths.ts';
import { enqueueVrProjectMutation } from '../account/vrProjectMutationQueue.ts';
import { extensionFromFileName, findAssetOriginalPath } from '../assets/vrImportAssetCopy.ts';
import { type DialogHost, type ExportFileKind, showExportSaveDialog } from '../exports/exportDestination.ts';
import type { ExportTask } from '../exports/exportTask.ts';
import { loadStoredProject, writeProjectFile } from '../projects/vrProjectFile.ts';
import { collectImportedProjectAssetIds } from '../projects/vrProjectReferences.ts';
import { mapAssets } from '../sources/vrSourceContent.ts';
import {
  type ArchiveImportTarget,
  cleanupStaleVrProjectArchiveJobs,
  createVrProjectArchiveExportJob,
  createVrProjectArchiveImportJob,
  promoteVrProjectArchiveExport,
  runVrProjectArchiveJob,
} from './vrProjectArchiveJobService.ts';
import {
  createImportTargets,
  extractVrProjectArchiveAssets,
  requireImportDiskCapacity,
  scanVrProjectArchive,
} from './vrProjectArchiveReader.ts';
import { type ExportedAsset, writeVrProjectArchive } from './vrProjectArchiveWriter.ts';

/**
 * The `canceled` form means that no file was chosen in the dialog. It is a normal result, not an
 * error.
 */
export type BackedUpProject = { canceled: true } | { filePath: string; assetCount: number; size: number };
export type RestoredProject =
  { canceled: true } | { project: VrProject; projectId: TourId; sourceFilePath: string; assetCount: number };

/**
 * The restore dialog reuses the filter name and extension, so both dialogs agree on what a backup
 * is.
 */
const KIND: ExportFileKind = {
  title: 'Export VR project backup',
  buttonLabel: 'Backup',
  filterName: 'VR Project Backup',
  extension: 'vrproj',
  fallbackName: 'vr-project',
};

/** Runs one operation at a time, because two would only slow each other down. */
const archiveOperationQueue = createKeyedQueue();

/**
 * The queue belongs to the module, so services created by separate calls still wait for each
 * other.
 */
export function createVrProjectArchiveService(host: DialogHost) {
  return {
    /** `snapshot` is the tour in the window, including unsaved edits. */
    exportVrproj(
      event: ChannelEvent,
      sent: { projectId?: unknown; project?: unknown },
      task: ExportTask,
    ): Promise<BackedUpProject> {
      // The dialog is part of the queued operation: while it is open, other backups and restores
      // wait.
      return enqueueArchiveOperation(async () => {
        await cleanupStaleVrProjectArchiveJobs();
        // Resolved before the dialog opens, because the dialog needs the title and an invalid
        // request should fail before the user is asked for a file. Edits made while the dialog is
        // open are not in the backup.
        const project = await resolveVrprojExportProject(sent);
        const selection = await showExportSaveDialog(host, event, KIND, project.title);
        if (!selection) return { canceled: true };
        // From here on a manifest exists on disk, so the hidden file written below can be found
        // and deleted after a crash.
        const job = await createVrProjectArchiveExportJob(selection.finalPath);
        return runVrProjectArchiveJob(job, async () => {
          // Runs inside the job, so a missing asset also removes the job's folder.
          const assets = await locateAssets(project);
          // Writes to the hidden path. The destination stays untouched until the promotion, so a
          // failed write can't damage an older backup there.
          const { size } = await writeVrProjectArchive({ filePath: job.tempPath, project, assets, task });
          await promoteVrProjectArchiveExport(job, selection);
          return { filePath: selection.finalPath, assetCount: assets.length, size };
        });
      });
    },

    importVrproj({ sender }: ChannelEvent, task: ExportTask): Promise<RestoredProject> {
      return enqueueArchiveOperation(async () => {
        await cleanupStaleVrProjectArchiveJobs();
        const [chosen] = await host.dialogs.open({
          window: host.windows.fromPage(sender),
          title: 'Import VR project backup',
          buttonLabel: 'Import',
          filters: [{ name: KIND.filterName, extensions: [KIND.extension, 'zip'] }],
        });
        if (!chosen) return { canceled: true };
        // The scan comes before the job is created: a damaged backup is rejected while there is
        // nothing to undo.
        const archive = await scanVrProjectArchive(await authorizeChosenFile(requireVrAccountContext(), chosen));
        // Supplies the new tour's id, dates and publication fields. It is needed this early
        // because the manifest must name the tour that a recovery would delete.
        const shell = createEmptyVrProject(archive.project.title);
        const targets = createImportTargets(archive);
        await requireImportDiskCapacity(archive);
        const job = await createVrProjectArchiveImportJob(shell.id, targets);
        return runVrProjectArchiveJob(job, async () => {
          await extractVrProjectArchiveAssets(archive, job, task);
          const project = restoredProject(archive.project, shell, targets);
          // Must come after the extraction. The recovery treats a restore as finished once the
          // tour's config exists, so an earlier write could leave a tour whose assets are missing.
          await enqueueVrProjectMutation(() => writeProjectFile(project));
          return { project, projectId: project.id, sourceFilePath: chosen, assetCount: targets.length };
        });
      });
    },
  };
}

function enqueueArchiveOperation<Result>(task: () => Promise<Result>): Promise<Result> {
  // Captured when the request arrives and restored when its turn comes, so that an operation that
  // waited still runs for the account that asked for it.
  const context = requireVrAccountContext();
  return archiveOperationQueue.run('', () => runWithVrAccountContext(context, task));
}

/**
 * Prefers the sent snapshot over the stored tour. The stored one is loaded in both cases, to
 * confirm that the account's tour has the requested id.
 */
async function resolveVrprojExportProject(sent: { projectId?: unknown; project?: unknown }): Promise<VrProject> {
  const snapshot = sent.project === undefined ? null : normalizeVrProject(sent.project);
  // A snapshot that was sent but has no id after normalizing is an error. Falling back to the
  // stored tour would silently leave out the unsaved edits.
  if (sent.project !== undefined && !snapshot?.id) throw codedError('vrproj_project_snapshot_invalid');
  const projectId = assertProjectId(sent.projectId ?? snapshot?.id);
  const stored = await loadStoredProject(projectId);
  // All ids must agree: a request for tour A with a snapshot of tour B fails here, instead of
  // backing up B under the id of A.
  if (stored.id !== projectId || (snapshot?.id && snapshot.id !== projectId)) {
    throw codedError('vrproj_project_identity_mismatch');
  }
  // Remove the cloud bindings: a backup may be sent to other people, and a restored tour gets its own.
  const { teamSource, personalSource, ...content } = snapshot?.id ? snapshot : stored;
  return content;
}

/**
 * One missing file fails the whole backup, so that no backup is written without some of its
 * assets.
 */
async function locateAssets(project: VrProject): Promise<ExportedAsset[]> {
  const assets: ExportedAsset[] = [];
  for (const assetId of collectImportedProjectAssetIds(project)) {
    const sourcePath = await findAssetOriginalPath(assetId);
    if (!sourcePath) throw codedError(`vrproj_asset_missing:${assetId}`);
    // The entry name is built from the asset id and the extension: a source ending in `.jpg`
    // becomes `assets/<id>/original.jpg`, and one without an extension ends in `original.bin`.
    const extension = extensionFromFileName(sourcePath) || 'bin';
    assets.push({ assetId, entry: `assets/${assetId}/original.${extension}`, sourcePath });
  }
  return assets;
}

/** Creates an independent tour: a backup contains neither a publication nor a binding to the cloud. */
function restoredProject(
  { teamSource, personalSource, ...archived }: VrProject,
  { id, title, createdAt, updatedAt, status, publishedAt, expiresAt, publishUrl }: VrProject,
  targets: readonly ArchiveImportTarget[],
): VrProject {
  const assetIdMap = new Map(targets.map((target) => [target.sourceAssetId, target.targetAssetId]));
  // With a target that maps `a` to `b`, each reference to `a` that `mapAssets` visits becomes `b`.
  // An id without a target stays as it is.
  const content = mapAssets(archived, (assetId) => assetIdMap.get(assetId) ?? assetId) as typeof archived;
  const fresh = { id, createdAt, updatedAt, status, publishedAt, expiresAt, publishUrl };
  // `fresh` is spread after `content`, so the new id, dates and publication fields replace the
  // archived ones. The archived title is kept, with the new tour's title as the fallback.
  return touchVrProject(normalizeVrProject({ ...content, ...fresh, title: cleanString(archived.title, title) }));
}
