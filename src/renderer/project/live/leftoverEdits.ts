import * as Y from 'yjs';
import {
  applyRemoteUpdate,
  createCollaborationBinding,
  disposeCollaborationBinding,
} from '../../../shared/board/collaboration/collaborationBinding.ts';
import { findWrittenTexts, type RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { LiveDocument, UnsentEdit } from './unsentEdits.ts';

/** Converts unsynced edits of a shared document that no longer exists into edits of the board's row. */
export function readLeftoverEdits(boardId: ProjectId, kept: LiveDocument, pending: readonly UnsentEdit[]): RowEdits {
  const binding = createCollaborationBinding({ boardId, state: kept.state });
  try {
    const base = kept.stored ?? binding.snapshot;
    const own = pending.filter(({ documentId }) => documentId === binding.types.metadata.get('documentId'));
    const mine = applyRemoteUpdate(binding, Y.mergeUpdates(own.map(({ update }) => update)));
    return { base, mine, texts: findWrittenTexts({ base, mine }) };
  } finally {
    disposeCollaborationBinding(binding);
  }
}
