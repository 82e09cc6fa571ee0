/** Opens the cloud copy of a tour: acquires the edit lease, and updates the local copy or keeps its newer edits. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { normalizeVrProject } from '../../../../shared/vr/project.ts';
import { enqueueVrProjectMutation } from '../account/vrProjectMutationQueue.ts';
import { readStoredProject, writeProjectFile } from '../projects/vrProjectFile.ts';
import { assetIdsOf, compareWithSource, contentHash, mapAssets } from './vrSourceContent.ts';
import type { VrSourceFamilyRules } from './vrSourceFamilies.ts';
import { downloadOriginals } from './vrSourceFiles.ts';
import { bindingFor, extendLease, type VrSourceSession } from './vrSourceSession.ts';

export interface AdoptOptions {
  /** Uses the cloud copy and discards local edits. */
  discardLocalChanges?: boolean;
  /** Uses the local copy. A newer one in the cloud is a conflict. */
  keepLocal?: boolean;
}

/** `requireCurrent` throws if the session has ended during a wait. */
export function createVrSourceOpening(family: VrSourceFamilyRules, requireCurrent: (session: VrSourceSession) => void) {
  const { client } = family;
  const refusal = (code: string) => codedError(`vr_${client.family}_source_${code}`);

  return {
    /** If another user holds the lease, the session becomes read-only. */
    async acquireLease(session: VrSourceSession): Promise<void> {
      const { target, sessionId } = session;
      const receipt = await client.acquire({ ...target, sessionId }).catch((error) => {
        if (/_(read_only|publication_required)$/.test(codeOf(error) ?? '')) return null;
        throw error;
      });
      requireCurrent(session);
      if (receipt?.acquired && !receipt.readOnly) extendLease(session, receipt.expiresAt);
      else Object.assign(session, { readOnly: true, editor: receipt?.editor ?? null });
    },

    /** Decides which of the two copies is used, and downloads the files that are missing here. */
    async adoptSource(session: VrSourceSession, local: VrProject | null, options: AdoptOptions = {}): Promise<void> {
      const { target, localId } = session;
      const source = await client.read(target);
      requireCurrent(session);
      const { revision } = source;
      if (source.projectId !== target.projectId || source.project.id !== target.projectId) {
        throw refusal('receipt_invalid');
      }
      if (source.readOnly) session.readOnly = true;

      const binding = local && family.bindingOf(local, target);
      const known = new Map(
        Object.entries(binding?.assetIds ?? {}).map(([localAsset, remote]) => [remote, localAsset]),
      );
      const localAssetOf = (remote: string) => known.get(remote) ?? family.localAssetId(target, remote);
      // Pause between these steps, because a large tour would block the event loop for too long.
      await nextTurn();
      const project = normalizeVrProject({ ...recordOf(mapAssets(source.project, localAssetOf)), id: localId });
      if (!project?.id) throw refusal('receipt_invalid');
      await nextTurn();
      const takesSource = !local || options.discardLocalChanges;
      const state = takesSource ? 'outdated' : compareWithSource(local, binding, { project, revision });
      if (state === 'conflict' || (state === 'outdated' && options.keepLocal)) throw refusal('local_conflict');

      const remoteAssets = new Map(assetIdsOf(source.project).map((remote) => [remote, localAssetOf(remote)]));
      const originals = await downloadOriginals(family, target, remoteAssets);
      for (const [id, original] of originals) session.originals.set(id, original);
      // Photos that were added on two computers have a second id here.
      for (const [id, remote] of Object.entries(binding?.assetIds ?? {})) {
        const original = originals.get(localAssetOf(remote));
        if (original && state !== 'outdated') session.originals.set(id, original);
      }
      requireCurrent(session);
      session.revision = revision;
      session.dirty = state === 'edited';
      if (!session.dirty) session.savedContentHash = contentHash(local && state === 'same' ? local : project);

      await enqueueVrProjectMutation(async () => {
        const latest = await readLocalCopy(localId);
        const isUnchanged = (latest && contentHash(latest)) === (local && contentHash(local));
        if (!isUnchanged && state === 'outdated') throw refusal('local_conflict');
        // After the first publication, the user edits the tour while its cloud copy is being opened.
        if (!isUnchanged) session.dirty = true;
        await writeProjectFile(
          family.bind(state === 'outdated' ? project : (latest ?? project), target, bindingFor(session)),
        );
      });
    },
  };
}

export async function readLocalCopy(localId: string): Promise<VrProject | null> {
  const project = normalizeVrProject(await readStoredProject(localId));
  return project?.id === localId ? project : null;
}
