/** Inserts a copied clip into a board as new, independent nodes. */

import { isDocumentForBoard } from '../../../shared/board/assets/boardDocuments.ts';
import { bindToBoard } from '../../../shared/board/content/boardBinding.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type {
  BoardContent,
  BoardEdge,
  BoardEnvelope,
  BoardNode,
  FlowStroke,
  Point,
} from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentAccount } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { besideSameNode } from '../canvas/freePlaces.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { sizeOf } from '../canvas/scene.ts';
import { isPlaceholder, itemsWithContent, movableItems, selectedItems } from '../canvas/selection.ts';
import { documentOf } from '../files/documentNode.ts';
import { assignToFrames } from '../gestures/frameMembers.ts';
import type { BoardEdit } from '../store/openBoard.ts';
import { strokeBounds } from '../strokes/flowStrokes.ts';
import { type BoardClip, clipSelection, movedClip } from './boardClip.ts';
import { copyCardDocuments } from './cardDocuments.ts';
import {
  type ArrivingNodes,
  clipboardDocumentOperationKey,
  copyAvailableFiles,
  copyNodeFiles,
  keepSharedFiles,
} from './clipboardDocuments.ts';
import {
  detachImageDocument,
  detachNodeJob,
  detachNodeLayerStack,
  documentIdOf,
  linkDocumentToNode,
  rehomeNodeToBoard,
} from './prepareNodes.ts';

const COPY_OFFSET = { x: 24, y: 24 };

export function duplicateSelection(canvas: BoardCanvasCore): void {
  notifyUnfinished(canvas);
  const clip = clipSelection(canvas);
  if (!clip) return;
  if (insertClip(canvas, movedClip(clip, travelBesideSame(canvas, clip, COPY_OFFSET))))
    notifySameDocument(canvas, clip);
}

/**
 * Call it after copying cards within a project. In the project overview, "Duplicate" copies the document, so users
 * would change prices in the copied card and expect the original to keep its own.
 */
export function notifySameDocument(canvas: BoardCanvasCore, { nodes }: Pick<BoardClip, 'nodes'>): void {
  // Guests can't open documents and have no lists.
  const hasDocument = nodes.some(
    (node) => node.type !== 'fileLinkNode' && documentIdOf(node) && canvas.features.viewOf(node).open,
  );
  if (hasDocument) showBoardNotice('canvas:notices.sameDocument', { type: 'info' });
}

/** Call it before copying the selection. Copies lack the images that the AI is still generating. */
export function notifyUnfinished({ state }: BoardCanvasCore): void {
  const { scene, selection } = state.getState();
  const copied = itemsWithContent(scene, selectedItems(scene, selection));
  if (copied.some(({ node }) => isPlaceholder(node))) {
    showBoardNotice('canvas:notices.notCopiedYet', { type: 'warning' });
  }
}

/** Locked items are not copied, because they didn't follow the drag. */
export function copyInPlace(canvas: BoardCanvasCore, travel: Point): void {
  notifyUnfinished(canvas);
  const { selection } = canvas.state.getState();
  const dragged = movableItems(canvas.storedScene(), selection).map(({ id }) => id);
  const clip = clipSelection(canvas, { ...selection, nodes: new Set(dragged) });
  if (clip && insertClip(canvas, movedClip(clip, travel))) notifySameDocument(canvas, clip);
}

/** Inserts and selects the clip. Returns false if the board rejected the change. */
export function insertClip(canvas: BoardCanvasCore, clip: BoardClip): boolean {
  return insertRecords(canvas, clipWithNewIds(clip, canvas.board.boardId));
}

export function insertRecords(
  canvas: BoardCanvasCore,
  { nodes, edges, strokes }: NewRecords,
  undo?: BoardEnvelope['undo'],
  selectedBefore?: string,
): boolean {
  const edits: BoardEdit[] = [];
  if (nodes.length) edits.push({ type: 'nodes.add', nodes: assignToFrames(canvas, nodes) });
  if (edges.length) edits.push({ type: 'edges.add', edges });
  if (strokes.length) edits.push({ type: 'strokes.add', strokes });
  if (!edits.length || !canvas.edit(edits, undo).ok) return false;
  const roots = nodes.filter(({ parentId }) => !parentId);
  canvas.selectAdded({ nodes: roots.map(({ id }) => id), strokes: strokes.map(({ id }) => id) }, selectedBefore);
  return true;
}

/**
 * Prepares the content of a board for a new project. The server copies its pages, sheets, slides and files when it creates
 * the project; image documents are copied as soon as the project is open. Otherwise, changes of one project would also
 * change the other.
 */
export function contentForNewProject(content: BoardContent, { from, to }: { from: string; to: string }): BoardContent {
  const { userId } = currentAccount();
  const nodes = content.nodes.map((node) => {
    const { data, ...fields } = detachImageDocument(node, userId, from);
    return { ...fields, data: data.libraryBoardId === from ? { ...data, libraryBoardId: to } : data };
  });
  return bindToBoard({ ...content, nodes }, to);
}

/** Returns where to move the clip. An earlier copy of the same items must not be covered exactly. */
export function travelBesideSame(canvas: BoardCanvasCore, { nodes }: BoardClip, travel: Point): Point {
  const first = nodes.find(({ parentId }) => !parentId);
  if (!first) return travel;
  const { x, y } = first.position;
  const free = besideSameNode(canvas.storedScene(), first.type, { x: x + travel.x, y: y + travel.y });
  return { x: free.x - x, y: free.y - y };
}

/** Returns the bounds of the clip. A paste centers them on the pointer. */
export function clipBounds({ nodes, strokes }: BoardClip): Rect | null {
  const roots = nodes.filter(({ parentId }) => !parentId);
  return unionOf([...roots.map((node) => ({ ...node.position, ...sizeOf(node) })), ...strokes.map(strokeBounds)]);
}

export interface NewRecords {
  nodes: BoardNode[];
  edges: BoardEdge[];
  strokes: FlowStroke[];
}

/**
 * Leaves out the CAD drawings that the storage of a team refuses. Otherwise, a single one would keep everything else from
 * being pasted. Returns the whole clip if it contains nothing else.
 */
export function withoutRefusedDocuments(clip: BoardClip, targetBoardId: ProjectId): BoardClip {
  const nodes = clip.nodes.filter((node) => {
    const document = documentOf(node);
    return !document || isDocumentForBoard(targetBoardId, document.fileName);
  });
  return nodes.length > 0 ? { ...clip, nodes } : clip;
}

/**
 * Prepares a clip from another project. This first copies everything that belongs to the nodes: their images and
 * documents. Throws an error with a code if that fails. Nodes whose files are missing are left out, unless they were cut:
 * then only the clipboard has them.
 */
export async function bringClip(
  clip: BoardClip,
  { features, isCut, ...target }: Omit<ArrivingNodes, 'nodes'> & Pick<BoardCanvasCore, 'features'> & { isCut: boolean },
): Promise<NewRecords> {
  const { targetBoardId } = target;
  const documents = clip.nodes.map(documentOf).filter((document) => document !== null);
  // The server would store a drawing that nobody on a team board can open.
  if (!documents.every(({ fileName }) => isDocumentForBoard(targetBoardId, fileName))) {
    throw codedError('team_document_import_type_invalid');
  }
  const records = clipWithNewIds(clip, targetBoardId);
  // Offline, the account's own files can still be pasted.
  await keepSharedFiles(clip).catch((error) => console.warn('[board] shared files were not copied:', messageOf(error)));
  const arriving = { ...target, nodes: records.nodes };
  const nodes = isCut
    ? await copyNodeFiles(clip, arriving).then(() => records.nodes)
    : await copyAvailableFiles(clip, arriving);
  for (const feature of features.list) await feature.copyDocuments?.(targetBoardId, nodes);
  const ids = new Set(nodes.map(({ id }) => id));
  const edges = records.edges.filter(({ source, target }) => ids.has(source) && ids.has(target));
  // Last, because the project lists these copies. If a later step failed, the next attempt would add them again.
  const withDocuments = await copyCardDocuments({ ...clip, nodes }, targetBoardId).catch((error: unknown) => {
    if (codeOf(error) === 'item_copy_unsent') for (const feature of features.list) feature.offerUnsentEdits?.();
    throw error;
  });
  const pasted = records.nodes.flatMap((after, index) => {
    const before = clip.nodes[index];
    return before && ids.has(after.id) ? { before, after } : [];
  });
  for (const { copyAttached } of features.list) void copyAttached?.(pasted, { from: clip.boardId, to: targetBoardId });
  return { ...records, edges, nodes: withDocuments };
}

/**
 * Returns the clip with new ids and without references to jobs, documents or layers of the originals. In the same project,
 * the nodes in `cutIds` keep their ids, because comments refer to them. They only keep their image documents on the board
 * from which they were cut: undo can bring back the originals on that board, and two nodes must not share a document.
 */
export function clipWithNewIds(
  { nodes, edges, strokes, boardId }: Omit<BoardClip, 'userId'>,
  targetBoardId: ProjectId,
  cutIds: ReadonlySet<string> = new Set(),
  keepsImageDocuments = true,
): NewRecords {
  const sameBoard = boardId === targetBoardId;
  // The server does not convert models of an account for a team, or the other way around.
  const sameOwnership = namesTeamBoard(boardId) === namesTeamBoard(targetBoardId);
  const ids = new Map(nodes.map(({ id }) => [id, sameBoard && cutIds.has(id) ? id : newIdLike(id)]));
  const stackIds = new Map<string, string>();
  const operation = crypto.randomUUID();
  const { userId } = currentAccount();
  const makeId = () => `stack_${crypto.randomUUID()}`;
  let documents = 0;
  const renewed = nodes.map((node): BoardNode => {
    const { parentId, ...detached } = detachNodeLayerStack(detachNodeJob(node, { sameOwnership }), {
      sameBoard,
      stackIds,
      makeId,
    });
    // `_needsResize` is used only during the paste and must not be stored.
    const isMoved = ids.get(node.id) === node.id;
    const own = isMoved && keepsImageDocuments ? detached : detachImageDocument(detached as BoardNode, userId, boardId);
    const { _needsResize: _, placeholderId, ...data } = own.data;
    // Comments on the placeholder belong to the original image.
    const copy = { ...detached, data: isMoved && placeholderId ? { ...data, placeholderId } : data };
    const home = sameBoard ? copy : rehomeNodeToBoard(copy as BoardNode, targetBoardId);
    const parent = parentId && ids.get(parentId);
    const next = { ...home, id: ids.get(node.id) ?? node.id, ...(parent && { parentId: parent }) } as BoardNode;
    if (node.type !== 'documentFileNode') return next;
    const operationKey = clipboardDocumentOperationKey(operation, documents++);
    return linkDocumentToNode({ ...next, data: { ...next.data, operationKey } }, targetBoardId);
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

/** Keeps the prefix of the old id, which names the kind of node. */
function newIdLike(id: string): string {
  const [word = 'node'] = /^[a-z]+/i.exec(id) ?? [];
  return `${word}_${crypto.randomUUID()}`;
}
