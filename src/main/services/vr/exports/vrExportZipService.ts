/** Exports a tour as an offline ZIP to a file that the user selects. */
import type { ChannelEvent } from '../../../../desktop/contract.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { assertProjectId } from '../account/vrPaths.ts';
import {
  cleanupStaleVrProjectArchiveJobs,
  createVrProjectArchiveExportJob,
  promoteVrProjectArchiveExport,
  runVrProjectArchiveJob,
} from '../archives/vrProjectArchiveJobService.ts';
import { loadStoredProject } from '../projects/vrProjectFile.ts';
import {
  assertVrExportDestinationAuthorized,
  type DialogHost,
  type ExportFileKind,
  showExportSaveDialog,
} from './exportDestination.ts';
import { writeExportFile } from './exportFile.ts';
import type { ExportTask } from './exportTask.ts';
import { buildVrExportZip, prepareVrExportServerPackage } from './offlineTour.ts';

export type ExportedZip =
  | { canceled: true }
  | { filePath: string; size: number; viewerEntryCount: number; assetEntryCount: number; zipLibrary: string };

const KIND: ExportFileKind = {
  title: 'Export VR page zip',
  buttonLabel: 'Export',
  filterName: 'ZIP Archive',
  extension: 'zip',
  fallbackName: 'vr-export',
};
const ZIP_LIBRARY = 'node:zlib';

/**
 * Both sets belong to this instance, so exports exclude one another only if they use the same
 * service.
 */
export function createVrExportZipService(host: DialogHost, viewerDir = PATHS.TOUR_VIEWER_DIR()) {
  const projectsInUse = new Set<string>();
  const destinationsInUse = new Set<string>();

  return {
    /** Exports the tour as it is saved on this computer. */
    async exportZip(event: ChannelEvent, projectId: unknown, task: ExportTask): Promise<ExportedZip> {
      const id = assertProjectId(projectId);
      // The account is part of the key, so the same tour id in two accounts doesn't collide.
      const projectKey = JSON.stringify([requireVrAccountContext().storageKey, id]);
      // The lock is taken before the dialog opens, so a second click fails instead of showing
      // another dialog.
      return holding(projectsInUse, projectKey, 'vr_export_already_running', async () => {
        const project = await loadStoredProject(id);
        const selection = await showExportSaveDialog(host, event, KIND, project.title);
        if (!selection) return { canceled: true };
        const { finalPath } = selection;
        // Windows ignores case in file names, so `Tour.zip` and `tour.zip` must share one lock.
        const destination = process.platform === 'win32' ? finalPath.toLowerCase() : finalPath;
        return holding(destinationsInUse, destination, 'vr_export_destination_busy', async () => {
          await cleanupStaleVrProjectArchiveJobs();
          // Stops before the expensive work if the destination has changed since the dialog.
          await assertVrExportDestinationAuthorized(selection);
          // `project` was loaded before the dialog, so changes that were saved while it was open
          // are not exported.
          const plan = await prepareVrExportServerPackage(project, viewerDir);
          const job = await createVrProjectArchiveExportJob(finalPath);
          return runVrProjectArchiveJob(job, async () => {
            // The ZIP is written to the job's temporary path first. The selected file is left
            // alone until the archive is complete and flushed, so a canceled or failed export
            // doesn't damage it.
            const { size } = await writeExportFile(job.tempPath, buildVrExportZip(plan, task));
            await promoteVrProjectArchiveExport(job, selection);
            const [viewerEntryCount, assetEntryCount] = [plan.viewerFiles.length, plan.manifestAssetSources.length];
            return { filePath: finalPath, size, viewerEntryCount, assetEntryCount, zipLibrary: ZIP_LIBRARY };
          });
        });
      });
    },
  };
}

/**
 * Fails at once instead of waiting if the key is held. There must be no `await` between `has` and
 * `add`, or two calls could both pass the check.
 */
async function holding<Result>(held: Set<string>, key: string, busy: string, work: () => Promise<Result>) {
  if (held.has(key)) throw codedError(busy);
  held.add(key);
  try {
    // Without `await`, `finally` would release the key while the work is still running.
    return await work();
  } finally {
    held.delete(key);
  }
}
