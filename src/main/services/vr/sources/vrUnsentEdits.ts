/**
 * Sends the edits of closed tours that their cloud copies lack, for example because the program was closed offline.
 * Otherwise, they would stay on this computer until the user opens the tour here again.
 */
import type { VrProjectListEntry } from '../../../../shared/channels/vrBuilder.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { readStoredProject } from '../projects/vrProjectFile.ts';
import { isSynced } from './vrSourceContent.ts';
import type { VrSourceCoordinator } from './vrSourceCoordinator.ts';
import { cloudCopyOf, type SourceTarget } from './vrSourceFamilies.ts';
import { isUnreachable } from './vrSourceSession.ts';

interface UnsentEditsOptions {
  team: VrSourceCoordinator;
  personal: VrSourceCoordinator;
}

/** Returns false if some edits could be sent later. Conflicts stay: the user decides when opening the tour. */
export async function sendUnsentEdits(
  tours: readonly VrProjectListEntry[],
  { team, personal }: UnsentEditsOptions,
): Promise<boolean> {
  let isComplete = true;
  for (const { id } of tours) {
    if (team.has(id) || personal.has(id)) continue;
    try {
      const target = await readUnsentTarget(id);
      if (target) await (target.organizationId ? team : personal).sendEdits(target);
    } catch (error) {
      console.warn('[vr] unsent edits of a closed tour wait:', id, codeOf(error) ?? messageOf(error));
      // While another computer is editing the tour, it can't be saved from here.
      if (isUnreachable(error) || /_read_only$/.test(codeOf(error) ?? '')) isComplete = false;
    }
  }
  return isComplete;
}

/** Returns null if the tour has no cloud copy, or no edits that the copy lacks. */
export async function readUnsentTarget(id: string): Promise<SourceTarget | null> {
  const stored = await readStoredProject(id);
  const project = normalizeVrProject(stored);
  if (!project?.id) return null;
  const copy = cloudCopyOf(project);
  return copy && !isSynced(stored, project, copy.binding) ? copy.target : null;
}
