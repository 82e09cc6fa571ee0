import type { PointerEvent } from 'react';
import styles from './SelectionOverlay.module.css';

interface NodeEdgeHandleProps<Edge> {
  edge: Edge;
  /** The center of the handle, in percent of the selection's size. */
  x: number;
  y: number;
  cursor: string;
  size: number;
  z: number;
  onDrag: (edge: Edge, event: PointerEvent) => void;
}

/** A handle that resizes the selection. */
export function NodeEdgeHandle<Edge>({ edge, x, y, cursor, size, z, onDrag }: NodeEdgeHandleProps<Edge>) {
  return (
    <span
      className={`${styles.handle} nodrag nopan`}
      style={{ left: `${x}%`, top: `${y}%`, width: size, height: size, zIndex: z, cursor }}
      data-own-pointer
      onPointerDown={(event) => {
        event.stopPropagation();
        if (event.button === 0) onDrag(edge, event);
      }}
    />
  );
}
