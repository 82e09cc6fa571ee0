import { type CSSProperties, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import type { VrOverlayKey, VrOverlayPosition } from '../../../../shared/vr/model.ts';
import styles from '../TourViewer.module.css';

export interface OverlayProps {
  overlayKey: VrOverlayKey;
  position: VrOverlayPosition;
  /** Lets the overlay be dragged. */
  onMove: ((key: VrOverlayKey, position: VrOverlayPosition) => void) | undefined;
  children: ReactNode;
}

const DRAG_THRESHOLD_PX = 5;

/**
 * A part of the viewer that stands over the panorama. It is anchored by the same share of its own size as of the view's,
 * so it lies inside of the view at every position, however large it is.
 */
export function Overlay({ overlayKey, position, onMove, children }: OverlayProps) {
  const [dragged, setDragged] = useState<VrOverlayPosition | null>(null);
  const grip = useRef<{ x: number; y: number; left: number; top: number; isMoving: boolean } | null>(null);
  const { x, y } = dragged ?? position;

  const start = (event: PointerEvent<HTMLDivElement>) => {
    if (!onMove || event.button !== 0 || (event.target as Element).closest('input, textarea, select')) return;
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = event.currentTarget;
    const [left, top] = [offsetLeft - x * offsetWidth, offsetTop - y * offsetHeight];
    grip.current = { x: event.clientX, y: event.clientY, left, top, isMoving: false };
  };
  const move = (event: PointerEvent<HTMLDivElement>) => {
    const held = grip.current;
    const stage = event.currentTarget.offsetParent;
    if (!held || !stage) return;
    const [right, down] = [event.clientX - held.x, event.clientY - held.y];
    if (!held.isMoving) {
      if (Math.hypot(right, down) < DRAG_THRESHOLD_PX) return;
      held.isMoving = true;
      // Only now: a captured pointer takes the click from the button below it.
      event.currentTarget.setPointerCapture(event.pointerId);
    }
    const { offsetWidth, offsetHeight } = event.currentTarget;
    setDragged({
      x: shareOf(held.left + right, stage.clientWidth - offsetWidth),
      y: shareOf(held.top + down, stage.clientHeight - offsetHeight),
    });
  };
  const end = () => {
    grip.current = null;
    if (dragged) onMove?.(overlayKey, dragged);
    setDragged(null);
  };

  const isDragging = dragged !== null;
  const style: CSSProperties = {
    left: `${x * 100}%`,
    top: `${y * 100}%`,
    transform: `translate(${-x * 100}%, ${-y * 100}%)`,
    transformOrigin: `${x * 100}% ${y * 100}%`,
    ...(onMove && {
      cursor: isDragging ? 'grabbing' : 'grab',
      touchAction: 'none',
      filter: isDragging ? 'drop-shadow(0 6px 14px rgb(0 0 0 / 40%))' : 'none',
      transition: isDragging ? 'filter 120ms ease, transform 120ms ease' : 'filter 160ms ease, transform 160ms ease',
      willChange: isDragging ? 'left, top, transform' : undefined,
    }),
  };
  return (
    <div
      className={styles.overlay}
      style={style}
      data-overlay={overlayKey}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    >
      {children}
    </div>
  );
}

function shareOf(offset: number, room: number): number {
  return room > 0 ? Math.min(1, Math.max(0, offset / room)) : 0.5;
}
