/** Shows a saved document on its board: in the node that it was opened from, or in a new one. */
import type { BoardNode } from '../../../shared/board/model.ts';
import { createImageDocNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { findFreeNodePosition } from '../../../shared/board/nodes/placement.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import type { DocumentSave } from './saving/saveDocument.ts';

interface Shown {
  /** Null adds a node. */
  nodeId: string | null;
  label: string;
  /** A new node gets a free place beside this one. */
  besideNodeId?: string | null;
}

/** Nodes that this window has added for a document, unlike copies of such nodes. */
const nodesOfSaves = new Set<string>();

export function isNodeOfSave(nodeId: string): boolean {
  return nodesOfSaves.has(nodeId);
}

/** Resolves with the id of the node when the board can no longer be lost, or with null if that failed. */
export async function showDocumentOnBoard(board: OpenBoard, save: DocumentSave, shown: Shown): Promise<string | null> {
  const { nodes } = board.store.getState().content;
  const known = nodes.find(({ id }) => id === shown.nodeId);
  const nodeId = known?.type === 'imageDocNode' ? known.id : `image_doc_${crypto.randomUUID()}`;
  nodesOfSaves.add(nodeId);
  const result =
    nodeId === known?.id
      ? board.edit([{ type: 'nodes.patch', patches: [{ id: nodeId, set: fieldsOf(known, save) }] }], 'none')
      : board.edit([{ type: 'nodes.add', nodes: [newNode(nodeId, nodes, save, shown)] }]);
  if (!result.ok) return null;
  try {
    await result.receipt.savedLocally;
  } catch {
    return null; // The board says itself that it could not be saved.
  }
  return isShown(board, nodeId, save) ? nodeId : null;
}

/** The document that a node shows. */
export function imageDocRefOf(node: Pick<BoardNode, 'data'>): { docId: string; saveId: string } | null {
  const { docId, saveId } = recordOf(node.data.imageDocRef);
  return textOf(docId) && textOf(saveId) ? { docId: textOf(docId), saveId: textOf(saveId) } : null;
}

/** False if somebody has removed the node, or saved the document again. */
function isShown(board: OpenBoard, nodeId: string, { docId, saveId }: DocumentSave): boolean {
  const node = board.store.getState().content.nodes.find(({ id }) => id === nodeId);
  const ref = node && imageDocRefOf(node);
  return ref?.docId === docId && ref.saveId === saveId;
}

/** The node keeps its width. */
function fieldsOf({ style }: BoardNode, { docId, saveId, preview, width, height }: DocumentSave) {
  const shownWidth = Number(style?.width) || 0;
  return {
    ...(shownWidth > 0 && { style: { width: shownWidth, height: (shownWidth * height) / width } }),
    data: { assetId: preview.assetId, mimeType: preview.mimeType, width, height, imageDocRef: { docId, saveId } },
  };
}

function newNode(
  id: string,
  nodes: readonly BoardNode[],
  save: DocumentSave,
  { label, besideNodeId }: Shown,
): BoardNode {
  const node = createImageDocNode({ id, ...save, label });
  const beside = nodes.find((each) => each.id === besideNodeId);
  const { width = 0, height = 0 } = recordOf(node.style) as { width?: number; height?: number };
  const start = beside
    ? { x: beside.position.x + (Number(beside.style?.width) || 0) + 40, y: beside.position.y }
    : { x: 0, y: 0 };
  return { ...node, position: findFreeNodePosition(start, nodes, width, height, 40) };
}
