/**
 * Takes the unsaved changes of an edited image along when it is moved to another project. They are stored under the ids of its
 * document and node, which the pasted image doesn't have.
 */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { MovedNode } from '../../board/features.ts';
import { openBoards } from '../../project/index.ts';
import { openDocuments } from '../ai/openDocuments.ts';
import { imageDocRefOf } from '../document/documentOnBoard.ts';
import { copyWorkingCopy, discardWorkingCopy, listWorkingCopies } from '../document/saving/workingCopy.ts';
import { findUnsavedEdits } from '../page/unsavedEdits.ts';

export async function moveUnsavedEdits(
  moved: readonly MovedNode[],
  { from, to }: { from: ProjectId; to: ProjectId },
): Promise<void> {
  try {
    // A document that was closed a moment ago may still be writing its working copy.
    await Promise.all([...openDocuments.getState().values()].map(({ keep }) => keep()));
    const copies = await listWorkingCopies(from);
    const left = openBoards.get(from)?.board.store.getState().content.nodes ?? [];
    const nodes = [...left, ...moved.map(({ before }) => before)];
    for (const { before, after } of moved) {
      const [old, next] = [imageDocRefOf(before), imageDocRefOf(after)];
      const copy = old ? copies.find(({ docId }) => docId === old.docId) : findUnsavedEdits(copies, before.id, nodes);
      if (!copy) continue;
      await copyWorkingCopy(copy.docId, {
        docId: next?.docId ?? crypto.randomUUID(),
        saveId: next?.saveId ?? null,
        boardId: to,
        nodeId: after.id,
        fileName: copy.fileName,
      });
      // Otherwise, they would be reported as lost when the old project is deleted.
      await discardWorkingCopy(copy.docId);
    }
  } catch (error) {
    // The start screen of the editor still lists the changes.
    console.warn('[image editor] unsaved changes were not moved with their image:', messageOf(error));
  }
}
