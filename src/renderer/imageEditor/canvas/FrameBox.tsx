/** A rectangle with handles, in pixels of the document. */
import { type PointerEvent, useRef } from 'react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { applyTo, cornersOf, IDENTITY } from '../editor/transformLayer.ts';
import type { FrameHandle } from '../focusExtend/frame.ts';
import { useEditorUi } from '../page/editorContext.ts';
import styles from './EditorCanvas.module.css';

/**
 * What `onDrag` reports on each move. All positions and distances are in document pixels, so
 * receivers need no knowledge of the zoom.
 */
export interface HandleDrag {
  handle: FrameHandle | 'turn';
  /** The distance from the start of the drag. */
  by: Point;
  /**
   * Where the handle was when it was pressed, with the matrix already applied.
   */
  from: Point;
  /**
   * `from` plus `by`: where the handle would be if it followed the pointer exactly, before any
   * rounding or fixed ratio.
   */
  to: Point;
  shift: boolean;
  alt: boolean;
}

interface FrameBoxProps {
  rect: Rect;
  matrix?: Matrix;
  canRotate?: boolean;
  onStart: () => void;
  onDrag: (drag: HandleDrag) => void;
}

const HANDLE_SIDE = 9;
const TURN_DISTANCE = 26;
/**
 * Each position is a fraction of the width and height of the rectangle: `e` is at the full width
 * and half the height.
 */
const HANDLES: readonly (readonly [FrameHandle, number, number])[] = [
  ['nw', 0, 0],
  ['n', 0.5, 0],
  ['ne', 1, 0],
  ['e', 1, 0.5],
  ['se', 1, 1],
  ['s', 0.5, 1],
  ['sw', 0, 1],
  ['w', 0, 0.5],
];

export function FrameBox({ rect, matrix = IDENTITY, canRotate = false, onStart, onDrag }: FrameBoxProps) {
  const zoom = useEditorUi(({ view }) => view.zoom);
  // Set only during a drag. `from` is stored here because the frame moves while it is dragged:
  // adding the total distance to the current place of the handle would count the movement twice.
  const pressed = useRef<{ handle: HandleDrag['handle']; x: number; y: number; from: Point } | null>(null);
  const place = (x: number, y: number) => applyTo(matrix, { x: rect.x + rect.width * x, y: rect.y + rect.height * y });
  const outline = `M${cornersOf(rect)
    .map((corner) => applyTo(matrix, corner))
    .map(({ x, y }) => `${x} ${y}`)
    .join('L')}Z`;

  const drag = (handle: HandleDrag['handle'], from: Point) => ({
    onPointerDown(event: PointerEvent<SVGElement>) {
      // Other buttons are not stopped, so the canvas still receives the middle button and can move
      // the view.
      if (event.button !== 0) return;
      // Otherwise, the canvas would treat this as a click outside the frame and apply an open
      // transform.
      event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      pressed.current = { handle, x: event.clientX, y: event.clientY, from };
      onStart();
    },
    onPointerMove(event: PointerEvent<SVGElement>) {
      const { current } = pressed;
      if (!current) return;
      event.stopPropagation();
      // The surrounding group is scaled by the zoom: at zoom 2, 30 pixels on the screen are 15 in
      // the document.
      const by = { x: (event.clientX - current.x) / zoom, y: (event.clientY - current.y) / zoom };
      const to = { x: current.from.x + by.x, y: current.from.y + by.y };
      onDrag({ handle, by, from: current.from, to, shift: event.shiftKey, alt: event.altKey });
    },
    onLostPointerCapture() {
      pressed.current = null;
    },
  });

  const top = place(0.5, 0);
  const middle = place(0.5, 0.5);
  // If the frame has collapsed to no height, both points are the same. The 1 prevents a division
  // by zero, and the handle then lies on the top edge.
  const away = Math.hypot(top.x - middle.x, top.y - middle.y) || 1;
  const turn = {
    x: top.x + ((top.x - middle.x) / away) * (TURN_DISTANCE / zoom),
    y: top.y + ((top.y - middle.y) / away) * (TURN_DISTANCE / zoom),
  };
  // Divided by the zoom, so that handles keep their size on the screen: at zoom 0.5, the side is
  // 18 document pixels, which are drawn as 9.
  const side = HANDLE_SIDE / zoom;
  return (
    <>
      <path className={styles.grip} d={outline} {...drag('move', middle)} />
      <path className={styles.box} d={outline} />
      {canRotate && (
        <circle
          className={styles.handle}
          data-handle="turn"
          cx={turn.x}
          cy={turn.y}
          r={side / 1.8}
          style={{ cursor: 'grab', strokeWidth: 1.5 / zoom }}
          {...drag('turn', turn)}
        />
      )}
      {HANDLES.map(([handle, x, y]) => {
        const at = place(x, y);
        return (
          <rect
            key={handle}
            className={styles.handle}
            data-handle={handle}
            x={at.x - side / 2}
            y={at.y - side / 2}
            width={side}
            height={side}
            style={{ cursor: `${handle}-resize`, strokeWidth: 1.5 / zoom }}
            {...drag(handle, at)}
          />
        );
      })}
    </>
  );
}
