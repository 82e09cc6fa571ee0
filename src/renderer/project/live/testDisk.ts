/** For tests: the unsynced edits on this computer, which outlive the window. */
import type { LiveDocument, UnsentEdit, UnsentEdits } from './unsentEdits.ts';

/**
 * Holds the edits by operation id and a single document in memory, so a second window that gets
 * the same object finds what the first one left. Acknowledged edits stay in `pending` with their
 * flag set, until `confirm` deletes them.
 */
export function createTestDisk(): UnsentEdits {
  const edits = new Map<string, UnsentEdit>();
  let document: LiveDocument | null = null;
  return {
    stage: async (edit) => void edits.set(edit.operationId, edit),
    pending: async () => [...edits.values()],
    async acknowledge(ids) {
      for (const edit of edits.values()) if (ids.includes(edit.operationId)) edit.isAcknowledged = true;
    },
    async confirm(ids) {
      for (const id of ids) edits.delete(id);
    },
    async keepDocument(next) {
      document = next;
    },
    readDocument: async () => document,
    async removeDocument() {
      document = null;
    },
  };
}
