/**
 * Cuts items, and puts them back on their board if they can't be pasted. Otherwise only the clipboard would contain them,
 * and closing the program could lose them.
 */
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { UndoEntry } from '../../../shared/board/editing/history.ts';
import type { BoardContent, BoardEdge, BoardNode, RecordPatch } from '../../../shared/board/model.ts';
import { boardPositionOf } from '../../../shared/board/nodes/nodeTree.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import { canDeleteNodes } from '../actions/teamDeletions.ts';
import { createScene } from '../canvas/scene.ts';
import { isLocked, itemsWithContent } from '../canvas/selection.ts';
import { strokesOn } from '../gestures/frameMembers.ts';
import type { BoardEdit, OpenBoard } from '../store/openBoard.ts';
import type { BoardClip } from './boardClip.ts';
import { keepSharedFiles } from './clipboardDocuments.ts';
import { forgetCutDocuments, noteCutDocuments } from './cutDocuments.ts';
import { type PendingAddition, startAddition } from './pendingAdditions.ts';

type CutItems = Pick<BoardContent, 'nodes' | 'edges' | 'flowStrokes'>;

/** The content of a board before and after items were removed. */
interface Removal {
  before: BoardContent;
  after: BoardContent;
}

/** A cut that still copies the files of other users. Its items are on the clipboard, but also on the board. */
interface PendingCut {
  board: OpenBoard;
  clip: BoardClip;
  /** The items as they were when they were copied. */
  copied: Pick<CutItems, 'nodes' | 'flowStrokes'>;
  /** True if the user has copied something else, so that the clipboard no longer contains the items. */
  isReplaced: boolean;
  /** Lets undo cancel the cut. */
  addition: PendingAddition;
  done: Promise<void>;
}

let pendingCut: PendingCut | null = null;

/** The clipboard only contains the last cut. */
let lastCut: (CutItems & Removal & { board: OpenBoard }) | null = null;

/** The undo steps of all cuts in this window. */
const cutSteps = new Set<UndoEntry['id']>();

onAccountCleanup(forgetCut);

/**
 * Removes the copied items from their board as soon as they can be pasted anywhere. Rejects with a code if that fails, or if
 * the items or the clipboard have changed in the meantime: the items then stay on the board. Undo cancels a slow cut.
 */
export function cutItems(
  board: OpenBoard,
  clip: BoardClip,
  keepFiles = keepSharedFiles,
  mayDelete = canDeleteNodes,
): Promise<void> {
  const copied = itemsOf(board, clip);
  // Users press the keys again if nothing seems to happen. The clipboard then has the newest version of the items. A copied
  // board can have items with the same ids.
  const isSameCut = pendingCut?.board === board && isSameValue(idsIn(pendingCut.clip), idsIn(clip));
  if (pendingCut && isSameCut && !pendingCut.addition.isCanceled()) {
    Object.assign(pendingCut, { clip, copied, isReplaced: false });
    return pendingCut.done;
  }
  const addition = startAddition(board);
  const cut: PendingCut = { board, clip, copied, isReplaced: false, addition, done: Promise.resolve() };
  const ending = new AbortController();
  const replace = () => {
    cut.isReplaced = true;
  };
  // The current event has already passed the window, so these listeners only receive later ones.
  for (const type of ['copy', 'cut']) addEventListener(type, replace, { capture: true, signal: ending.signal });
  pendingCut = cut;
  const nodeIds = clip.nodes.map(({ id }) => id);
  cut.done = Promise.all([mayDelete(board.boardId, nodeIds), keepFilesOf(cut, keepFiles)])
    .then(([isAllowed]) => {
      if (addition.isCanceled()) return;
      if (!isAllowed) throw codedError('board_cut_forbidden');
      if (cut.isReplaced) throw codedError('board_cut_replaced');
      removeUnchanged(cut);
    })
    .finally(() => {
      ending.abort();
      addition.finish();
      if (pendingCut === cut) pendingCut = null;
    });
  return cut.done;
}

async function keepFilesOf(cut: PendingCut, keepFiles: typeof keepSharedFiles): Promise<void> {
  const { clip } = cut;
  await keepFiles(clip);
  // The items were cut again meanwhile, and may have other images now.
  if (cut.clip !== clip) await keepFilesOf(cut, keepFiles);
}

/** A paste has to wait for this. Otherwise, the items and their documents would be copied instead of moved. */
export async function untilCut(): Promise<void> {
  await pendingCut?.done.catch(() => {}); // The cut shows the error. Its items can be pasted as copies.
}

/** Call it after a paste. From then on, another board has the items. */
export function forgetCut(): void {
  lastCut = null;
}

/** Returns whether the missing node was removed by a cut. Then the clipboard or another board can have it. */
export function isNodeCut(board: OpenBoard, id: string): boolean {
  const { undoEntries, redoEntries } = board.history();
  const removal = [...undoEntries, ...redoEntries].findLast(({ step }) =>
    step.some((change) => change.list === 'nodes' && change.id === id && !change.after),
  );
  return removal !== undefined && cutSteps.has(removal.id);
}

/** Returns false for other boards of the same project. */
export const wasCutFrom = (board: OpenBoard): boolean => lastCut?.board === board;

/** Returns the ids of the nodes that only the clipboard contains, because they were cut and not pasted yet. */
export function nodeIdsOnlyOnClipboard(target: OpenBoard): Set<string> {
  const cut = lastCut ? missingItems(lastCut, lastCut.board.store.getState().content) : null;
  // A copied board has the same ids, and undo can bring back nodes that were pasted already.
  const nodes = cut ? missingItems(cut, target.store.getState().content).nodes : [];
  return new Set(nodes.map(({ id }) => id));
}

/**
 * Returns the edges that the cut removed between these nodes and those that stayed on their board. A clip only has the edges
 * between its own nodes. Nodes that are pasted as copies have other ids, so they get none.
 */
export function edgesToOthers(board: OpenBoard, pasted: readonly Pick<BoardNode, 'id'>[]): BoardEdge[] {
  if (!lastCut || !wasCutFrom(board)) return [];
  const { content } = board.store.getState();
  const [pastedIds, stayed] = [pasted, content.nodes].map((nodes) => new Set(nodes.map(({ id }) => id)));
  const { edges } = missingItems(lastCut, content);
  return edges.filter(
    ({ source, target }) =>
      (pastedIds?.has(source) && stayed?.has(target)) || (pastedIds?.has(target) && stayed?.has(source)),
  );
}

/** Returns false if the clip was not cut, or its board can't be changed any more. */
export function returnCutItems(clip: BoardClip): boolean {
  if (!lastCut || lastCut.board.isClosed() || !isFromCut(clip, lastCut)) return false;
  const { board } = lastCut;
  // The user may have undone the cut already.
  const edits = returningEdits(lastCut, board.store.getState().content);
  if (!edits.length || !board.edit(edits).ok) return false;
  forgetCutDocuments(clip);
  forgetCut();
  return true;
}

/** Returns true if only the clipboard has the items, and they can't return, because their board was closed. */
export function isCutFromClosedBoard(clip: BoardClip): boolean {
  if (!lastCut?.board.isClosed() || !isFromCut(clip, lastCut)) return false;
  return returningEdits(lastCut, lastCut.board.store.getState().content).length > 0;
}

/**
 * Returns the edits that bring back what is missing on the board now. Others may have deleted a frame or a connected item
 * meanwhile: the board would refuse everything if one item referred to them.
 */
export function returningEdits({ before, after }: Removal, now: BoardContent): BoardEdit[] {
  const { nodes, edges, flowStrokes: strokes } = missingItems(missingItems(before, after), now);
  const earlier = new Map(before.nodes.map((node) => [node.id, node]));
  const present = new Set([...now.nodes, ...nodes].map(({ id }) => id));
  const returned = nodes.map((node) => {
    if (!node.parentId || present.has(node.parentId)) return node;
    const { parentId: _, ...free } = node;
    return { ...free, position: boardPositionOf(node, earlier) };
  });
  const tied = edges.filter(({ source, target }) => present.has(source) && present.has(target));
  const patches = returnToFrames({ before, after }, now).filter(({ set }) => present.has(String(set?.parentId)));
  const edits: BoardEdit[] = [];
  if (returned.length) edits.push({ type: 'nodes.add', nodes: returned });
  if (patches.length) edits.push({ type: 'nodes.patch', patches });
  if (tied.length) edits.push({ type: 'edges.add', edges: tied });
  if (strokes.length) edits.push({ type: 'strokes.add', strokes });
  return edits;
}

/** Items that stayed on the board when their frame was removed return into it, except those that were moved since. */
function returnToFrames({ before, after }: Removal, now: BoardContent): RecordPatch[] {
  const left = new Map(after.nodes.map((node) => [node.id, node]));
  const present = new Map(now.nodes.map((node) => [node.id, node]));
  return before.nodes.flatMap(({ id, parentId, position }) => {
    const [freed, node] = [left.get(id), present.get(id)];
    if (!parentId || !freed || !node || freed.parentId === parentId) return [];
    const isMoved = node.parentId !== freed.parentId || !isSameValue(node.position, freed.position);
    return isMoved ? [] : [{ id, set: { parentId, position: { ...position } } }];
  });
}

/**
 * Locked items are only copied, with their content. Those in a frame go with it, as in a drag: otherwise, they would be on both
 * boards after a paste. Edges are removed with their nodes.
 */
function removeUnchanged({ board, clip, copied: earlier, addition }: PendingCut): void {
  const { nodes, flowStrokes } = itemsOf(board, clip);
  const copied = new Map([...earlier.nodes, ...earlier.flowStrokes].map((item) => [item.id, item]));
  // The clipboard lacks what other users have changed since.
  if ([...nodes, ...flowStrokes].some((item) => !isSameValue(item, copied.get(item.id)))) {
    throw codedError('board_cut_changed');
  }
  const edits: BoardEdit[] = [];
  const scene = createScene(board.store.getState().content.nodes);
  const copiedIds = new Set(nodes.map(({ id }) => id));
  const fixed = nodes.filter((node) => isLocked(node) && !copiedIds.has(node.parentId ?? ''));
  const locked = fixed.flatMap(({ id }) => scene.byId.get(id) ?? []);
  const lockedIds = new Set(itemsWithContent(scene, locked).map(({ id }) => id));
  const lockedStrokes = strokesOn(scene, locked, flowStrokes);
  const free = nodes.filter(({ id }) => !lockedIds.has(id));
  const freeStrokes = flowStrokes.filter((stroke) => !lockedStrokes.has(stroke));
  if (free.length) edits.push({ type: 'nodes.remove', ids: free.map(({ id }) => id) });
  if (freeStrokes.length) edits.push({ type: 'strokes.remove', ids: freeStrokes.map(({ id }) => id) });
  if (!edits.length) return;
  if (board.isClosed()) throw codedError('board_closed');
  const { content: before } = board.store.getState();
  // Locked cards still show their documents, so these must not move to the trash.
  noteCutDocuments({ ...clip, nodes: free });
  if (!board.edit(edits, { merge: addition.merge }).ok) {
    forgetCutDocuments({ nodes: free });
    throw codedError('board_read_only');
  }
  const step = board.history().undoEntries.find(({ mergeKey }) => mergeKey === addition.merge);
  if (step) cutSteps.add(step.id);
  const { content: after } = board.store.getState();
  lastCut = { board, before, after, ...missingItems(before, after) };
}

function itemsOf(board: OpenBoard, clip: BoardClip): Pick<CutItems, 'nodes' | 'flowStrokes'> {
  const ids = new Set(idsIn(clip));
  const { nodes, flowStrokes } = board.store.getState().content;
  return { nodes: nodes.filter(({ id }) => ids.has(id)), flowStrokes: flowStrokes.filter(({ id }) => ids.has(id)) };
}

function idsIn({ nodes, strokes }: Pick<BoardClip, 'nodes' | 'strokes'>): string[] {
  return [...nodes, ...strokes].map(({ id }) => id);
}

/** The clip of a cut also contains locked items, which were not removed from the board. */
function isFromCut(clip: BoardClip, cut: NonNullable<typeof lastCut>): boolean {
  const ids = new Set([...cut.nodes, ...cut.flowStrokes].map(({ id }) => id));
  return clip.boardId === cut.board.boardId && idsIn(clip).some((id) => ids.has(id));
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
