/** Exports tours as offline ZIP archives and backups, and restores backups. */

import type { ChannelEvent, Page } from '../../../desktop/contract.ts';
import type { VrBuilderCalls } from '../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { TourId } from '../../../shared/ids.ts';
import type { VrProject } from '../../../shared/vr/model.ts';
import { rememberChosenFiles } from '../file/localFileAccess.ts';
import { createVrProjectArchiveService, type RestoredProject } from './archives/vrProjectArchiveService.ts';
import type { DialogHost } from './exports/exportDestination.ts';
import { createExportTasks } from './exports/exportTask.ts';
import { createVrExportZipService } from './exports/vrExportZipService.ts';
import type { VrBuilderCoordinator } from './projects/vrBuilderCoordinator.ts';
import type { OpenOptions, VrSourceCoordinator } from './sources/vrSourceCoordinator.ts';
import { type SourceTarget, teamSources } from './sources/vrSourceFamilies.ts';
import type { createVrActiveProjects } from './vrActiveProjects.ts';

type Sent<Channel extends keyof VrBuilderCalls> = NonNullable<VrBuilderCalls[Channel]['argument']>;
type Tour = { projectId: TourId; organizationId?: string };

export interface VrExportWorkflowParts {
  host: DialogHost;
  local: VrBuilderCoordinator;
  team: VrSourceCoordinator;
  personal: VrSourceCoordinator;
  active: ReturnType<typeof createVrActiveProjects>;
  teamTargetOf: (tour: Tour) => Promise<Required<SourceTarget> | null>;
  loadPersonal: (tourId: TourId, options: OpenOptions) => Promise<unknown>;
}

export function createVrExportWorkflow(parts: VrExportWorkflowParts) {
  const { host, local, team, personal, active, teamTargetOf, loadPersonal } = parts;
  const exportTasks = createExportTasks();
  const { exportZip } = createVrExportZipService(host);
  const { exportVrproj, importVrproj } = createVrProjectArchiveService(host);

  /** Exports use the local copy. This updates it first, unless the builder already does that. */
  async function prepareExport(tour: Tour): Promise<string> {
    const target = await teamTargetOf(tour);
    const sessions = target ? team : personal;
    const localId = target ? teamSources.localProjectId(target) : tour.projectId;
    // When a tour is opened for the first time, its session exists before its local copy. Wait for that.
    await sessions.whenOpened(localId);
    if (sessions.has(localId)) {
      void sessions.flush(localId).catch(() => {}); // The session records the error. All edits are also saved on this computer.
      return localId;
    }
    if (target) await team.open(target, { readOnly: true });
    else await loadPersonal(localId, { readOnly: true });
    await sessions.leave(localId);
    return localId;
  }

  async function moveToTeam(organizationId: string, restored: Exclude<RestoredProject, { canceled: true }>) {
    const { project } = await addToTeam(organizationId, restored.project).catch((cause) => {
      throw codedError('vr_restored_to_own_tours', { cause });
    });
    // If sending fails, the next heartbeat sends it.
    const status = await team.flush(project.id).catch(() => team.status(project.id));
    const stagingCleanupDeferred = await local.deleteProject(restored.projectId).then(
      () => false,
      () => true,
    );
    return { ...restored, ...status, project, projectId: project.id, stagingCleanupDeferred };
  }

  async function addToTeam(organizationId: string, restored: VrProject) {
    const { project: created } = await team.create({ organizationId }, restored.title);
    const saved = await local.saveConfig({ ...restored, id: created.id });
    team.noteDirty(saved.project);
    return saved;
  }

  return {
    exportZip: (sent: Sent<'vr-builder:export-zip'>, event: ChannelEvent) =>
      exportTasks.run(event.sender, async (task) => noted(await exportZip(event, await prepareExport(sent), task))),

    exportArchive: ({ project, ...sent }: Sent<'vr-builder:export-vrproj'>, event: ChannelEvent) =>
      exportTasks.run(event.sender, async (task) =>
        noted(await exportVrproj(event, { projectId: await prepareExport(sent), project }, task)),
      ),

    async importArchive({ organizationId }: Sent<'vr-builder:import-vrproj'>, event: ChannelEvent) {
      const restored = await exportTasks.run(event.sender, (task) => importVrproj(event, task));
      // Don't switch to the new tour here: that would end the session of one that the user has opened in the meantime.
      if ('canceled' in restored || !organizationId) return restored;
      const moved = await moveToTeam(organizationId, restored);
      // If the window was closed in the meantime, nobody else ends the session.
      if (event.sender.destroyed && active.current() !== moved.projectId) await team.leave(moved.projectId);
      return moved;
    },

    cancelExports: (page: Page) => exportTasks.cancel(page),
  };
}

/** Remembers the exported file, so that the window may show it in its folder. */
function noted<Answer extends { filePath: string } | { canceled: true }>(answer: Answer): Answer {
  if ('filePath' in answer) rememberChosenFiles(answer.filePath);
  return answer;
}
