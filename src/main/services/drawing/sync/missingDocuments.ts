/**
 * Links a document again after its server copy had disappeared, usually because somebody moved it to the trash on
 * another computer and later restored it. The sync state is kept: with a new one, unchanged documents would get a
 * conflict copy.
 */
import type { ScopedDrawingRepository } from '../syncContract.ts';
import type { LeaseCalls } from './leaseCalls.ts';
import { DOCUMENT_NOT_FOUND } from './syncCodes.ts';
import type { SyncParts } from './syncParts.ts';
import type { DrawingServerSyncState } from './syncState.ts';

/** Returns whether the document had a server copy that was gone when this computer last asked for it. */
export function isMissing(state: DrawingServerSyncState | null): boolean {
  return state?.linked === false && state.serverRevision !== null && state.refusedError === DOCUMENT_NOT_FOUND;
}

export function createMissingDocuments({ parts, server }: { parts: SyncParts; server: LeaseCalls }) {
  const { calls, states, statuses } = parts;

  /** Returns false if the server still doesn't have the document. */
  async function relink(scoped: ScopedDrawingRepository, documentId: string): Promise<boolean> {
    const { rootDir } = scoped.repository;
    if (!isMissing(await states.read(rootDir, documentId))) return false;
    const answer = await server.status(await calls.contextFor(scoped), documentId);
    if (answer.success !== true) return false;
    // Edits were not recorded while the document was unlinked, so it counts as changed until it is compared.
    const linked = { linked: true, refusedError: undefined, unchangedSinceDeletion: false, dirty: true };
    await states.update(rootDir, documentId, (state) => (state && isMissing(state) ? { ...state, ...linked } : null));
    statuses.forget(documentId);
    return true;
  }

  return {
    relink,

    /** Takes the server copy out of the trash. Returns false if it can't be restored. */
    async restore(scoped: ScopedDrawingRepository, documentId: string): Promise<boolean> {
      const item = { p_kind: 'slides', p_item_id: documentId };
      await calls.rpc(await calls.contextFor(scoped), 'rpc_board_item_restore', item);
      return relink(scoped, documentId);
    },
  };
}
