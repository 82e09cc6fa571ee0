/**
 * Sends each request of the builder to the storage of its tour: this computer, a team's cloud, or the user's own cloud.
 * A tour with a cloud copy is saved on this computer first; its session then sends the edits to the cloud.
 */

import type { VrBuilderCalls, VrProjectListEntry, VrTeamProjectListEntry } from '../../../shared/channels/vrBuilder.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { isDefiniteFailure } from '../../../shared/errors/uncertainFailure.ts';
import type { TourId } from '../../../shared/ids.ts';
import type { VrProject } from '../../../shared/vr/model.ts';
import { cleanString } from '../../../shared/vr/values.ts';
import { runVrAccountOperation } from './account/vrAccountScope.ts';
import { createVrLocalAssetGc } from './assets/vrLocalAssetGcService.ts';
import { getAssetFileUrl, importInfoMedia, importPanorama } from './assets/vrMediaImport.ts';
import type { DialogHost } from './exports/exportDestination.ts';
import { copyOfProject, createVrBuilderCoordinator } from './projects/vrBuilderCoordinator.ts';
import { createVrSourceCoordinator, type OpenedSource, type OpenOptions } from './sources/vrSourceCoordinator.ts';
import {
  personalSources,
  type SourceTarget,
  TEAM_PROJECT_PREFIX,
  teamSources,
  type VrSourceFamilyRules,
} from './sources/vrSourceFamilies.ts';
import { SOURCE_UNREACHABLE } from './sources/vrSourceSession.ts';
import { createVrSourceThumbnails } from './sources/vrSourceThumbnails.ts';
import { createVrStrandedCopies, UNREACHABLE_CODES } from './sources/vrStrandedCopies.ts';
import type { VrListedSource } from './sources/vrTeamSourceClient.ts';
import { readUnsentTarget, sendUnsentEdits } from './sources/vrUnsentEdits.ts';
import { createVrActiveProjects } from './vrActiveProjects.ts';
import { createVrExportWorkflow } from './vrExportWorkflow.ts';
import { createVrPublishWorkflow } from './vrPublishWorkflow.ts';
import { createVrStorageMaintenance } from './vrStorageMaintenance.ts';

type Sent<Channel extends keyof VrBuilderCalls> = NonNullable<VrBuilderCalls[Channel]['argument']>;
type Opened = { project: VrProject } & Partial<OpenedSource>;

export function createVrWorkflowHandlers(host: DialogHost, env: NodeJS.ProcessEnv = process.env) {
  const gc = createVrLocalAssetGc({ listPinnedAssetIds: () => publishing.listPinnedAssetIds() });
  const local = createVrBuilderCoordinator(gc);
  const team = createVrSourceCoordinator(teamSources);
  const personal = createVrSourceCoordinator(personalSources);
  const stranded = createVrStrandedCopies(local, (id) => team.has(id) || personal.has(id));
  const thumbnails = createVrSourceThumbnails();
  const active = createVrActiveProjects((id) => sessionsOf(id)?.leave(id));
  const publishing = createVrPublishWorkflow({ env, team, personal, active, resolveTeam });

  const hasPersonalCloud = () => env.VR_PERSONAL_SOURCE_ENABLED === '1';

  /** False after a check has found that the cloud has the edits of all closed tours. */
  let mayHaveUnsentEdits = true;
  /** The number of builder windows that were closed. */
  let closedWindows = 0;

  /** Returns null for a tour that exists only on this computer. */
  function sessionsOf(id: string) {
    if (isTeamId(id)) return team;
    return personal.has(id) ? personal : null;
  }

  /** A team's tour is identified by its organization, or by its local id. */
  async function teamTargetOf({ projectId, organizationId }: { projectId: TourId; organizationId?: string }) {
    if (organizationId) return { organizationId, projectId };
    return isTeamId(projectId) ? resolveTeam(projectId) : null;
  }

  async function resolveTeam(id: string): Promise<Required<SourceTarget>> {
    const { organizationId = '', projectId = '' } = (await local.loadProject(id)).project.teamSource ?? {};
    if (teamSources.localProjectId({ organizationId, projectId }) !== id) {
      throw codedError('vr_team_source_local_binding_invalid');
    }
    return { organizationId, projectId };
  }

  async function loadPersonal(tourId: TourId, options: OpenOptions = {}): Promise<Opened> {
    const stored = await local.loadProject(tourId).catch((error) => {
      if (codeOf(error) !== 'vr_project_not_found' || !hasPersonalCloud()) throw error;
      return null;
    });
    if (stored && !(hasPersonalCloud() && stored.project.personalSource)) return stored;
    try {
      return await personal.open({ projectId: tourId }, options);
    } catch (error) {
      throw codeOf(error) === 'vr_personal_source_not_found' ? codedError('vr_project_not_found') : error;
    }
  }

  /** Downloads the newest version of a tour for reading, without locking it for others. */
  async function downloadLatest(tourId: TourId): Promise<void> {
    if (personal.has(tourId)) return;
    await loadPersonal(tourId, { readOnly: true });
    await personal.leave(tourId);
  }

  /** Adds whether a session is running, because the window offers some functions only then. */
  function withManaged<Answer extends { project: VrProject }>(answer: Answer): Answer {
    const { id, personalSource } = answer.project;
    if (!personalSource) return answer;
    return {
      ...answer,
      project: { ...answer.project, personalSource: { ...personalSource, managed: personal.has(id) } },
    };
  }

  async function listTeam(organizationId: string): Promise<VrTeamProjectListEntry[]> {
    const [stored, rows] = await Promise.all([local.listProjects(), team.list({ organizationId })]);
    const entries = rows.map(async (row) => {
      const { projectId } = row;
      const localId = teamSources.localProjectId({ organizationId, projectId });
      const copy = stored.projects.find(({ id }) => id === localId);
      const entry = await cloudEntry(teamSources, { organizationId, projectId }, row, copy);
      return { ...entry, organizationId, projectId, editor: row.editor };
    });
    return Promise.all(entries);
  }

  /** Returns false for open tours, whose edits are being sent. */
  async function hasUnsentEdits(id: string): Promise<boolean> {
    if (team.has(id) || personal.has(id)) return false;
    // A tour that can't be read must not hide the others in the list.
    return (await readUnsentTarget(id).catch(() => null)) !== null;
  }

  async function cloudEntry(
    family: VrSourceFamilyRules,
    target: SourceTarget,
    row: VrListedSource,
    copy?: VrProjectListEntry,
  ): Promise<VrProjectListEntry> {
    const { projectId: id, title, sceneCount, createdAt, updatedAt, thumbnailAssetId: remoteId } = row;
    const isNewVersion =
      copy?.cloudRevision !== undefined && row.revision !== null && copy.cloudRevision < row.revision;
    // Without this, the user would notice only on opening the tour that its edits were never sent.
    const hasConflict = isNewVersion && (await hasUnsentEdits(copy.id));
    // The local copy has edits that are not in the cloud yet, or the first publication was interrupted.
    const isNeverSaved = createdAt === updatedAt;
    if (copy && (isNeverSaved || (copy.updatedAt ?? '') > (updatedAt ?? ''))) return { ...copy, id, hasConflict };
    const thumbnailAssetId = copy?.thumbnailAssetId ?? (remoteId && thumbnails.note({ family, target, remoteId }));
    const status = copy?.status ?? 'draft';
    return { id, title, sceneCount, createdAt, updatedAt, thumbnailAssetId, status, hasConflict };
  }

  async function listPersonal(): Promise<{ projects: VrProjectListEntry[]; deletedElsewhere: string[] }> {
    let { projects } = await local.listProjects();
    const deletedElsewhere: string[] = [];
    const recover = async (copies: VrProjectListEntry[]) => {
      const { isChanged, deletedTitles } = await stranded.recoverAll(copies);
      deletedElsewhere.push(...deletedTitles);
      if (isChanged) ({ projects } = await local.listProjects());
    };
    await recover(projects.filter(({ id }) => isTeamId(id)));
    const own = () => projects.filter(({ id }) => !isTeamId(id));
    if (!hasPersonalCloud()) return { projects: own(), deletedElsewhere };
    const rows = await personal.list({}).catch((error) => {
      // An empty list would mean that the user has no tours.
      if (own().length === 0 && !isDefiniteFailure(error)) throw error;
      console.warn('[vr] tours in the cloud could not be listed:', messageOf(error));
      return null;
    });
    const listedIds = new Set(rows?.map(({ projectId }) => projectId));
    const isMissing = ({ id, cloudRevision }: VrProjectListEntry) =>
      rows !== null && cloudRevision !== undefined && !listedIds.has(id) && !personal.has(id);
    await recover(own().filter(isMissing));
    const entries = new Map<string, VrProjectListEntry>();
    for (const entry of own()) {
      // Hide tours that were deleted elsewhere, but keep their copies: if the server has lost a tour, it may be the last one.
      if (!isMissing(entry) || (await hasUnsentEdits(entry.id))) entries.set(entry.id, entry);
    }
    for (const row of rows ?? []) {
      const { projectId } = row;
      entries.set(projectId, await cloudEntry(personalSources, { projectId }, row, entries.get(projectId)));
    }
    const sorted = [...entries.values()].sort((one, other) =>
      (one.updatedAt ?? '') < (other.updatedAt ?? '') ? 1 : -1,
    );
    return { projects: sorted, deletedElsewhere };
  }

  async function removePersonal(tourId: TourId) {
    active.forget(tourId);
    await personal.leave(tourId);
    if (hasPersonalCloud()) {
      const stored = await local.loadProject(tourId).catch(() => null);
      const isOnlyHere = stored !== null && !stored.project.personalSource;
      await personal.remove({ projectId: tourId }).catch((error) => {
        // Throw if the tour is being edited on another computer or if the server can't be reached: otherwise it would
        // reappear from the cloud.
        const isEdited = /_lease_required$/.test(codeOf(error) ?? '');
        if (isEdited || !(isDefiniteFailure(error) || isOnlyHere)) throw error;
      });
    }
    return local.deleteProject(tourId);
  }

  async function duplicateTeam(target: Required<SourceTarget>, copyTitle?: string): Promise<OpenedSource> {
    const sourceId = teamSources.localProjectId(target);
    const wasOpen = team.has(sourceId);
    if (wasOpen) await team.flush(sourceId);
    const { project: source } = await team.open(target, { readOnly: true });
    if (!wasOpen) await team.leave(sourceId);
    const { title, ...copy } = copyOfProject(source, copyTitle);
    const { project: created } = await team.create({ organizationId: target.organizationId }, title);
    try {
      const { project } = await local.saveConfig({ ...copy, title, id: created.id });
      team.noteDirty(project);
      return { project, ...(await team.flush(created.id)) };
    } catch (error) {
      // No window shows the copy, so it would stay locked for colleagues until this window closes.
      team.leave(created.id).catch((cause) => console.warn('[vr] a copied tour could not be left:', cause));
      throw error;
    }
  }

  /**
   * Returns whether the team's copy was deleted, can't be reached, or lacks edits that can't be sent any more. The local
   * tour is then copied to a personal one.
   */
  function isStranded(id: string): boolean {
    if (!team.has(id)) return false;
    const { readOnly, dirty, error } = team.status(id);
    return readOnly && (dirty || error === 'vr_team_source_not_found' || error === SOURCE_UNREACHABLE);
  }

  async function duplicateLocal(id: string, title?: string): Promise<Opened> {
    const copy = await local.duplicateProject(id, title);
    const error = sessionsOf(id)?.status(id).error ?? '';
    // Otherwise, the same edits would become a second tour of the user.
    if (UNREACHABLE_CODES.includes(error)) await deleteLocalCopy(id);
    return copy;
  }

  async function deleteLocalCopy(id: string): Promise<void> {
    await local.deleteProject(id).catch((error) => console.warn('[vr] a copy was not deleted:', error));
  }

  /** Returns false if some edits could be sent later. */
  async function sendEditsOfClosedTours(): Promise<boolean> {
    const closedBefore = closedWindows;
    let isComplete = false;
    try {
      const { projects } = await local.listProjects();
      const inCloud = projects.filter(({ id }) => isTeamId(id) || hasPersonalCloud());
      isComplete = await sendUnsentEdits(inCloud, { team, personal });
      return isComplete;
    } finally {
      // Not earlier: a user who signs out while this is running has to wait, too. A window that has closed in the meantime
      // may have left new edits.
      mayHaveUnsentEdits = !isComplete || closedBefore !== closedWindows;
    }
  }

  async function ensureWritable(tourId: TourId): Promise<void> {
    await sessionsOf(tourId)?.ensureWritable(tourId);
  }

  return {
    runVrAccountOperation,
    prepareStorage: createVrStorageMaintenance(gc),
    /** This must always be the same function, because the window calls each handler once. */
    onWindowClosed: async () => {
      closedWindows += 1;
      mayHaveUnsentEdits = true;
      active.clear();
      thumbnails.clear();
      await Promise.all([team.dispose(), personal.dispose()]);
    },

    /** Called before the user signs out. Returns false if some edits stay only on this computer. */
    async flushTours(): Promise<boolean> {
      const sending = [team.flushAll(), personal.flushAll()];
      // Check closed tours only if necessary, because that reads all of them and the user is waiting.
      if (mayHaveUnsentEdits) sending.push(runVrAccountOperation(sendEditsOfClosedTours));
      return !(await Promise.all(sending)).includes(false);
    },

    sendUnsentEdits: sendEditsOfClosedTours,

    create: ({ organizationId, title, language, persist }: Sent<'vr-builder:create-project'>): Promise<Opened> =>
      active.switchTo(() =>
        organizationId
          ? team.create({ organizationId }, title, language)
          : local.createProject({ title, language, persist }),
      ),

    async load(sent: Sent<'vr-builder:load-project'>): Promise<Opened> {
      const { projectId, background, readOnly, discardLocalChanges } = sent;
      if (background) {
        requirePersonal(sent);
        return local.loadProject(projectId);
      }
      return active.switchTo<Opened>(async () => {
        const target = await teamTargetOf(sent);
        if (target) return team.open(target, { readOnly, discardLocalChanges });
        return withManaged(await loadPersonal(projectId, { discardLocalChanges }));
      });
    },

    async save({ project }: Sent<'vr-builder:save-config'>) {
      const id = cleanString(project?.id, '');
      await ensureWritable(id);
      const saved = await local.saveConfig(project);
      sessionsOf(id)?.noteDirty(saved.project);
      return withManaged(saved);
    },

    async list({ organizationId }: Sent<'vr-builder:list-projects'>) {
      return organizationId ? { projects: await listTeam(organizationId), deletedElsewhere: [] } : listPersonal();
    },

    async remove(sent: Sent<'vr-builder:delete-project'>) {
      const target = await teamTargetOf(sent);
      const localProjectId = target ? teamSources.localProjectId(target) : sent.projectId;
      if (sent.checkOnly) return { published: await publishing.isPublished(localProjectId, target?.organizationId) };
      // Otherwise, the page would go online after its tour was deleted.
      if (publishing.isPublishing(localProjectId)) throw codedError('vr_publish_already_running');
      if (!target) return removePersonal(sent.projectId);
      await team.remove(target);
      active.forget(localProjectId);
      // Edits that were not sent yet would otherwise come back as a tour of the user.
      await deleteLocalCopy(localProjectId);
      return { projectId: target.projectId, deleted: true, localProjectId };
    },

    duplicate: (sent: Sent<'vr-builder:duplicate-project'>): Promise<Opened> =>
      active.switchTo<Opened>(async () => {
        const target = await teamTargetOf(sent);
        if (target && !isStranded(teamSources.localProjectId(target))) return duplicateTeam(target, sent.title);
        if (target) return duplicateLocal(teamSources.localProjectId(target), sent.title);
        await downloadLatest(sent.projectId);
        return duplicateLocal(sent.projectId, sent.title);
      }),

    async teamSource({ action, projectId, discardLocalChanges }: Sent<'vr-builder:team-source'>) {
      const sessions = sessionsOf(projectId) ?? team;
      switch (action) {
        case 'reopen': {
          if (discardLocalChanges !== true) throw codedError('vr_team_source_discard_confirmation_required');
          const target = isTeamId(projectId) ? await resolveTeam(projectId) : { projectId };
          const { project, ...status } = await sessions.open(target, { discardLocalChanges });
          return { project, ...status, status };
        }
        case 'release': {
          const released = await sessions.release(projectId).finally(() => {
            // The tour may have been opened again meanwhile.
            if (!sessions.has(projectId)) active.forget(projectId);
          });
          return { ...released, status: released };
        }
        case 'status':
        case 'flush':
        case 'heartbeat': {
          const status = await sessions[action](projectId);
          return { ...status, status };
        }
        default:
          throw codedError('vr_team_source_action_invalid');
      }
    },

    async importPanorama(sent: Sent<'vr-builder:import-panorama'>) {
      await ensureWritable(sent.projectId);
      return importPanorama({ ...sent });
    },

    async importInfoMedia(sent: Sent<'vr-builder:import-media'>) {
      await ensureWritable(sent.projectId);
      return importInfoMedia({ ...sent });
    },

    async importAsType({ project, sourceProjectId }: Sent<'vr-builder:import-project-as-type'>) {
      const id = cleanString(project?.id, '');
      requirePersonal({ projectId: id });
      await ensureWritable(id);
      await downloadLatest(sourceProjectId);
      const merged = await local.importProjectAsType({ project, sourceProjectId });
      sessionsOf(id)?.noteDirty(merged.project);
      return merged;
    },

    async getAssetFileUrl(sent: Sent<'vr-builder:get-asset-url'>) {
      const assetId = typeof sent === 'string' ? sent : sent.assetId;
      return getAssetFileUrl(sent).catch(async (error) => {
        const isLoaded = codeOf(error) === 'vr_asset_not_found' && (await thumbnails.load(assetId));
        if (!isLoaded) throw error;
        return getAssetFileUrl(sent);
      });
    },

    ...createVrExportWorkflow({ host, local, team, personal, active, teamTargetOf, loadPersonal }),

    ...publishing,
  };
}

function isTeamId(id: string): boolean {
  return id.startsWith(TEAM_PROJECT_PREFIX);
}

function requirePersonal({ projectId, organizationId }: { projectId: TourId; organizationId?: string }): void {
  if (organizationId || isTeamId(projectId)) throw codedError('vr_team_operation_not_supported');
}
