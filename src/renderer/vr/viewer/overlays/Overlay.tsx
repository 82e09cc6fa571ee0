import { type CSSProperties, type PointerEvent, type ReactNode, useState } from 'react';
import type { VrOverlayKey, VrOverlayPosition } from '../../../../shared/vr/model.ts';
import styles from '../TourViewer.module.css';

export interface OverlayProps {
  overlayKey: VrOverlayKey;
  position: VrOverlayPosition;
  /** Makes the overlay draggable. */
  onMove: ((key: VrOverlayKey, position: VrOverlayPosition) => void) | undefined;
  /** Moves the overlay down by this number of pixels, so that it covers no other. */
  shift?: number | undefined;
  children: ReactNode;
}

const DRAG_THRESHOLD_PX = 5;
/** A fraction of the view's height. Overlays closer to the top than this count as being at the edge. */
const EDGE = 0.15;

/**
 * An element over the panorama. A position of 30% aligns the point at 30% of the element with the point at 30% of the
 * view, so the element never leaves the view, whatever its size.
 */
export function Overlay({ overlayKey, position, onMove, shift = 0, children }: OverlayProps) {
  const [dragged, setDragged] = useState<VrOverlayPosition | null>(null);
  const { x, y } = dragged ?? position;

  const start = (event: PointerEvent<HTMLDivElement>) => {
    const element = event.currentTarget;
    const stage = element.offsetParent;
    if (!onMove || !stage || event.button !== 0 || (event.target as Element).closest('input, textarea')) return;
    const { clientX, clientY } = event;
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = element;
    const [left, top] = [offsetLeft - x * offsetWidth, offsetTop - y * offsetHeight];
    let latest: VrOverlayPosition | null = null;

    // Listen on the window, because a fast pointer leaves the overlay before the first move event.
    const listening = new AbortController();
    const { signal } = listening;
    const move = (next: globalThis.PointerEvent) => {
      const [right, down] = [next.clientX - clientX, next.clientY - clientY];
      if (!latest && Math.hypot(right, down) < DRAG_THRESHOLD_PX) return;
      latest = {
        x: shareOf(left + right, stage.clientWidth - offsetWidth),
        y: shareOf(top + down, stage.clientHeight - offsetHeight),
      };
      setDragged(latest);
    };
    const end = () => {
      listening.abort();
      setDragged(null);
      if (!latest) return;
      onMove(overlayKey, latest);
      swallowNextClick();
    };
    addEventListener('pointermove', move, { signal });
    addEventListener('pointerup', end, { signal });
    addEventListener('pointercancel', end, { signal });
  };

  const isDragging = dragged !== null;
  // In narrow views, the style sheet moves the notice if it is at the top. A dragged overlay has to stay under the
  // pointer.
  const edge = !isDragging && y < EDGE ? 'top' : undefined;
  const style: CSSProperties = {
    left: `${x * 100}%`,
    top: `${y * 100}%`,
    transform: `translate(${-x * 100}%, ${-y * 100}%)`,
    transformOrigin: `${x * 100}% ${y * 100}%`,
    ...(shift !== 0 && !isDragging && { marginTop: shift }),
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
      data-edge={edge}
      data-movable={onMove !== undefined || undefined}
      onPointerDown={start}
    >
      {children}
    </div>
  );
}

/** Prevents the click that follows a drag from pressing a button inside the overlay. */
function swallowNextClick(): void {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => removeEventListener('click', swallow, { capture: true }));
}

function shareOf(offset: number, room: number): number {
  return room > 0 ? Math.min(1, Math.max(0, offset / room)) : 0.5;
}
