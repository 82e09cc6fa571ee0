/** A panel that users can move and resize. It remembers its place on this computer. */
import { type CSSProperties, type PointerEvent, type ReactNode, useEffect, useState } from 'react';
import { finiteNumberOf, parsedJson, recordOf } from '../../../../shared/records/looseValues.ts';
import styles from './FloatingPanel.module.css';
import {
  clampFloatingPanelRect,
  type FloatingRect,
  type ResizeDirection,
  resizeFloatingPanel,
} from './floatingRect.ts';

/**
 * In pixels. Half of a bar lies outside the panel: with 12, the offset is -6, so it covers 6 px on
 * each side of the edge.
 */
const BAR = 12;
/**
 * A corner square covers 9 px on each side of both edges, and the bars begin 18 px from the
 * corner, so the two never overlap.
 */
const CORNER = 18;

/** The bars lie on the edges, and leave space for the corners. */
const HANDLES: Readonly<Record<ResizeDirection, CSSProperties>> = {
  n: { top: `calc(${BAR}px / -2)`, left: CORNER, right: CORNER, height: BAR },
  s: { bottom: `calc(${BAR}px / -2)`, left: CORNER, right: CORNER, height: BAR },
  w: { left: `calc(${BAR}px / -2)`, top: CORNER, bottom: CORNER, width: BAR },
  e: { right: `calc(${BAR}px / -2)`, top: CORNER, bottom: CORNER, width: BAR },
  nw: { top: `calc(${CORNER}px / -2)`, left: `calc(${CORNER}px / -2)`, width: CORNER, height: CORNER },
  ne: { top: `calc(${CORNER}px / -2)`, right: `calc(${CORNER}px / -2)`, width: CORNER, height: CORNER },
  sw: { bottom: `calc(${CORNER}px / -2)`, left: `calc(${CORNER}px / -2)`, width: CORNER, height: CORNER },
  se: { bottom: `calc(${CORNER}px / -2)`, right: `calc(${CORNER}px / -2)`, width: CORNER, height: CORNER },
};
const DIRECTIONS = Object.keys(HANDLES) as ResizeDirection[];

interface FloatingPanelProps {
  /** The place is stored under this name. */
  storageKey: string;
  /** Used until the user moves the panel. */
  firstPlace: Pick<FloatingRect, 'left' | 'top'>;
  label: string;
  header: ReactNode;
  children: ReactNode;
}

export function FloatingPanel({ storageKey, firstPlace, label, header, children }: FloatingPanelProps) {
  // Stored sides win over the first place. Width and height are missing until something was
  // stored, so the clamp has to accept a partial rect and return a full one.
  const [rect, setRect] = useState(() =>
    clampFloatingPanelRect({ ...firstPlace, ...storedRect(storageKey) }, windowSize()),
  );
  useEffect(() => {
    // The effect runs once, so it needs the updater form: a plain `rect` would stay the one from
    // the first render. The clamped place isn't stored until the next drag ends.
    const keepInside = () => setRect((last) => clampFloatingPanelRect(last, windowSize()));
    addEventListener('resize', keepInside);
    return () => removeEventListener('resize', keepInside);
  }, []);

  // Serves both moving and resizing. `next` gets the whole distance since the press, not the last
  // step, and works from the rect at the press. A pointer pressed at x 100 that goes to 110 and
  // then 130 calls it with 10 and then 30, so rounding or clamping on the way doesn't add up.
  function drag(event: PointerEvent<HTMLElement>, next: (x: number, y: number) => FloatingRect): void {
    const { currentTarget: handle, clientX, clientY, pointerId } = event;
    // Buttons in the header keep their clicks.
    if (event.button !== 0 || (event.target as Element).closest('button')) return;
    event.preventDefault();
    // The handle goes on receiving moves when a fast pointer leaves it, and losing the capture
    // marks the end of the drag, whether by release or by cancellation.
    handle.setPointerCapture(pointerId);
    // The `rect` of this closure doesn't change during the drag, so the newest one is kept here
    // for `end` to store.
    let last = rect;
    const ending = new AbortController();
    const { signal } = ending;
    const move = ({ clientX: x, clientY: y }: MouseEvent) => {
      last = next(x - clientX, y - clientY);
      setRect(last);
    };
    const end = () => {
      // Removes both listeners, as they share the signal.
      ending.abort();
      localStorage.setItem(storageKey, JSON.stringify(last));
    };
    handle.addEventListener('pointermove', move, { signal });
    handle.addEventListener('lostpointercapture', end, { signal });
  }

  const moved = (x: number, y: number) =>
    clampFloatingPanelRect({ ...rect, left: rect.left + x, top: rect.top + y }, windowSize());
  return (
    <section className={styles.panel} style={rect} aria-label={label}>
      <header onPointerDown={(event) => drag(event, moved)}>{header}</header>
      <div className={styles.content}>{children}</div>
      {DIRECTIONS.map((direction) => (
        <div
          key={direction}
          className={styles.handle}
          style={{ ...HANDLES[direction], cursor: `${direction}-resize` }}
          data-resize={direction}
          onPointerDown={(event) => drag(event, (x, y) => resizeFloatingPanel(rect, { direction, x, y }, windowSize()))}
        />
      ))}
    </section>
  );
}

/**
 * Read at each use, because the window may change its size while the panel is open.
 */
const windowSize = () => ({ width: innerWidth, height: innerHeight });

/**
 * Keeps just the sides that are finite numbers, so a damaged entry can't break the layout. From
 * {"left":20,"top":"x"} only left remains, and top comes from firstPlace.
 */
function storedRect(key: string): Partial<FloatingRect> {
  const stored = recordOf(parsedJson(localStorage.getItem(key) ?? ''));
  const sides = (['left', 'top', 'width', 'height'] as const).flatMap((side) => {
    const length = finiteNumberOf(stored[side]);
    return length === null ? [] : [[side, length]];
  });
  return Object.fromEntries(sides);
}
