import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { removeOldest } from '../page/usePictureDraft.ts';
import type { MaskTool } from './MaskLayer.tsx';
import { EMPTY_MASK, type MaskHistory, redoShape, undoShape, withRestored, withShape } from './maskHistory.ts';
import { isMaskEmpty, type MaskShape } from './maskShapes.ts';

export interface MaskEdit {
  shapes: readonly MaskShape[];
  /** True if nothing is selected. */
  isEmpty: boolean;
  tool: MaskTool;
  /** The brush size, as a share of the picture's longer side. */
  brush: number;
  canUndo: boolean;
  canRedo: boolean;
  setTool: (tool: MaskTool) => void;
  setBrush: (brush: number) => void;
  draw: (shape: MaskShape) => void;
  undo: () => void;
  redo: () => void;
}

/** As shares of the picture's longer side. */
const BRUSH = { least: 0.004, most: 0.2 };
export const START_BRUSH = 0.048;
export const limitBrush = (brush: number) => Math.min(BRUSH.most, Math.max(BRUSH.least, brush));

/** Selections contain pictures, so older ones are only kept in their drafts. */
const MOST_MASKS = 8;

/** The selections by key. They are kept when the user leaves the page or closes the stage. */
const masks = createStore<ReadonlyMap<string, MaskHistory>>(() => new Map());

/** The state of a `MaskEditor`. */
export function useMask(key: string): MaskEdit {
  const history = useStore(masks, (all) => all.get(key) ?? EMPTY_MASK);
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  const { shapes, undone, restored } = history;
  const isEmpty = useMemo(() => isMaskEmpty(shapes), [shapes]);
  return useMemo(() => {
    const change = (next: (history: MaskHistory) => MaskHistory) => changeMask(key, next);
    return {
      shapes,
      isEmpty,
      tool,
      brush,
      canUndo: shapes.length > restored,
      canRedo: undone.length > 0,
      setTool,
      setBrush: (next) => setBrush(limitBrush(next)),
      draw: (shape) => change((before) => withShape(before, shape)),
      undo: () => change(undoShape),
      redo: () => change(redoShape),
    };
  }, [key, shapes, isEmpty, tool, brush, undone, restored]);
}

/** The selections in memory. */
export const storedMasks = {
  has: (key: string) => masks.getState().has(key),
  add: (key: string, shapes: readonly MaskShape[]) => changeMask(key, (before) => withRestored(before, shapes)),
  /** Removes a selection that was sent. Returns false if the user has changed it since. */
  removeSent(key: string, sent: readonly MaskShape[]): boolean {
    if (masks.getState().get(key)?.shapes !== sent) return false;
    changeMask(key, () => EMPTY_MASK);
    return true;
  },
};

function changeMask(key: string, change: (history: MaskHistory) => MaskHistory): void {
  const next = new Map(masks.getState());
  const history = change(next.get(key) ?? EMPTY_MASK);
  next.delete(key);
  if (history !== EMPTY_MASK) next.set(key, history);
  removeOldest(next, MOST_MASKS);
  masks.setState(next, true);
}
