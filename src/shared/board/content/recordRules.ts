/** Rules for all stored records. They also apply to private boards, because these may be shared later. */
import type { ProjectId } from '../../ids.ts';
import { recordOf } from '../../records/looseValues.ts';

/** In UTF-16 code units, which the server also counts. */
export const MAX_BOARD_ID_LENGTH = 200;

export function isBoundedId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_BOARD_ID_LENGTH && value.trim() === value;
}

/** Returns whether the node or edge refers to no other board. */
export function refersOnlyToBoard(record: unknown, boardId: ProjectId): boolean {
  const { boardId: own, sourceBoardId, data } = recordOf(record);
  const { boardId: dataBoardId, sourceBoardId: dataSourceBoardId } = recordOf(data);
  return [own, sourceBoardId, dataBoardId, dataSourceBoardId].every((named) => (named ?? boardId) === boardId);
}

/** Returns false for a document that was uploaded for another node. */
export function isOwnDocument(node: unknown): boolean {
  const { id, type, data } = recordOf(node);
  return type !== 'documentFileNode' || recordOf(data).sourceFileNodeId === id;
}
