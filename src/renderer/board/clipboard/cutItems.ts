/** Cuts items. Until they are pasted, only the clipboard has them. */
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import { removeItems } from '../actions/selectionEdits.ts';
import type { OpenBoard } from '../store/openBoard.ts';
import type { BoardClip } from './boardClip.ts';
import { keepSharedFiles } from './clipboardDocuments.ts';

/** `merge` is the merge key of the undo step that removed the items. */
let lastCut: { board: OpenBoard; ids: ReadonlySet<string>; merge: string } | null = null;
/** A paste has to wait for this. Otherwise, it would copy the items instead of moving them. */
let cutting: Promise<unknown> = Promise.resolve();

onAccountCleanup(forgetCut);

/** Removes the items from their board. Rejects with a code if the images of other users could not be copied before. */
export function cutItems(board: OpenBoard, clip: BoardClip, keepFiles = keepSharedFiles): Promise<void> {
  const [nodes, strokes] = [clip.nodes.map(({ id }) => id), clip.strokes.map(({ id }) => id)];
  const cut = keepFiles(clip).then(() => {
    const merge = removeItems(board, { nodes, strokes });
    if (merge) lastCut = { board, ids: new Set([...nodes, ...strokes]), merge };
  });
  cutting = cut.catch(() => {}); // The caller shows the error.
  return cut;
}

export const untilCut = (): Promise<unknown> => cutting;

/** Call it after a paste. From then on, another board has the items. */
export function forgetCut(): void {
  lastCut = null;
}

/** Returns false for other boards of the same project. */
export const wasCutFrom = (board: OpenBoard): boolean => lastCut?.board === board;

/** Returns the ids of the items that only the clipboard has. They keep their ids, because comments refer to them. */
export function idsOnlyOnClipboard(target: OpenBoard): ReadonlySet<string> {
  if (!lastCut) return new Set();
  const boards = [lastCut.board, target].map(({ store }) => store.getState().content.nodes);
  return lastCut.ids.difference(new Set(boards.flat().map(({ id }) => id)));
}

/**
 * Undoes the cut if the clip is from it. Returns false if only the clipboard has the items, because their board was closed.
 * Returns null if there is nothing to return.
 */
export function returnCutItems({ nodes, strokes }: BoardClip): boolean | null {
  const { board, ids, merge } = lastCut ?? {};
  const isStep = ({ mergeKey }: { mergeKey?: string | undefined }) => mergeKey === merge;
  if (![...nodes, ...strokes].some(({ id }) => ids?.has(id)) || !board?.history().undoEntries.some(isStep)) return null;
  const isReturned = !board.isClosed() && board.undo(isStep)?.ok === true;
  if (isReturned) forgetCut();
  return isReturned;
}
