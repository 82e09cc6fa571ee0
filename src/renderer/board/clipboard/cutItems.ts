/**
 * Puts cut items back on their board if they can't be pasted. Otherwise only the clipboard would contain them, and closing
 * the program could lose them.
 */
import type { BoardContent } from '../../../shared/board/model.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import type { BoardEdit, OpenBoard } from '../store/openBoard.ts';
import type { BoardClip } from './boardClip.ts';
import { forgetCutDocuments } from './cutDocuments.ts';

type CutItems = Pick<BoardContent, 'nodes' | 'edges' | 'flowStrokes'>;

/** The clipboard only contains the last cut. */
let lastCut: (CutItems & { board: OpenBoard }) | null = null;

onAccountCleanup(forgetCut);

/** `remove` must remove the items of the cut from the board. */
export function rememberCut(board: OpenBoard, remove: () => void): void {
  const before = board.store.getState().content;
  remove();
  lastCut = { board, ...missingItems(before, board.store.getState().content) };
}

/** Call it after a paste. From then on, another board has the items. */
export function forgetCut(): void {
  lastCut = null;
}

/** Returns the ids of the nodes that only the clipboard contains, because they were cut and not pasted yet. */
export function nodeIdsOnlyOnClipboard(): Set<string> {
  const nodes = lastCut ? missingItems(lastCut, lastCut.board.store.getState().content).nodes : [];
  return new Set(nodes.map(({ id }) => id));
}

/** Returns false if the clip was not cut, or its board can't be changed any more. */
export function returnCutItems(clip: BoardClip): boolean {
  if (!lastCut || lastCut.board.isClosed() || !isFromCut(clip, lastCut)) return false;
  const { board } = lastCut;
  // The user may have undone the cut already.
  const { nodes, edges, flowStrokes: strokes } = missingItems(lastCut, board.store.getState().content);
  const edits: BoardEdit[] = [];
  if (nodes.length) edits.push({ type: 'nodes.add', nodes });
  if (edges.length) edits.push({ type: 'edges.add', edges });
  if (strokes.length) edits.push({ type: 'strokes.add', strokes });
  if (!edits.length || !board.edit(edits).ok) return false;
  forgetCutDocuments(clip);
  forgetCut();
  return true;
}

function isFromCut({ boardId, nodes, strokes }: BoardClip, cut: NonNullable<typeof lastCut>): boolean {
  const ids = new Set([...cut.nodes, ...cut.flowStrokes].map(({ id }) => id));
  return boardId === cut.board.boardId && [...nodes, ...strokes].every(({ id }) => ids.has(id));
}

function missingItems(before: CutItems, after: CutItems): CutItems {
  const missing = <Item extends { id: string }>(items: readonly Item[], present: readonly Item[]) => {
    const ids = new Set(present.map(({ id }) => id));
    return items.filter(({ id }) => !ids.has(id));
  };
  return {
    nodes: missing(before.nodes, after.nodes),
    edges: missing(before.edges, after.edges),
    flowStrokes: missing(before.flowStrokes, after.flowStrokes),
  };
}
