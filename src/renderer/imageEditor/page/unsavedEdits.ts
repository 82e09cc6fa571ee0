import type { BoardNode } from '../../../shared/board/model.ts';
import type { ImageEditorDraftSummary } from '../../../shared/imageEditor/draft.ts';
import { imageDocRefOf } from '../document/documentOnBoard.ts';

type Copy = Pick<ImageEditorDraftSummary, 'docId' | 'nodeId' | 'savedAt' | 'fileName'>;

/**
 * Returns the latest working copy that was made from this node. Once a document was saved, it has its own node on the
 * board. Its later changes are opened there, and the photo opens as it is.
 */
export function findUnsavedEdits<Found extends Copy>(
  copies: readonly Found[],
  nodeId: string,
  nodes: readonly Pick<BoardNode, 'id' | 'data'>[],
): Found | null {
  const hasOwnNode = (docId: string) =>
    nodes.some((node) => node.id !== nodeId && imageDocRefOf(node)?.docId === docId);
  const own = copies.filter((copy) => copy.nodeId === nodeId && !hasOwnNode(copy.docId));
  return own.toSorted((one, other) => other.savedAt.localeCompare(one.savedAt))[0] ?? null;
}
