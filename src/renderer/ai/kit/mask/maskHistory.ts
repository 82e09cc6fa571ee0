import type { MaskShape } from './maskShapes.ts';

/** The shapes of a mask, and the shapes that were undone. */
export interface MaskHistory {
  shapes: readonly MaskShape[];
  undone: readonly MaskShape[];
}

export const EMPTY_MASK: MaskHistory = { shapes: [], undone: [] };

export function withShape({ shapes }: MaskHistory, shape: MaskShape): MaskHistory {
  return { shapes: [...shapes, shape], undone: [] };
}

export function undoShape({ shapes, undone }: MaskHistory): MaskHistory {
  const last = shapes.at(-1);
  return last ? { shapes: shapes.slice(0, -1), undone: [...undone, last] } : { shapes, undone };
}

export function redoShape({ shapes, undone }: MaskHistory): MaskHistory {
  const next = undone.at(-1);
  return next ? { shapes: [...shapes, next], undone: undone.slice(0, -1) } : { shapes, undone };
}
