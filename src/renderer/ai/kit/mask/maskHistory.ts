import type { MaskShape } from './maskShapes.ts';

/** The shapes of a mask, and the shapes that were undone. */
export interface MaskHistory {
  shapes: readonly MaskShape[];
  undone: readonly MaskShape[];
  /** The number of shapes that come from a draft or a reopened result. They can't be undone one by one. */
  restored: number;
}

export const EMPTY_MASK: MaskHistory = { shapes: [], undone: [], restored: 0 };

export function withShape(history: MaskHistory, shape: MaskShape): MaskHistory {
  return { ...history, shapes: [...history.shapes, shape], undone: [] };
}

export function withRestored({ shapes, undone }: MaskHistory, restored: readonly MaskShape[]): MaskHistory {
  return { shapes: [...restored, ...shapes], undone, restored: restored.length };
}

export function undoShape(history: MaskHistory): MaskHistory {
  const { shapes, undone, restored } = history;
  const last = shapes.length > restored ? shapes.at(-1) : undefined;
  return last ? { ...history, shapes: shapes.slice(0, -1), undone: [...undone, last] } : history;
}

export function redoShape(history: MaskHistory): MaskHistory {
  const next = history.undone.at(-1);
  return next ? { ...history, shapes: [...history.shapes, next], undone: history.undone.slice(0, -1) } : history;
}
