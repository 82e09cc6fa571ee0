/** Connects the canvas to a shared board, with the same interface as for a private one. */
import {
  commitCollaborationEnvelope,
  redoCollaborationStep,
  undoCollaborationStep,
} from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { HistoryMove } from '../../../shared/board/editing/history.ts';
import type { BoardBackEnd, CommitResult } from '../../../shared/board/model.ts';
import type { BoardCollaborationController } from './boardCollaborationController.ts';

/** The part of a connection that the canvas needs. */
export type LiveConnection = Pick<BoardCollaborationController, 'binding' | 'subscribe' | 'receipt'>;

type Listener = Parameters<BoardBackEnd['subscribe']>[0];

export function createLiveBackEnd(controller: LiveConnection): BoardBackEnd {
  const listeners = new Set<Listener>();
  const show = (local: boolean) => {
    const { snapshot: content } = controller.binding;
    for (const listener of [...listeners]) listener({ content, local });
  };
  const unsubscribe = controller.subscribe(show);

  function move(take: (binding: typeof controller.binding) => HistoryMove | null): CommitResult | null {
    const before = controller.binding.snapshot;
    const receipt = controller.receipt();
    const moved = take(controller.binding);
    if (!moved) return null;
    show(true);
    return { ok: true, changed: moved.content !== before, commandIds: [], receipt, skipped: moved.skipped };
  }

  return {
    get content() {
      return controller.binding.snapshot;
    },
    get history() {
      return controller.binding.undoManager;
    },
    commit(envelope) {
      const receipt = controller.receipt();
      const outcome = commitCollaborationEnvelope(controller.binding, envelope);
      if (!outcome.ok) return outcome.commandId ? outcome : { ok: false, reason: outcome.reason };
      if (outcome.changed) show(true);
      return { ok: true, changed: outcome.changed, commandIds: outcome.commandIds, receipt };
    },
    undo: (isMeant) => move((binding) => undoCollaborationStep(binding, isMeant)),
    redo: (isMeant) => move((binding) => redoCollaborationStep(binding, isMeant)),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    dispose() {
      unsubscribe();
      listeners.clear();
    },
  };
}
