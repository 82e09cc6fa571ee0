/** Sends locally saved edits to the cloud copy, with the files that they need. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { enqueueVrProjectMutation } from '../account/vrProjectMutationQueue.ts';
import { loadStoredProject, writeProjectFile } from '../projects/vrProjectFile.ts';
import { assetIdsOf, contentHash, mapAssets } from './vrSourceContent.ts';
import type { UploadRight, VrSourceFamilyRules } from './vrSourceFamilies.ts';
import { uploadOriginals } from './vrSourceFiles.ts';
import { bindingFor, extendLease, recordFailure, requireWritable, type VrSourceSession } from './vrSourceSession.ts';

export interface SaveOptions {
  /** The write lease for uploads. Without it, a new one is acquired. */
  right?: UploadRight;
  signal?: AbortSignal;
}

/** The request is invalid or too large. */
const CONTENT_REFUSALS: readonly unknown[] = [400, 413];

export function createVrSourceSaving(family: VrSourceFamilyRules, requireCurrent: (session: VrSourceSession) => void) {
  const { client } = family;

  /** Repeats until the cloud copy has all edits, including those that are saved meanwhile. */
  async function save(session: VrSourceSession, options: SaveOptions = {}): Promise<void> {
    while (!session.opening && (session.dirty || session.saving)) {
      session.saving ??= saveOnce(session, options).finally(() => {
        session.saving = null;
        session.transfer = null;
      });
      await session.saving;
      requireCurrent(session);
    }
  }

  async function saveOnce(session: VrSourceSession, options: SaveOptions): Promise<void> {
    try {
      requireWritable(session, client.family);
      if (!session.pending) {
        session.pending = await prepareSave(session, options);
        // Write this before sending. Otherwise, after a crash, our own save would look like a change by another user.
        await writeBinding(family, session);
      }
      const { project, contentHash: savedContentHash } = session.pending;
      const { target, sessionId, revision: expectedRevision } = session;
      const receipt = await client.save({ ...target, sessionId, expectedRevision, project });
      requireCurrent(session);
      if (receipt.revision !== expectedRevision + 1) {
        throw codedError(`vr_${client.family}_source_revision_invalid`);
      }
      if (receipt.expiresAt) extendLease(session, receipt.expiresAt);
      Object.assign(session, { revision: receipt.revision, savedContentHash, pending: null, error: null });
      await writeBinding(family, session);
    } catch (error) {
      // The server will never accept this content. The next attempt must send the tour as the user has changed it since.
      if (CONTENT_REFUSALS.includes((error as { status?: unknown }).status)) session.pending = null;
      // After the user has canceled a publication, the builder would otherwise show that the server can't be reached.
      if (!options.signal?.aborted) recordFailure(session, error);
      throw error;
    }
  }

  async function prepareSave(session: VrSourceSession, { right, signal }: SaveOptions) {
    const { target, sessionId, originals } = session;
    const local = await loadStoredProject(session.localId);
    const { teamSource, personalSource, ...content } = local;
    const localIds = assetIdsOf(content).filter((id) => !originals.has(id));
    if (localIds.length > 0) {
      const transfer = { completed: 0, total: localIds.length };
      session.transfer = transfer;
      const upload = (given: UploadRight) =>
        uploadOriginals(family, {
          target,
          sessionId,
          localIds,
          signal,
          right: given,
          onStored(localId, original) {
            originals.set(localId, original);
            transfer.completed += 1;
          },
        });
      await (right ? upload(right) : family.withUploadRight(upload));
      requireCurrent(session);
    }
    // Pause here, because a large tour would block the event loop for too long.
    await nextTurn();
    const project = mapAssets({ ...content, id: target.projectId }, (id) => originals.get(id)?.remoteId ?? id);
    return { project, contentHash: contentHash(local) };
  }

  return save;
}

/** Writes only the binding, so that edits that were saved meanwhile are kept and sent next. */
export async function writeBinding(family: VrSourceFamilyRules, session: VrSourceSession): Promise<void> {
  await enqueueVrProjectMutation(async () => {
    const latest = await loadStoredProject(session.localId);
    await writeProjectFile(family.bind(latest, session.target, bindingFor(session)));
    session.dirty = contentHash(latest) !== session.savedContentHash;
  });
}
