/** Opens a board and moves the view to a result. */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { layersOf } from '../../../shared/layers/layerStack.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { captureAccountScope, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { readAllServerBoards } from '../../project/session/readServerBoard.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { aiJobs } from '../run/jobs.ts';
import { readWaiting } from '../run/waitingNode.ts';

interface Wanted {
  boardId: ProjectId;
  assetId: string;
}

const wantedResult = createStore<{ wanted: Wanted | null }>(() => ({ wanted: null }));

/** The results that were already looked for on the other boards of their project. */
const searched = new WeakSet<Wanted>();

export function showOnBoard(boardId: ProjectId, assetId: string | null | undefined): void {
  wantedResult.setState({ wanted: assetId ? { boardId, assetId } : null });
  openPage('board', { id: boardId });
}

/**
 * Moves the view to the result that was passed to `showOnBoard`, as soon as the board contains it. Opens another board of
 * the project if the result is there.
 */
export function ResultFinder(): null {
  const canvas = useCanvas();
  const wanted = useStore(wantedResult, (state) => state.wanted);
  useEffect(() => {
    if (!wanted || wanted.boardId !== canvas.board.boardId) return;
    let isShown = true;
    let release = () => {};
    const start = () => {
      release = selectWhenAdded(canvas, wanted.assetId, () => wantedResult.setState({ wanted: null }));
      void openOtherBoard(wanted, () => isShown).catch((error) =>
        console.warn('[ai] the other boards of the project could not be searched:', messageOf(error)),
      );
    };
    // In its first frame, the canvas restores the last view of the user, so this must run afterwards.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(start);
    });
    return () => {
      isShown = false;
      cancelAnimationFrame(frame);
      release();
    };
  }, [canvas, wanted]);
  return null;
}

async function openOtherBoard(wanted: Wanted, isShown: () => boolean): Promise<void> {
  const { boardId, assetId } = wanted;
  const isWanted = () => isShown() && wantedResult.getState().wanted === wanted;
  const hasOthers = (memberOf(canvasLists.getState(), boardId)?.length ?? 0) > 1;
  if (!isWanted() || !hasOthers || searched.has(wanted)) return;
  searched.add(wanted);
  const canvas = await findResultBoard(boardId, assetId);
  if (canvas && isWanted()) openPage('board', { id: boardId, canvas });
}

/** Returns the board of the project that shows the result, or null if none does. */
export async function findResultBoard(
  boardId: ProjectId,
  assetId: string,
  invoke: InvokeMain = invokeMain,
): Promise<BoardId | null> {
  const ownership = namesTeamBoard(boardId) ? 'team' : 'shared';
  const boards = await readAllServerBoards(invoke, boardId, { scope: captureAccountScope(), ownership });
  const found = boards.find((board) =>
    toBoardContent(board).nodes.some((node) => showsResult(node, assetId) || waitsForResult(node, assetId)),
  );
  return found ? openBoardCanvasId(found) : null;
}

type ResultCanvas = Pick<BoardCanvasCore, 'state' | 'selectAdded' | 'viewport'>;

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
    canvas.selectAdded({ nodes: [item.id] });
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

/** A placeholder gets its result only when its board is opened. */
function waitsForResult(node: BoardNode, assetId: string): boolean {
  const waiting = readWaiting(node);
  return waiting !== null && aiJobs.get(waiting.jobId)?.resultAssetId === assetId;
}
