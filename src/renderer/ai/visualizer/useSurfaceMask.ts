/*
 * Joins the shapes of the selected surface, which live in the shared store, with the tool and the
 * brush, which are local state of the component. Undo and redo therefore leave the tool and the
 * brush as they are.
 */
import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { MaskTool } from '../kit/mask/MaskLayer.tsx';
import { isMaskEmpty, type MaskShape } from '../kit/mask/maskShapes.ts';
import { limitBrush, type MaskEdit, START_BRUSH } from '../kit/mask/useMask.ts';
import type { VisualizerWork } from './visualizerWork.ts';

/**
 * One shared array, because a new `[]` in the selector would look like a change on every read of
 * the store and render again without end.
 */
const NO_SHAPES: readonly MaskShape[] = [];

/** Provides the selection of the current surface for a `MaskEditor`. Undo also covers the other changes of the page. */
export function useSurfaceMask({ store, drawMask, undo, redo }: VisualizerWork): MaskEdit {
  const surfaceId = useStore(store, ({ selectedId }) => selectedId);
  const shapes = useStore(store, ({ masks }) => memberOf(masks, surfaceId) ?? NO_SHAPES);
  const canUndo = useStore(store, ({ past }) => past.length > 0);
  const canRedo = useStore(store, ({ future }) => future.length > 0);
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  return useMemo(
    () => ({
      shapes,
      isEmpty: isMaskEmpty(shapes),
      tool,
      brush,
      canUndo,
      canRedo,
      setTool,
      undo,
      redo,
      setBrush: (next) => setBrush(limitBrush(next)),
      // The surface is bound here, so `surfaceId` must stay in the dependencies. Otherwise, shapes
      // would go to the surface selected before.
      draw: (shape) => drawMask(surfaceId, shape),
    }),
    [drawMask, undo, redo, surfaceId, shapes, canUndo, canRedo, tool, brush],
  );
}
