/** Translates the connection state of a shared board into the saving state that all open boards have. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { mergeUnsyncedEdits } from '../../../shared/board/collaboration/editedDeletions.ts';
import type { SavingState } from '../saving/privateBody.ts';
import type { BoardCollaborationController } from './boardCollaborationController.ts';
import { type BoardCollaborationState, isDeleted, isFinal, isFull } from './liveState.ts';

export function createLiveBody(controller: BoardCollaborationController, isOwn: boolean) {
  const saving: StoreApi<SavingState> = createStore(() => savingOf(controller.state.getState(), isOwn));
  const unsubscribe = controller.state.subscribe((state) => {
    const next = savingOf(state, isOwn);
    if (JSON.stringify(next) !== JSON.stringify(saving.getState())) saving.setState(next, true);
  });
  return {
    state: saving,
    saveLocally: controller.saveLocally,
    isSavedLocally: () => !controller.state.getState().isUnsafe,
    async save() {
      await controller.reconnect();
      await controller.saveNow();
    },
    /** The shared document merges all edits, so there are no conflicts. */
    async resolveConflict() {},
    /** The account may have been invited again, or the project was restored from the trash. */
    async followRow() {
      if (controller.state.getState().status === 'closed') await controller.reconnect();
    },
    async loadLatest() {},
    unsavedEdits: controller.unsavedEdits,
    takeEdits(edits: RowEdits) {
      mergeUnsyncedEdits(controller.binding, edits);
    },
    forgetEdits: controller.forgetEdits,
    close() {
      unsubscribe();
      void controller.dispose();
    },
  };
}

function savingOf(
  { status, reason, refusal, scope, isUnsaved, isUnsafe }: BoardCollaborationState,
  isOwn: boolean,
): SavingState {
  // The edits can't be saved any more, so the user chooses what happens to the board, as for a private one.
  if (status === 'closed' && isDeleted(reason)) {
    return { status: 'deleted-elsewhere', ...(isUnsafe && { hasNoRoom: true }) };
  }
  if (isUnsafe) return { status: 'waiting', reason: 'no-room' };
  if (status === 'closed' && isFinal(reason)) {
    if (!isUnsaved) return { status: 'saved' };
    return isOwn ? { status: 'waiting', reason: 'sharing' } : { status: 'refused', code: reason ?? 'closed' };
  }
  if (status === 'connected' && scope === 'readonly' && isUnsaved) {
    return { status: 'refused', code: 'board_collaboration_readonly' };
  }
  if (isUnsaved && refusal === 'owner-storage-full') return { status: 'waiting', reason: 'storage-full' };
  if (status === 'reconnecting' || status === 'disconnected' || status === 'closed') {
    return { status: 'waiting', reason: 'offline' };
  }
  if (isUnsaved && refusal && isFull(refusal)) return { status: 'refused', code: refusal };
  return { status: isUnsaved ? 'saving' : 'saved' };
}
