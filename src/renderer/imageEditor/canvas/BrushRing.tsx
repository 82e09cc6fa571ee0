import { type PointerEvent, useRef } from 'react';
import { useStore } from 'zustand';
import { useEditorUi } from '../page/editorContext.ts';
import type { EditorTool } from '../tools/toolList.ts';
import { toolOptions } from '../tools/toolOptions.ts';
import styles from './EditorCanvas.module.css';

/** A smaller ring would not be visible. */
const SMALLEST = 6;

/**
 * Shows the size of the brush at the pointer. The ring is moved without a React render, because it would lag behind the
 * pointer.
 */
export function useBrushRing(tool: EditorTool) {
  const ring = useRef<HTMLDivElement>(null);
  const options = useStore(toolOptions);
  const zoom = useEditorUi(({ view }) => view.zoom);
  const isShown = tool.cursor === 'ring';
  const { size } = options[tool.id as 'brush'] ?? options.brush;
  const side = Math.max(SMALLEST, Math.round(size * zoom));

  return {
    follow({ clientX, clientY, currentTarget }: PointerEvent): void {
      const element = ring.current;
      if (!element) return;
      const { left, top } = currentTarget.getBoundingClientRect();
      element.style.visibility = 'visible';
      element.style.translate = `calc(${clientX - left}px - 50%) calc(${clientY - top}px - 50%)`;
    },
    hide(): void {
      if (ring.current) ring.current.style.visibility = 'hidden';
    },
    element: isShown ? (
      <div ref={ring} className={styles.ring} style={{ width: side, height: side, visibility: 'hidden' }} aria-hidden />
    ) : null,
  };
}
