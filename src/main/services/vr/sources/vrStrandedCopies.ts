/**
 * Keeps edits of tours that can't be sent any more, because the tour was deleted elsewhere or the user has left its team
 * while it was closed here. Such a local copy becomes a new tour of the user.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isDefiniteFailure } from '../../../../shared/errors/uncertainFailure.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import type { VrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { isSynced } from './vrSourceContent.ts';
import { type CloudCopy, cloudCopyOf } from './vrSourceFamilies.ts';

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

  return {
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
