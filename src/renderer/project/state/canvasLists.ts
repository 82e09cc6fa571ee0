/** The boards of each project, as last reported by the server. Before its first answer, those with a local copy. */

import { createStore } from 'zustand/vanilla';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';

type CanvasLists = Readonly<Record<string, readonly BoardCanvasEntry[]>>;

export const canvasLists = createStore<CanvasLists>(() => ({}));

/** The lists that were made from local copies. A board that is missing there may still exist on the server. */
const localLists = new WeakSet<readonly BoardCanvasEntry[]>();

/** Increases with every read and every change of a list. */
let requests = 0;
/** The request that the shown list of each project comes from. */
const shownRequests = new Map<string, number>();

/** Shows a list that is current now: the answer to a change, or a notice from the server. */
export function noteCanvases(boardId: ProjectId, canvases: readonly BoardCanvasEntry[]): void {
  beginCanvasRead(boardId)(canvases);
}

/**
 * Call it before reading a project, and the returned function with its boards. If a newer list is shown by then, it does
 * nothing: otherwise, a new board would disappear, and a deleted one would be listed again.
 */
export function beginCanvasRead(boardId: ProjectId): (canvases: readonly BoardCanvasEntry[]) => void {
  requests += 1;
  const own = requests;
  return (canvases) => {
    if (own < (shownRequests.get(boardId) ?? 0)) return;
    shownRequests.set(boardId, own);
    canvasLists.setState({ [boardId]: canvases.toSorted((a, b) => a.position - b.position) });
  };
}

/** Lists the boards with a local copy, unless the server has listed the boards meanwhile. */
export function noteLocalCanvases(boardId: ProjectId, canvases: readonly BoardCanvasEntry[]): void {
  if (isListedByServer(boardId)) return;
  localLists.add(canvases);
  canvasLists.setState({ [boardId]: canvases });
}

export function isListedByServer(boardId: ProjectId): boolean {
  const list = memberOf(canvasLists.getState(), boardId);
  return list !== undefined && !localLists.has(list);
}

/** Returns true only if the server has listed the boards of the project without this one. */
export function isDeletedCanvas({ boardId, canvasId }: { boardId: ProjectId; canvasId: BoardId }): boolean {
  return (
    isListedByServer(boardId) && memberOf(canvasLists.getState(), boardId)?.every(({ id }) => id !== canvasId) === true
  );
}
