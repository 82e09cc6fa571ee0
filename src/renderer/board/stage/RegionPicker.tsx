/*
 * Lets the user choose a rectangle on an image by pointer or arrow keys. A press records the grip,
 * the starting point and the region at that moment; each pointer move then computes a new region
 * from these and reports it through onChange. The component doesn't store the region itself, so
 * the parent has to pass the new one back for it to show. Positions are fractions of the frame,
 * which keeps them independent of the displayed size.
 */
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react';
import type { Point } from '../../../shared/board/model.ts';
import styles from './RegionPicker.module.css';
import { clampRegion, movedRegion, REGION_HANDLES, type Region, type RegionHandle, stretchedRegion } from './region.ts';

interface RegionPickerProps {
  picture: HTMLImageElement;
  region: Region;
  label: string;
  onChange: (region: Region) => void;
}

type Grip = RegionHandle | 'move' | 'draw';

/**
 * One key press moves by a hundredth of the frame, which is 8 pixels in a frame 800 pixels wide.
 */
const STEPS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -0.01, y: 0 },
  ArrowRight: { x: 0.01, y: 0 },
  ArrowUp: { x: 0, y: -0.01 },
  ArrowDown: { x: 0, y: 0.01 },
};
/** A smaller new region counts as a click and is ignored. */
const MIN_DRAWN_SIZE = 0.04;

/** Shows an image with a region that the user can move, resize or draw again. It fills its parent. */
export function RegionPicker({ picture, region, label, onChange }: RegionPickerProps) {
  const frame = useRef<HTMLDivElement>(null);
  // Null when nothing is held. It is a ref because a press alone changes nothing on the screen.
  const held = useRef<{ grip: Grip; start: Point; region: Region } | null>(null);

  const pointOf = ({ clientX, clientY }: PointerEvent): Point => {
    // The fallback of one by one pixel avoids a division by zero when the frame isn't mounted.
    const { left, top, width, height } = frame.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
    return { x: (clientX - left) / width, y: (clientY - top) / height };
  };
  const hold = (grip: Grip) => (event: PointerEvent) => {
    if (event.button !== 0) return;
    // Handles lie inside the region button, and that inside the frame. If the press bubbled, the
    // outer handlers would overwrite the grip with "move" and then "draw".
    event.stopPropagation();
    // Later moves go to the frame even when the pointer is outside it, so a drag can continue past
    // the edge.
    frame.current?.setPointerCapture(event.pointerId);
    held.current = { grip, start: pointOf(event), region };
  };
  const drag = (event: PointerEvent) => {
    if (!held.current) return;
    const { grip, start, region: first } = held.current;
    const point = pointOf(event);
    // Measured from the press and applied to the region of that time, so steps don't add up. A
    // press at x 0.3 that is now at 0.5 gives 0.2, however many events came between.
    const by = { x: point.x - start.x, y: point.y - start.y };
    if (grip === 'move') onChange(movedRegion(first, by));
    else if (grip !== 'draw') onChange(stretchedRegion(first, grip, by));
    else {
      // Drawing works in every direction: from x 0.6 back to 0.4, the region starts at 0.4 and is
      // 0.2 wide.
      const [x, y] = [Math.min(start.x, point.x), Math.min(start.y, point.y)];
      const drawn = { x, y, width: Math.abs(by.x), height: Math.abs(by.y) };
      const next = clampRegion(drawn, { width: 1, height: 1 });
      // Until both sides are long enough, the previous region stays, so a plain click on the image
      // doesn't lose it.
      if (next && next.width >= MIN_DRAWN_SIZE && next.height >= MIN_DRAWN_SIZE) onChange(next);
    }
  };
  const press = (event: KeyboardEvent) => {
    const by = STEPS[event.key];
    if (!by) return;
    // Arrow keys would otherwise also scroll. Other keys have returned above and keep their usual
    // effect.
    event.preventDefault();
    // With Shift, the arrows resize at the "se" handle instead of moving the region.
    onChange(event.shiftKey ? stretchedRegion(region, 'se', by) : movedRegion(region, by));
  };
  const place = {
    left: `${region.x * 100}%`,
    top: `${region.y * 100}%`,
    width: `${region.width * 100}%`,
    height: `${region.height * 100}%`,
  };
  return (
    <div
      ref={frame}
      className={styles.frame}
      style={{ '--ratio': picture.naturalWidth / picture.naturalHeight } as CSSProperties}
      onPointerDown={hold('draw')}
      onPointerMove={drag}
      onPointerUp={() => {
        // Nothing is left to report, as each move has already called onChange.
        held.current = null;
      }}
      onPointerCancel={() => {
        // Ends the drag but doesn't restore the earlier region.
        held.current = null;
      }}
    >
      <img src={picture.src} alt="" draggable={false} />
      <button
        type="button"
        className={styles.region}
        style={place}
        aria-label={label}
        data-entry
        onPointerDown={hold('move')}
        onKeyDown={press}
      >
        {REGION_HANDLES.map((handle) => (
          <span key={handle} className={styles.handle} data-at={handle} onPointerDown={hold(handle)} />
        ))}
      </button>
    </div>
  );
}
