/** The boards of each project, as last reported by the server. */

import { createStore } from 'zustand/vanilla';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import type { ProjectId } from '../../../shared/ids.ts';

type CanvasLists = Readonly<Record<string, readonly BoardCanvasEntry[]>>;

export const canvasLists = createStore<CanvasLists>(() => ({}));

export function noteCanvases(boardId: ProjectId, canvases: readonly BoardCanvasEntry[]): void {
  canvasLists.setState({ [boardId]: canvases.toSorted((a, b) => a.position - b.position) });
}
