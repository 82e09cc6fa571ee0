import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import type { MaskTool } from '../kit/mask/MaskLayer.tsx';
import { EMPTY_MASK, redoShape, undoShape, withShape } from '../kit/mask/maskHistory.ts';
import { isMaskEmpty } from '../kit/mask/maskShapes.ts';
import { limitBrush, type MaskEdit, START_BRUSH } from '../kit/mask/useMask.ts';
import type { VisualizerWork } from './visualizerWork.ts';

/** Provides the selection of the current surface for a `MaskEditor`. Each surface has its own undo history. */
export function useSurfaceMask({ store, changeMask }: VisualizerWork): MaskEdit {
  const surfaceId = useStore(store, ({ selectedId }) => selectedId);
  const { shapes, undone } = useStore(store, ({ masks }) => masks[surfaceId] ?? EMPTY_MASK);
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  return useMemo(
    () => ({
      shapes,
      isEmpty: isMaskEmpty(shapes),
      tool,
      brush,
      canUndo: shapes.length > 0,
      canRedo: undone.length > 0,
      setTool,
      setBrush: (next) => setBrush(limitBrush(next)),
      draw: (shape) => changeMask(surfaceId, (mask) => withShape(mask, shape)),
      undo: () => changeMask(surfaceId, undoShape),
      redo: () => changeMask(surfaceId, redoShape),
    }),
    [changeMask, surfaceId, shapes, undone, tool, brush],
  );
}
