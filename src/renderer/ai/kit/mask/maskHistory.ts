/*
 * Keeps undo and redo as two stacks with the newest shape last, and returns new objects instead of
 * changing the old ones.
 */
import type { MaskShape } from './maskShapes.ts';

/** The shapes of a mask, and the shapes that were undone. */
export interface MaskHistory {
  shapes: readonly MaskShape[];
  undone: readonly MaskShape[];
}

/**
 * One shared object, because `useMask` falls back to it in a store selector, which needs a stable
 * reference.
 */
export const EMPTY_MASK: MaskHistory = { shapes: [], undone: [] };

export function withShape({ shapes }: MaskHistory, shape: MaskShape): MaskHistory {
  return { shapes: [...shapes, shape], undone: [] };
}

export function undoShape(history: MaskHistory): MaskHistory {
  const last = history.shapes.at(-1);
  return last ? { shapes: history.shapes.slice(0, -1), undone: [...history.undone, last] } : history;
}

export function redoShape(history: MaskHistory): MaskHistory {
  const next = history.undone.at(-1);
  return next ? { shapes: [...history.shapes, next], undone: history.undone.slice(0, -1) } : history;
}
