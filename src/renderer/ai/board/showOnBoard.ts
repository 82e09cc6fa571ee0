/** Opens a board and moves the view to a result. */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { ProjectId } from '../../../shared/ids.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { openPage } from '../../platform/pages/navigation.ts';

interface Wanted {
  boardId: ProjectId;
  assetId: string;
}

const wantedResult = createStore<{ wanted: Wanted | null }>(() => ({ wanted: null }));

export function showOnBoard(boardId: ProjectId, assetId: string | null | undefined): void {
  wantedResult.setState({ wanted: assetId ? { boardId, assetId } : null });
  openPage('board', { id: boardId });
}

/** Moves the view to the result that was passed to `showOnBoard`, as soon as the board contains it. */
export function ResultFinder(): null {
  const canvas = useCanvas();
  const wanted = useStore(wantedResult, (state) => state.wanted);
  useEffect(() => {
    if (!wanted || wanted.boardId !== canvas.board.boardId) return;
    let release = () => {};
    const look = () => {
      release();
      if (selectResult(canvas, wanted.assetId)) wantedResult.setState({ wanted: null });
      else release = canvas.state.subscribe(look);
    };
    // In its first frame, the canvas restores the last view of the user, so this must run afterwards.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(look);
    });
    return () => {
      cancelAnimationFrame(frame);
      release();
    };
  }, [canvas, wanted]);
  return null;
}

function selectResult(canvas: BoardCanvasCore, assetId: string): boolean {
  const { items } = canvas.state.getState().scene;
  const item = items.findLast(({ node }) => node.data.assetId === assetId || pictureOf(node).assetId === assetId);
  if (!item) return false;
  canvas.select({ nodes: [item.id] });
  canvas.viewport.fit(item, { maxZoom: 1, padding: 0.5 });
  return true;
}
