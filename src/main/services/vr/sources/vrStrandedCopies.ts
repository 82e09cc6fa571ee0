/**
 * Keeps edits of team tours that can't be sent any more, because the tour was deleted or the user has left the team
 * while the tour was closed. No list shows such a local copy, so it becomes a tour of the user. Copies without such edits
 * are removed.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isDefiniteFailure } from '../../../../shared/errors/uncertainFailure.ts';
import type { VrProject, VrSourceBinding } from '../../../../shared/vr/model.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import type { LocalTourEntry, VrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { contentHash, differsOnlyInOpenType } from './vrSourceContent.ts';
import { type SourceTarget, teamSources } from './vrSourceFamilies.ts';

/** With these codes, the user can't open the tour of the team any more. */
export const UNREACHABLE_CODES: readonly string[] = ['vr_team_source_not_found', 'vr_team_source_forbidden'];

/** `unknown`: the server could not say whether the user can still open the tour. */
type RecoveryResult = 'recovered' | 'unchanged' | 'unknown';

export function createVrStrandedCopies(local: VrBuilderCoordinator, isOpen: (localId: string) => boolean) {
  /** Otherwise, two lists that are loaded at the same time would each create a tour. */
  const queue = createKeyedQueue();
  /** When copies without unsent edits were last changed, by id. They are not read again. */
  const synced = new Map<string, string | null>();

  async function recover({ id, title, updatedAt }: VrProjectListEntry): Promise<RecoveryResult> {
    if (isOpen(id) || synced.get(id) === updatedAt) return 'unchanged';
    const stored = await readStoredProject(id);
    if (!stored.id) return 'recovered'; // The list that was loaded just before has done it.
    const project = normalizeVrProject(stored);
    const source = project?.id ? project.teamSource : null;
    if (!project?.id || !source) return 'unchanged';
    if (isSynced(stored, project, source)) {
      synced.set(id, updatedAt);
      return 'unchanged';
    }
    const access = await readAccess(source);
    if (access === 'unknown') return 'unknown';
    if (access === 'reachable' || isOpen(id)) return 'unchanged';
    await local.duplicateProject(id, title);
    await local.deleteProject(id);
    return 'recovered';
  }

  /**
   * Deletes copies of tours that the user can't open any more, unless they have unsent edits. Don't run this in the queue:
   * the user's list of tours would wait for all these requests.
   */
  async function removeUnreachable(copies: readonly VrProjectListEntry[]): Promise<void> {
    for (const { id } of copies) {
      const stored = await readStoredProject(id);
      const project = normalizeVrProject(stored);
      if (!project?.id || !project.teamSource || isOpen(id)) continue;
      if (!isSynced(stored, project, project.teamSource)) continue;
      // A tour that a colleague saves moves to the first page of the list, and is missing if that was already read.
      const access = await readAccess(project.teamSource);
      // The next list tries again. Without a connection, the other requests would fail as well.
      if (access === 'unknown') return;
      if (access === 'unreachable') await local.deleteProject(id);
    }
  }

  return {
    removeUnreachable,

    /** Deletes the copies of teams that the user has left. Their lists, which find deleted tours, are not shown any more. */
    async removeOfLeftTeams(copies: readonly LocalTourEntry[]): Promise<void> {
      for (const organizationId of new Set(copies.map((copy) => copy.ownerOrganizationId))) {
        if (!organizationId) continue;
        const isLeft = await teamSources.client.list({ organizationId }).then(
          () => false,
          (error) => codeOf(error) === 'vr_team_source_forbidden',
        );
        if (isLeft) await removeUnreachable(copies.filter((copy) => copy.ownerOrganizationId === organizationId));
      }
    },

    /** Returns whether the tours of the user must be listed again. */
    recoverAll: (copies: readonly VrProjectListEntry[]): Promise<boolean> =>
      queue.run('', async () => {
        let isChanged = false;
        for (const copy of copies) {
          const result = await recover(copy).catch((error): RecoveryResult => {
            console.warn('[vr] unsent edits stay hidden:', copy.id, messageOf(error));
            return 'unchanged';
          });
          // The user's list is waiting, and each further request could take minutes to fail.
          if (result === 'unknown') break;
          if (result === 'recovered') isChanged = true;
        }
        return isChanged;
      }),
  };
}

/** An update of the program can normalize tours differently, which is not an edit. */
function isSynced(stored: object, project: VrProject, source: VrSourceBinding): boolean {
  return contentHash(stored) === source.savedContentHash || differsOnlyInOpenType(project, source);
}

async function readAccess({ organizationId, projectId }: SourceTarget) {
  try {
    await teamSources.client.read({ organizationId, projectId });
    return 'reachable';
  } catch (error) {
    if (UNREACHABLE_CODES.includes(codeOf(error) ?? '')) return 'unreachable';
    return isDefiniteFailure(error) ? 'reachable' : 'unknown';
  }
}
