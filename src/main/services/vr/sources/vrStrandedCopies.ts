/**
 * Keeps edits of team tours that can't be sent any more, because the tour was deleted or the user has left the team
 * while the tour was closed. No list shows such a local copy, so it becomes a tour of the user.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import type { VrBuilderCoordinator } from '../projects/vrBuilderCoordinator.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { contentHash } from './vrSourceContent.ts';
import { type SourceTarget, teamSources } from './vrSourceFamilies.ts';

/** With these codes, the user can't open the tour of the team any more. */
export const UNREACHABLE_CODES: readonly string[] = ['vr_team_source_not_found', 'vr_team_source_forbidden'];

export function createVrStrandedCopies(local: VrBuilderCoordinator, isOpen: (localId: string) => boolean) {
  /** Otherwise, two lists that are loaded at the same time would each create a tour. */
  const queue = createKeyedQueue();
  /** When copies without unsent edits were last changed, by id. They are not read again. */
  const synced = new Map<string, string | null>();

  /** Returns whether the copy has become a tour of the user. */
  async function recover({ id, title, updatedAt }: VrProjectListEntry): Promise<boolean> {
    if (isOpen(id) || synced.get(id) === updatedAt) return false;
    const stored = await readStoredProject(id);
    if (!stored.id) return true; // The list that was loaded just before has done it.
    const project = normalizeVrProject(stored);
    const source = project?.id ? project.teamSource : null;
    if (!project?.id || !source) return false;
    // An update of the program can normalize tours differently, which is not an edit.
    if ([stored, project].some((copy) => contentHash(copy) === source.savedContentHash)) {
      synced.set(id, updatedAt);
      return false;
    }
    if (!(await isUnreachable(source)) || isOpen(id)) return false;
    await local.duplicateProject(id, title);
    await local.deleteProject(id);
    return true;
  }

  return {
    /** Returns whether the tours of the user must be listed again. */
    recoverAll: (copies: readonly VrProjectListEntry[]): Promise<boolean> =>
      queue.run('', async () => {
        let isChanged = false;
        for (const copy of copies) {
          isChanged =
            (await recover(copy).catch((error) => {
              console.warn('[vr] unsent edits stay hidden:', copy.id, messageOf(error));
              return false;
            })) || isChanged;
        }
        return isChanged;
      }),
  };
}

async function isUnreachable({ organizationId, projectId }: SourceTarget): Promise<boolean> {
  try {
    await teamSources.client.read({ organizationId, projectId });
    return false;
  } catch (error) {
    return UNREACHABLE_CODES.includes(codeOf(error) ?? '');
  }
}
