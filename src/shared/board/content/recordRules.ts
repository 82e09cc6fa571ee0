/** What every stored record must keep, on private boards too: they may be shared tomorrow. */
import { recordOf } from '../../records/looseValues.ts';

/** In UTF-16 code units. */
export const MAX_BOARD_ID_LENGTH = 200;

export function isBoundedId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_BOARD_ID_LENGTH && value.trim() === value;
}

/** Nodes and edges name no other board than the one they lie on. */
export function isBoundToBoard(record: unknown, boardId: string): boolean {
  const { boardId: own, sourceBoardId, data } = recordOf(record);
  const { boardId: dataBoardId, sourceBoardId: dataSourceBoardId } = recordOf(data);
  return [own, sourceBoardId, dataBoardId, dataSourceBoardId].every((named) => (named ?? boardId) === boardId);
}

/** An uploaded document belongs to the one node that it was uploaded for. */
export function isOwnDocument(node: unknown): boolean {
  const { id, type, data } = recordOf(node);
  return type !== 'documentFileNode' || recordOf(data).sourceFileNodeId === id;
}
