/** Changes that a node needs when it is copied or moved to another board. */

import { cloneBoardValue } from '../../../shared/board/content/plainValues.ts';
import { stripNodeCanvasState } from '../../../shared/board/content/storedForm.ts';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { isModel3dAsset } from '../../../shared/board/nodes/mediaKinds.ts';
import { nodeKindOf } from '../../../shared/board/nodes/nodeKinds.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';

/** These nodes keep their size, so a paste does not have to measure their image. */
const SIZED_KINDS: ReadonlySet<string> = new Set(['mediaNode', 'sourceNode', 'renderNode', 'linkNode']);

export function prepareNodeForClipboard(node: BoardNode): BoardNode {
  const copy = cloneBoardValue(stripNodeCanvasState(node)) as BoardNode;
  if (SIZED_KINDS.has(node.type)) return { ...copy, data: { ...copy.data, _needsResize: false } };
  const table = node.type === 'tableNode' ? tableOfNode(node) : null;
  return table ? { ...copy, data: { ...copy.data, table } } : copy;
}

/**
 * Removes the job from a copied node. Otherwise a search for the job's result would find two nodes. A finished 3D model
 * keeps the id as `modelJobId`, because the server needs it to convert the model to other formats.
 */
export function detachNodeJob(node: BoardNode, { sameOwnership }: { sameOwnership: boolean }): BoardNode {
  const { jobId, modelJobId, materializationCompletion, ...data } = node.data;
  const isFinishedModel = isModel3dAsset(data) && data.isGhost !== true;
  const keptId = sameOwnership && isFinishedModel && (textOf(jobId) || textOf(modelJobId));
  return { ...node, data: { ...data, ...(keptId && { modelJobId: keptId }) } };
}

export interface DetachOptions {
  sameBoard: boolean;
  /** Maps old to new stack ids during a paste, so that nodes that shared a stack still share one. */
  stackIds: Map<string, string>;
  makeId: () => string;
}

/** Removes pending layers from a copied node. On another board, the copy also gets its own layer stack. */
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
 * Gives a copied image document a new id immediately. If the id were set later, that change would prevent undo from
 * removing the node. The image editor has the server copy the document named by `imageDocSource`, unless that was saved
 * again since: `saveId` is the version that the node shows.
 */
export function detachImageDocument(node: BoardNode, userId: string | null, boardId: ProjectId): BoardNode {
  const { docId, saveId } = recordOf(node.data.imageDocRef);
  if (typeof docId !== 'string' || !userId) return node;
  const imageDocRef = { docId: crypto.randomUUID(), saveId: crypto.randomUUID() };
  return {
    ...node,
    data: { ...node.data, imageDocRef, imageDocSource: { docId, saveId: textOf(saveId), userId, boardId } },
  };
}

/** Returns the id of the page, sheet, slides or file that a card shows. */
export function documentIdOf({ type, data }: BoardNode): string | null {
  const field = nodeKindOf(type)?.documentIdField;
  return (field && textOf(data[field])) || null;
}

/**
 * Assigns the node to another board. Only a card whose document was not copied keeps `historyBoardId`, which names the
 * project of the document.
 */
export function rehomeNodeToBoard(node: BoardNode, targetBoardId: ProjectId): BoardNode {
  const { sourceBoardId, historyBoardId, historyNodeBoardId, historySourceBoardId, ...data } = node.data;
  const isElsewhere = documentIdOf(node) && textOf(historyBoardId) && historyBoardId !== targetBoardId;
  return {
    ...node,
    boardId: targetBoardId,
    data: { ...data, boardId: targetBoardId, ...(isElsewhere && { historyBoardId }) },
  };
}

/** Links an uploaded document to its new node and board. */
export function linkDocumentToNode(node: BoardNode, boardId: ProjectId): BoardNode {
  if (node.type !== 'documentFileNode') return node;
  return { ...node, data: { ...node.data, sourceFileNodeId: node.id, sourceBoardId: boardId } };
}

/**
 * Converts video layers to still images, also inside groups. Returns the new document and the number of converted
 * layers.
 */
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
