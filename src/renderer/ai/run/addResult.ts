/** Adds a picture that a tool has created in the window to a board, including the settings for reopening the tool. */
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { SavedImage } from '../../board/assets/boardAssets.ts';
import { createBoardEdge } from '../../board/edges/boardEdges.ts';
import { newPicture } from '../../board/nodes/picture/newPicture.ts';
import type { BoardEdit, OpenBoard } from '../../board/store/openBoard.ts';
import { placeUnseen, sizeOfAspect } from '../board/places.ts';
import type { NodeDestination } from './destinations.ts';

export interface WindowResult {
  tool: string;
  settings: PlainRecord;
  /** `nodeId` is null if the source is not on this board. */
  source: { assetId: string; nodeId: string | null };
  saved: SavedImage;
  natural: Size;
  fileName: string;
  historyId?: string;
  /** Results with the same key are undone in one step. */
  merge?: string | undefined;
  /** Returns the place of the result, for boards that are visible and can scroll to it. */
  place?: (() => Pick<NodeDestination, 'rect' | 'parentId'>) | undefined;
}

/** Places the result beside its source, or in a new row below everything else. Returns the id of the new node. */
export function addResult(board: OpenBoard, result: WindowResult): string {
  const { tool, settings, source, saved, natural, fileName, historyId, merge } = result;
  const size = sizeOfAspect(`${natural.width}:${natural.height}`);
  const { rect, parentId } = result.place?.() ?? placeUnseen(board, source.nodeId, size);
  const node = newPicture({ id: `media_${crypto.randomUUID()}`, rect, saved, natural, fileName });
  const data = {
    ...node.data,
    generation: { tool, settings },
    sourceAssetId: source.assetId,
    sourceNodeId: source.nodeId ?? '',
    ...(historyId && { historyId }),
  };
  const edits: BoardEdit[] = [{ type: 'nodes.add', nodes: [{ ...node, data, ...(parentId && { parentId }) }] }];
  const isSourceThere = board.store.getState().content.nodes.some(({ id }) => id === source.nodeId);
  if (source.nodeId && isSourceThere) {
    edits.push({ type: 'edges.add', edges: [createBoardEdge(source.nodeId, node.id)] });
  }
  if (!board.edit(edits, { keepsRedo: true, ...(merge && { merge }) }).ok) throw codedError('board_read_only');
  return node.id;
}
