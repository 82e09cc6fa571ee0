/**
 * The undo history. A brush stroke only stores the pixels that it has changed, so its memory doesn't depend on the size
 * of the document.
 */
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import type { Selection } from './selection.ts';
import { type Canvas, penOf, type SurfaceField, type SurfaceStore } from './surfaces.ts';

/** Pixels of a canvas that were changed in place. */
export interface SurfacePatch {
  layerId: string;
  field: SurfaceField;
  canvas: Canvas;
  rect: Rect;
  before: ImageData;
  after: ImageData;
}

/** A canvas that was replaced by another one. */
export interface SurfaceSwap {
  layerId: string;
  field: SurfaceField;
  before: Canvas | undefined;
  after: Canvas | undefined;
}

export interface HistoryEntry {
  patches: readonly SurfacePatch[];
  swaps: readonly SurfaceSwap[];
  docBefore: ImageDocument;
  docAfter: ImageDocument;
  selectionBefore: Selection | null;
  selectionAfter: Selection | null;
  /** Other canvases that are only kept as long as this step, such as moved pixels. */
  kept?: readonly Canvas[] | undefined;
}

export function applyHistoryEntry(
  entry: HistoryEntry,
  direction: 'undo' | 'redo',
  store: SurfaceStore,
  setDoc: (doc: ImageDocument) => void,
  setSelection: (selection: Selection | null) => void,
): void {
  const isUndo = direction === 'undo';
  const put = ({ layerId, field, canvas, rect, before, after }: SurfacePatch) => {
    penOf(canvas).putImageData(isUndo ? before : after, rect.x, rect.y);
    store.touch(layerId, field);
  };
  const swap = ({ layerId, field, before, after }: SurfaceSwap) =>
    store.assign(layerId, field, isUndo ? before : after);
  if (isUndo) {
    entry.patches.toReversed().forEach(put);
    entry.swaps.toReversed().forEach(swap);
  } else {
    entry.swaps.forEach(swap);
    entry.patches.forEach(put);
  }
  setDoc(isUndo ? entry.docBefore : entry.docAfter);
  setSelection(isUndo ? entry.selectionBefore : entry.selectionAfter);
}

interface HistoryOptions {
  maxEntries?: number;
  /** The maximum size of the stored pixels. The latest step is always kept, whatever its size. */
  maxBytes?: number;
  now?: () => number;
}

const MERGE_MS = 1000;

interface Step extends HistoryEntry {
  id: symbol;
}

interface AddOptions {
  mergeKey?: string | undefined;
  changeUndone?: DocChange | undefined;
}

type DocChange = (doc: ImageDocument) => ImageDocument;

export function createHistory({ maxEntries = 200, maxBytes = 1024 ** 3, now = Date.now }: HistoryOptions = {}) {
  let done: Step[] = [];
  let undone: Step[] = [];
  let last: { key: string; at: number } | null = null;

  function dropOldest(): void {
    let bytes = 0;
    const first = done.findLastIndex((entry) => {
      bytes += sizeOf(entry);
      return bytes > maxBytes;
    });
    done = done.slice(Math.max(0, done.length - maxEntries, Math.min(first + 1, done.length - 1)));
  }

  return {
    canUndo: () => done.length > 0,
    canRedo: () => undone.length > 0,
    /** Identifies the latest change that was not undone. */
    latest: () => done.at(-1)?.id,
    /** Identifies the latest change to the pixels of a layer that was not undone. */
    lastPainted: (layerId: string) =>
      done.findLast(({ patches, swaps }) =>
        [...patches, ...swaps].some((each) => each.layerId === layerId && each.field === 'canvas'),
      )?.id,
    /**
     * Steps that were undone can't be redone any more, unless `changeUndone` makes the same change to them. Steps that
     * cropped, resized or rotated the document are always discarded, because the change would be at the wrong place.
     */
    add(entry: HistoryEntry, { mergeKey, changeUndone }: AddOptions = {}): void {
      const before = done.at(-1);
      const id = Symbol('step');
      const isSame = mergeKey !== undefined && last?.key === mergeKey && now() - last.at < MERGE_MS;
      if (before && isSame && undone.length === 0) {
        const { docAfter, selectionAfter } = entry;
        const [patches, swaps] = [
          [...before.patches, ...entry.patches],
          [...before.swaps, ...entry.swaps],
        ];
        done[done.length - 1] = { ...before, id, patches, swaps, docAfter, selectionAfter };
      } else done.push({ ...entry, id });
      const { matrix } = entry.docAfter;
      const canKeep = undone.every(({ docAfter }) => isSameValue(docAfter.matrix, matrix));
      undone = changeUndone && canKeep ? undone.map(changedBy(changeUndone)) : [];
      last = mergeKey === undefined ? null : { key: mergeKey, at: now() };
      dropOldest();
    },
    /** Returns null if there is no step to undo or redo. */
    step(direction: 'undo' | 'redo', surfaces: SurfaceStore) {
      const [from, to] = direction === 'undo' ? [done, undone] : [undone, done];
      const entry = from.pop();
      if (!entry) return null;
      to.push(entry);
      last = null;
      let doc = entry.docAfter;
      let selection = entry.selectionAfter;
      applyHistoryEntry(
        entry,
        direction,
        surfaces,
        (next) => {
          doc = next;
        },
        (next) => {
          selection = next;
        },
      );
      return { doc, selection, entry };
    },
    clear(): void {
      done = [];
      undone = [];
      last = null;
    },
    annotate(change: DocChange): void {
      done = done.map(changedBy(change));
      undone = undone.map(changedBy(change));
    },
  };
}

function changedBy(change: DocChange): (step: Step) => Step {
  return (entry) => {
    const docBefore = change(entry.docBefore);
    // A step that only selects something must not look like an edit afterwards.
    return { ...entry, docBefore, docAfter: entry.docAfter === entry.docBefore ? docBefore : change(entry.docAfter) };
  };
}

/** Counts only the pixels that exist nowhere else but in the history. */
function sizeOf({ patches, swaps, selectionBefore, selectionAfter, kept = [] }: HistoryEntry): number {
  const patched = patches.reduce((sum, { before }) => sum + 2 * before.data.length, 0);
  const mask = maskOf(selectionAfter);
  const canvases = [...swaps.map(({ before }) => before), mask === maskOf(selectionBefore) ? undefined : mask, ...kept];
  return canvases.reduce((sum, canvas) => sum + (canvas ? canvas.width * canvas.height * 4 : 0), patched);
}

function maskOf(selection: Selection | null): Canvas | undefined {
  return selection?.kind === 'pixels' ? selection.mask : undefined;
}
