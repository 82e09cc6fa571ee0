/** The boards of each project, as last reported by the server. Before its first answer, those with a local copy. */

import { createStore } from 'zustand/vanilla';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';

type CanvasLists = Readonly<Record<string, readonly BoardCanvasEntry[]>>;

export const canvasLists = createStore<CanvasLists>(() => ({}));

/** The lists that were made from local copies. A board that is missing there may still exist on the server. */
const localLists = new WeakSet<readonly BoardCanvasEntry[]>();

export function noteCanvases(boardId: ProjectId, canvases: readonly BoardCanvasEntry[]): void {
  canvasLists.setState({ [boardId]: canvases.toSorted((a, b) => a.position - b.position) });
}

/** Lists the boards with a local copy, unless the server has listed the boards meanwhile. */
export function noteLocalCanvases(boardId: ProjectId, canvases: readonly BoardCanvasEntry[]): void {
  if (isListedByServer(boardId)) return;
  localLists.add(canvases);
  canvasLists.setState({ [boardId]: canvases });
}

export function isListedByServer(boardId: ProjectId): boolean {
  const list = canvasLists.getState()[boardId];
  return list !== undefined && !localLists.has(list);
}

/** Returns true only if the server has listed the boards of the project without this one. */
export function isDeletedCanvas({ boardId, canvasId }: { boardId: ProjectId; canvasId: BoardId }): boolean {
  return isListedByServer(boardId) && canvasLists.getState()[boardId]?.every(({ id }) => id !== canvasId) === true;
}
