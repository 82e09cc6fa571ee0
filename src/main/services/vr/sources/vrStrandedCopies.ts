/**
 * Keeps edits of tours that can't be sent any more, because the tour was deleted elsewhere or the user has left its team
 * while it was closed here. Such a local copy becomes a new tour of the user. Copies without such edits are removed.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isDefiniteFailure } from '../../../../shared/errors/uncertainFailure.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import type { LocalTourEntry, VrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { isSynced } from './vrSourceContent.ts';
import { type CloudCopy, cloudCopyOf, teamSources } from './vrSourceFamilies.ts';

const DELETED_CODES: readonly string[] = ['vr_team_source_not_found', 'vr_personal_source_not_found'];
/** With these codes, the user can't open the cloud copy of the tour any more. */
export const UNREACHABLE_CODES: readonly string[] = [...DELETED_CODES, 'vr_team_source_forbidden'];

/** `unknown`: the server could not say whether the user can still open the tour. */
type Access = 'reachable' | 'deleted' | 'forbidden' | 'unknown';
type RecoveryResult = 'unchanged' | 'unknown' | 'recovered' | 'recovered-deleted';

export interface RecoveredTours {
  /** True if the tours of the user must be listed again. */
  isChanged: boolean;
  /** The titles of the tours that were deleted elsewhere and are now new tours. */
  deletedTitles: string[];
}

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
    const copy = project?.id ? cloudCopyOf(project) : null;
    if (!project?.id || !copy) return 'unchanged';
    if (isSynced(stored, project, copy.binding)) {
      synced.set(id, updatedAt);
      return 'unchanged';
    }
    const access = await readAccess(copy);
    if (access === 'unknown') return 'unknown';
    if (access === 'reachable' || isOpen(id)) return 'unchanged';
    await local.duplicateProject(id, title);
    await local.deleteProject(id);
    return access === 'deleted' ? 'recovered-deleted' : 'recovered';
  }

  /**
   * Deletes copies of tours that the user can't open any more, unless they have unsent edits. Don't run this in the queue:
   * the user's list of tours would wait for all these requests.
   */
  async function removeUnreachable(copies: readonly VrProjectListEntry[]): Promise<void> {
    for (const { id } of copies) {
      const stored = await readStoredProject(id);
      const project = normalizeVrProject(stored);
      const copy = project?.id ? cloudCopyOf(project) : null;
      if (!project?.id || !copy || isOpen(id) || !isSynced(stored, project, copy.binding)) continue;
      // A tour that a colleague saves moves to the first page of the list, and is missing if that was already read.
      const access = await readAccess(copy);
      // The next list tries again. Without a connection, the other requests would fail as well.
      if (access === 'unknown') return;
      if (access !== 'reachable' && !isOpen(id)) await local.deleteProject(id);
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

    recoverAll: (copies: readonly VrProjectListEntry[]): Promise<RecoveredTours> =>
      queue.run('', async () => {
        const recovered: RecoveredTours = { isChanged: false, deletedTitles: [] };
        for (const copy of copies) {
          const result = await recover(copy).catch((error): RecoveryResult => {
            console.warn('[vr] unsent edits stay hidden:', copy.id, messageOf(error));
            return 'unchanged';
          });
          // The user's list is waiting, and each further request could take minutes to fail.
          if (result === 'unknown') break;
          if (result === 'recovered-deleted') recovered.deletedTitles.push(copy.title);
          if (result !== 'unchanged') recovered.isChanged = true;
        }
        return recovered;
      }),
  };
}

async function readAccess({ family, target }: CloudCopy): Promise<Access> {
  try {
    await family.client.read(target);
    return 'reachable';
  } catch (error) {
    const code = codeOf(error) ?? '';
    if (DELETED_CODES.includes(code)) return 'deleted';
    if (UNREACHABLE_CODES.includes(code)) return 'forbidden';
    return isDefiniteFailure(error) ? 'reachable' : 'unknown';
  }
}
