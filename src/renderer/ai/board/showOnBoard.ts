/** Opens a board and moves the view to a result. */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { layersOf } from '../../../shared/layers/layerStack.ts';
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
    const start = () => {
      release = selectWhenAdded(canvas, wanted.assetId, () => wantedResult.setState({ wanted: null }));
    };
    // In its first frame, the canvas restores the last view of the user, so this must run afterwards.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(start);
    });
    return () => {
      cancelAnimationFrame(frame);
      release();
    };
  }, [canvas, wanted]);
  return null;
}

type ResultCanvas = Pick<BoardCanvasCore, 'state' | 'select' | 'viewport'>;

/** Returns a function that stops waiting for the result, which may never be on the board: users delete results. */
export function selectWhenAdded(canvas: ResultCanvas, assetId: string, onSelected: () => void): () => void {
  let items: unknown;
  const look = () => {
    const { scene } = canvas.state.getState();
    if (scene.items === items) return;
    items = scene.items;
    const item = scene.items.findLast(({ node }) => showsResult(node, assetId));
    if (!item) return;
    // Don't subscribe again in a listener: the store would call it at once, without end.
    release();
    canvas.select({ nodes: [item.id] });
    canvas.viewport.fit(item, { maxZoom: 1, padding: 0.5 });
    onSelected();
  };
  const release = canvas.state.subscribe(look);
  look();
  return release;
}

/** The result can also be a layer of the picture. */
function showsResult(node: BoardNode, assetId: string): boolean {
  if (node.data.assetId === assetId || pictureOf(node).assetId === assetId) return true;
  return layersOf(node)?.layers.some(({ resultAssetId }) => resultAssetId === assetId) === true;
}
