import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { MaskTool } from './MaskLayer.tsx';
import { EMPTY_MASK, type MaskHistory, redoShape, undoShape, withShape } from './maskHistory.ts';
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

/** The selections by key. They are kept when the user leaves the page or closes the stage. */
const masks = createStore<ReadonlyMap<string, MaskHistory>>(() => new Map());

/** The state of a `MaskEditor`. */
export function useMask(key: string): MaskEdit {
  const history = useStore(masks, (all) => all.get(key) ?? EMPTY_MASK);
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  const { shapes, undone } = history;
  const isEmpty = useMemo(() => isMaskEmpty(shapes), [shapes]);
  return useMemo(() => {
    const change = (next: (history: MaskHistory) => MaskHistory) => changeMask(key, next);
    return {
      shapes,
      isEmpty,
      tool,
      brush,
      canUndo: shapes.length > 0,
      canRedo: undone.length > 0,
      setTool,
      setBrush: (next) => setBrush(limitBrush(next)),
      draw: (shape) => change((before) => withShape(before, shape)),
      undo: () => change(undoShape),
      redo: () => change(redoShape),
    };
  }, [key, shapes, isEmpty, tool, brush, undone]);
}

function changeMask(key: string, change: (history: MaskHistory) => MaskHistory): void {
  masks.setState(new Map(masks.getState()).set(key, change(masks.getState().get(key) ?? EMPTY_MASK)), true);
}
