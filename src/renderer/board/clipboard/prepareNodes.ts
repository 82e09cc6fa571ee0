/** What changes about a node when it is copied, and when it comes to live on another board. */

import { cloneBoardValue } from '../../../shared/board/content/plainValues.ts';
import { stripNodeCanvasState } from '../../../shared/board/content/storedForm.ts';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';

/** Their size is their own already, so pasting them measures no picture. */
const SIZED_KINDS: ReadonlySet<string> = new Set(['mediaNode', 'sourceNode', 'renderNode', 'linkNode']);

export function prepareNodeForClipboard(node: BoardNode): BoardNode {
  const copy = cloneBoardValue(stripNodeCanvasState(node)) as BoardNode;
  if (SIZED_KINDS.has(node.type)) return { ...copy, data: { ...copy.data, _needsResize: false } };
  const table = node.type === 'tableNode' ? tableOfNode(node) : null;
  return table ? { ...copy, data: { ...copy.data, table } } : copy;
}

/** A copy is no job's result: whoever looks for that must find one picture. */
export function detachNodeJob(node: BoardNode): BoardNode {
  const { jobId, materializationCompletion, ...data } = node.data;
  return jobId === undefined && materializationCompletion === undefined ? node : { ...node, data };
}

export interface DetachOptions {
  sameBoard: boolean;
  /** The new stack of every old one, for the whole paste: nodes that shared a stack still share one. */
  stackIds: Map<string, string>;
  makeId: () => string;
}

/** A copy has no waiting layer, and on another board its layers are its own. */
export function detachNodeLayerStack(node: BoardNode, { sameBoard, stackIds, makeId }: DetachOptions): BoardNode {
  const { layerStack, pendingLayer, img2imgEdit, ...data } = node.data;
  const edit = isRecord(img2imgEdit) ? img2imgEdit : null;
  if (!layerStack && !pendingLayer && !edit?.layer) return node;
  const { layer: _, ...restOfEdit } = edit ?? {};
  const stackId = isRecord(layerStack) ? layerStack.stackId : null;
  let stack = layerStack;
  if (!sameBoard && typeof stackId === 'string') {
    const next = stackIds.get(stackId) ?? makeId();
    stackIds.set(stackId, next);
    stack = { ...(layerStack as PlainRecord), stackId: next };
  }
  return {
    ...node,
    data: {
      ...data,
      ...(stack !== undefined && { layerStack: stack }),
      ...(edit ? { img2imgEdit: restOfEdit as PlainRecord } : img2imgEdit !== undefined && { img2imgEdit }),
    },
  };
}

/**
 * A copy of an image document has an id of its own from the start: a later change of the node would keep undo from removing it.
 * The image editor has the server copy `imageDocSource`.
 */
export function detachImageDocument(node: BoardNode, userId: string | null, boardId: string): BoardNode {
  const { docId } = recordOf(node.data.imageDocRef);
  if (typeof docId !== 'string' || !userId) return node;
  const imageDocRef = { docId: crypto.randomUUID(), saveId: crypto.randomUUID() };
  return { ...node, data: { ...node.data, imageDocRef, imageDocSource: { docId, userId, boardId } } };
}

/**
 * The node no longer names another board as its own. `historyBoardId` goes on naming the first one, which holds its page or
 * its AI history, also after a second copy.
 */
export function rehomeNodeToBoard(node: BoardNode, targetBoardId: string): BoardNode {
  const { sourceBoardId, historyBoardId, ...data } = node.data;
  const own = textOf(node.boardId);
  const from = textOf(data.boardId) || own;
  const source = textOf(sourceBoardId);
  const foreign = (boardId: string) => boardId !== '' && boardId !== targetBoardId;
  const first = [textOf(historyBoardId), from].find(foreign);
  return {
    ...node,
    boardId: targetBoardId,
    data: {
      ...data,
      boardId: targetBoardId,
      ...(first && { historyBoardId: first }),
      ...(foreign(own) && own !== from && { historyNodeBoardId: own }),
      ...(foreign(source) && { historySourceBoardId: source }),
    },
  };
}

/** An uploaded document belongs to the node that it lies in, on the board that this one lies on. */
export function ownDocument(node: BoardNode, boardId: string): BoardNode {
  if (node.type !== 'documentFileNode') return node;
  return { ...node, data: { ...node.data, sourceFileNodeId: node.id, sourceBoardId: boardId } };
}

/** Layers that were videos and are not any more, at any depth. */
export function convertVideoLayersToStills(
  document: LooseRecord,
  videoAssetIds: ReadonlySet<string>,
): { doc: LooseRecord; stills: number } {
  let stills = 0;
  const convert = (layer: unknown): unknown => {
    const { video, ...rest } = recordOf(layer);
    const children = Array.isArray(rest.children) ? { children: rest.children.map(convert) } : {};
    const assetId = recordOf(video).assetId;
    if (typeof assetId !== 'string' || !videoAssetIds.has(assetId)) {
      return 'children' in children ? { ...recordOf(layer), ...children } : layer;
    }
    stills += 1;
    const { resultAssetId, ...origin } = recordOf(rest.origin);
    const keptOrigin = rest.origin ? { origin: resultAssetId === assetId ? origin : rest.origin } : {};
    return { ...rest, ...children, ...keptOrigin, fromVideo: true };
  };
  const layers = Array.isArray(document.layers) ? document.layers.map(convert) : document.layers;
  return { doc: { ...document, ...(layers !== undefined && { layers }) }, stills };
}
