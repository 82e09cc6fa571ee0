import { useMemo, useState } from 'react';
import type { MaskTool } from './MaskLayer.tsx';
import { EMPTY_MASK, redoShape, undoShape, withShape } from './maskHistory.ts';
import { isMaskEmpty, type MaskShape } from './maskShapes.ts';

export interface MaskEdit {
  shapes: readonly MaskShape[];
  /** Nothing is selected, so there is nothing to send. */
  isEmpty: boolean;
  tool: MaskTool;
  /** A share of the picture's longer side. */
  brush: number;
  canUndo: boolean;
  canRedo: boolean;
  setTool: (tool: MaskTool) => void;
  setBrush: (brush: number) => void;
  draw: (shape: MaskShape) => void;
  undo: () => void;
  redo: () => void;
}

const BRUSH = { least: 0.004, most: 0.2, start: 0.048 };

/** The state of a mask editor: `MaskLayer` draws it and `MaskTools` has its buttons. */
export function useMask(): MaskEdit {
  const [history, setHistory] = useState(EMPTY_MASK);
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(BRUSH.start);
  const { shapes, undone } = history;
  const isEmpty = useMemo(() => isMaskEmpty(shapes), [shapes]);
  return useMemo(
    () => ({
      shapes,
      isEmpty,
      tool,
      brush,
      canUndo: shapes.length > 0,
      canRedo: undone.length > 0,
      setTool,
      setBrush: (next) => setBrush(Math.min(BRUSH.most, Math.max(BRUSH.least, next))),
      draw: (shape) => setHistory((before) => withShape(before, shape)),
      undo: () => setHistory(undoShape),
      redo: () => setHistory(redoShape),
    }),
    [shapes, isEmpty, tool, brush, undone],
  );
}
