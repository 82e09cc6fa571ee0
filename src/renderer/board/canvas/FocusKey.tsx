import { useMemo } from 'react';
import { unionOf } from '../../../shared/board/geometry/rects.ts';
import { useCanvas, useCanvasState } from './CanvasContext.ts';
import { type CanvasFocus, useCanvasFocusKey } from './useCanvasFocusKey.ts';

export function FocusKey() {
  const { state, viewport, pendingSelection } = useCanvas();
  const isWriting = useCanvasState(({ editing }) => editing !== null);
  // The list is built only when the key is pressed. Otherwise it would be rebuilt at every change of the board.
  const nodes = useMemo(
    () => ({
      get current() {
        const { scene, selection } = state.getState();
        return scene.items.map(({ id }) => ({ id, selected: selection.nodes.has(id) }));
      },
    }),
    [state],
  );
  const canvasFocus = useMemo<CanvasFocus>(
    () => ({
      focusNodeIds(ids, options) {
        const { byId } = state.getState().scene;
        const bounds = unionOf(ids.flatMap((id) => byId.get(id) ?? []));
        if (bounds) viewport.fit(bounds, options);
      },
    }),
    [state, viewport],
  );
  useCanvasFocusKey({
    canvasFocus,
    nodesRef: nodes,
    pendingSingleSelectionNodeIdRef: pendingSelection,
    disabled: isWriting,
  });
  return null;
}
