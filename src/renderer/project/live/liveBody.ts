/** How safe a shared board is, in the words that every open board has for it. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { SavingState } from '../saving/privateBody.ts';
import type { BoardCollaborationController } from './boardCollaborationController.ts';
import { type BoardCollaborationState, isFinal } from './liveState.ts';

export function createLiveBody(controller: BoardCollaborationController) {
  const saving: StoreApi<SavingState> = createStore(() => savingOf(controller.state.getState()));
  const unsubscribe = controller.state.subscribe((state) => {
    const next = savingOf(state);
    if (JSON.stringify(next) !== JSON.stringify(saving.getState())) saving.setState(next, true);
  });
  return {
    state: saving,
    keepHere: controller.keepHere,
    isSafeHere: () => !controller.state.getState().isUnsafe,
    async save() {
      await controller.reconnect();
      await controller.saveNow();
    },
    /** Everybody's edits meet in the document: there are no versions to choose between. */
    async resolveConflict() {},
    async followRow() {},
    unsavedEdits: controller.unsavedEdits,
    forgetEdits: controller.forgetEdits,
    close() {
      unsubscribe();
      void controller.dispose();
    },
  };
}

function savingOf({ status, reason, isUnsaved, isUnsafe }: BoardCollaborationState): SavingState {
  if (isUnsafe) return { status: 'waiting', reason: 'no-room' };
  if (status === 'closed' && isFinal(reason)) {
    return isUnsaved ? { status: 'refused', code: reason ?? 'closed' } : { status: 'saved' };
  }
  if (status !== 'connected') return { status: 'waiting', reason: 'offline' };
  return { status: isUnsaved ? 'saving' : 'saved' };
}
