/** Putting a piece of a board onto a board, as new nodes of its own. */
import { unionOf } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, BoardNode, FlowStroke, Point } from '../../../shared/board/model.ts';
import { currentAccount } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { sizeOf } from '../canvas/scene.ts';
import { inTheirFrames } from '../gestures/frameMembers.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import { type BoardClip, clipSelection, movedClip } from './boardClip.ts';
import { clipboardDocumentOperationKey } from './clipboardDocuments.ts';
import {
  detachImageDocument,
  detachNodeJob,
  detachNodeLayerStack,
  ownDocument,
  rehomeNodeToBoard,
} from './prepareNodes.ts';

export function copyInPlace(canvas: BoardCanvasCore, travel: Point): void {
  const clip = clipSelection(canvas);
  if (clip) insertClip(canvas, movedClip(clip, travel));
}

/** Selected when they are there. False when the board took nothing. */
export function insertClip(canvas: BoardCanvasCore, clip: BoardClip): boolean {
  return insertRecords(canvas, renewedClip(clip, canvas.board.boardId));
}

export function insertRecords(canvas: BoardCanvasCore, { nodes, edges, strokes }: NewRecords): boolean {
  const edits: BoardEdit[] = [];
  if (nodes.length) edits.push({ type: 'nodes.add', nodes: inTheirFrames(canvas, nodes) });
  if (edges.length) edits.push({ type: 'edges.add', edges });
  if (strokes.length) edits.push({ type: 'strokes.add', strokes });
  if (!edits.length || !canvas.edit(edits).ok) return false;
  const roots = nodes.filter(({ parentId }) => !parentId);
  canvas.select({ nodes: roots.map(({ id }) => id), strokes: strokes.map(({ id }) => id) });
  return true;
}

/** In its middle lies what a paste puts under the pointer. */
export function clipBounds({ nodes, strokes }: BoardClip) {
  const roots = nodes.filter(({ parentId }) => !parentId);
  return unionOf([...roots.map((node) => ({ ...node.position, ...sizeOf(node) })), ...strokes.map(strokeBounds)]);
}

export interface NewRecords {
  nodes: BoardNode[];
  edges: BoardEdge[];
  strokes: FlowStroke[];
}

/** New ids throughout, and nothing that still belongs to the originals. */
export function renewedClip(
  { nodes, edges, strokes, boardId }: Omit<BoardClip, 'userId'>,
  targetBoardId: string,
): NewRecords {
  const ids = new Map(nodes.map(({ id }) => [id, renewedId(id)]));
  const sameBoard = boardId === targetBoardId;
  const stackIds = new Map<string, string>();
  const operation = crypto.randomUUID();
  const { userId } = currentAccount();
  const makeId = () => `stack_${crypto.randomUUID()}`;
  let documents = 0;
  const renewed = nodes.map((node): BoardNode => {
    const { parentId, ...detached } = detachNodeLayerStack(detachNodeJob(node), { sameBoard, stackIds, makeId });
    // The marker is for the way alone.
    const { _needsResize: _, ...data } = detachImageDocument(detached as BoardNode, userId, boardId).data;
    const copy = { ...detached, data };
    const home = sameBoard ? copy : rehomeNodeToBoard(copy as BoardNode, targetBoardId);
    const parent = parentId && ids.get(parentId);
    const next = { ...home, id: ids.get(node.id) ?? node.id, ...(parent && { parentId: parent }) } as BoardNode;
    if (node.type !== 'documentFileNode') return next;
    const operationKey = clipboardDocumentOperationKey(operation, documents++);
    return ownDocument({ ...next, data: { ...next.data, operationKey } }, targetBoardId);
  });
  return {
    nodes: renewed,
    edges: edges.map(({ boardId: _, sourceBoardId: __, ...edge }) => ({
      ...edge,
      id: `edge_${crypto.randomUUID()}`,
      source: ids.get(edge.source) ?? edge.source,
      target: ids.get(edge.target) ?? edge.target,
    })),
    strokes: strokes.map((stroke) => ({ ...stroke, id: `stroke_${crypto.randomUUID()}` })),
  };
}

/** The word before the old id's unique part says what kind of node it is. */
function renewedId(id: string): string {
  const [word = 'node'] = /^[a-z]+/i.exec(id) ?? [];
  return `${word}_${crypto.randomUUID()}`;
}
