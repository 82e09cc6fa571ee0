import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
  disposeCollaborationBinding,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import {
  findWrittenTexts,
  type RowEdits,
  withChangesOfOthers,
} from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { LiveDocument, UnsentEdit } from './unsentEdits.ts';

/** Converts unsynced edits of a shared document that no longer exists into edits of the board's row. */
export function readLeftoverEdits(boardId: ProjectId, kept: LiveDocument, pending: readonly UnsentEdit[]): RowEdits {
  const binding = createCollaborationBinding({ boardId, state: kept.state });
  try {
    const own = pending.filter(({ documentId }) => documentId === binding.types.metadata.get('documentId'));
    const apply = (edits: readonly UnsentEdit[]) =>
      edits.length ? applyRemoteUpdate(binding, Y.mergeUpdates(edits.map(({ update }) => update))) : binding.snapshot;
    // The copy may lack edits that the server has received. Others may have deleted these words since.
    const { snapshot: copied } = binding;
    const received = apply(own.filter(({ isAcknowledged }) => isAcknowledged));
    const unsynced = own.filter(({ isAcknowledged }) => !isAcknowledged);
    const isSynced = own.length > 0 && !unsynced.length;
    const base =
      kept.stored && !isSynced ? withChangesOfOthers(kept.stored, { base: copied, mine: received }) : received;
    const mine = apply(unsynced);
    return { base, mine, texts: findWrittenTexts({ base, mine }) };
  } finally {
    disposeCollaborationBinding(binding);
  }
}
