import type { ProjectId } from '../../ids.ts';
import type { BoardContent } from '../model.ts';
import { refersOnlyToBoard } from './recordRules.ts';

const BOARD_FIELDS: ReadonlySet<string> = new Set(['boardId', 'sourceBoardId']);

/**
 * Replaces the ids of other boards. Boards that were copied by older versions still contain the id of their source, and
 * all commands refuse such nodes: cutting and pasting them would delete them.
 */
export function bindToBoard(content: BoardContent, boardId: ProjectId): BoardContent {
  const bind = <Fields extends object>(fields: Fields): Fields =>
    Object.fromEntries(
      Object.entries(fields).map(([name, value]) => [name, BOARD_FIELDS.has(name) && value != null ? boardId : value]),
    ) as Fields;
  const bindRecord = <Item extends { data?: object }>(item: Item): Item =>
    refersOnlyToBoard(item, boardId) ? item : { ...bind(item), ...(item.data && { data: bind(item.data) }) };
  return { ...content, nodes: content.nodes.map(bindRecord), edges: content.edges.map(bindRecord) };
}
