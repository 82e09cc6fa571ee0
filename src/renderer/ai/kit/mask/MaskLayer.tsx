/** The mask on a picture, and the pointer handling of its tools. Must be rendered inside a `PictureViewer`. */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../../shared/board/model.ts';
import type { SubjectPrompt } from '../../../../shared/vision/masks.ts';
import { coalescedPointerPoints } from '../../../board/gestures/coalescedPointerPoints.ts';
import { undoOrRedo } from '../../../board/keyboard/shortcuts.ts';
import styles from './Mask.module.css';
import { drawMask, drawShape, type MaskMode, type MaskShape } from './maskShapes.ts';

export type MaskTool = 'object' | 'brush' | 'eraser' | 'polygon';

interface MaskLayerProps {
  size: Size;
  shapes: readonly MaskShape[];
  tool: MaskTool;
  /** The brush size, as a share of the picture's longer side. */
  brush: number;
  color?: string | undefined;
  onDraw: (shape: MaskShape) => void;
  /** Called when the user clicks or draws a box with the tool "object". */
  onPoint?: ((prompt: SubjectPrompt, mode: MaskMode) => void) | undefined;
}

/** The mask is drawn at this size, because a photo has many more pixels than the screen. */
const SHOWN_SIDE = 2048;
const COLOR = '#e5484d';
/** In screen pixels. A click this close to the first corner closes the polygon. */
const CLOSING_DISTANCE = 10;
/** In screen pixels. Shorter drags count as clicks. */
const SMALLEST_BOX = 6;

interface Drag {
  mode: MaskMode;
  points: Point[];
  /**
   * The position of the picture at the start of the drag. Measuring it for every movement would slow down the brush.
   */
  frame: DOMRect;
}

export function MaskLayer({ size, shapes, tool, brush, color = COLOR, onDraw, onPoint }: MaskLayerProps) {
  const { t } = useTranslation('aiTools');
  const surface = useRef<HTMLCanvasElement>(null);
  const tip = useRef<HTMLSpanElement>(null);
  const drag = useRef<Drag | null>(null);
  const lastEnd = useRef<Point | null>(null);
  const [corners, setCorners] = useState<readonly Point[]>([]);
  const [hovered, setHovered] = useState<Point | null>(null);
  const [box, setBox] = useState<readonly [Point, Point] | null>(null);
  const scale = Math.min(1, SHOWN_SIDE / Math.max(size.width, size.height));
  const longSide = Math.max(size.width, size.height);
  const isPainting = tool === 'brush' || tool === 'eraser';

  useShownShapes(surface, shapes, color);
  useEffect(() => {
    if (tool !== 'polygon') setCorners([]);
  }, [tool]);

  const frameOf = () => surface.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
  const pointIn = ({ left, top, width, height }: DOMRect, { x, y }: Point): Point => ({
    x: (x - left) / width,
    y: (y - top) / height,
  });

  function press(event: PointerEvent<HTMLCanvasElement>): void {
    if (event.button !== 0) return;
    event.stopPropagation();
    const frame = frameOf();
    const point = pointIn(frame, { x: event.clientX, y: event.clientY });
    const mode: MaskMode = (tool === 'eraser') !== event.altKey ? 'remove' : 'add';
    if (tool === 'polygon') {
      if (corners.length > 2 && isNearFirst(event, frame)) closePolygon(mode);
      else setCorners([...corners, snappedToBorder(point, frame)]);
      return;
    }
    event.currentTarget.setPointerCapture(event.pointerId);
    // Shift draws a straight line from the end of the last stroke.
    const start = isPainting && event.shiftKey && lastEnd.current ? [lastEnd.current, point] : [point];
    drag.current = { mode, points: start, frame };
    if (isPainting) drawPiece(start, mode);
  }

  function move(event: PointerEvent<HTMLCanvasElement>): void {
    const { current: dragged } = drag;
    // The button was released without an event, for example in another window.
    if (dragged && event.buttons === 0) {
      release(event);
      return;
    }
    const frame = dragged?.frame ?? frameOf();
    const points = coalescedPointerPoints(event).map((point) => pointIn(frame, point));
    const last = points.at(-1);
    if (!last) return;
    if (tool === 'polygon') setHovered(last);
    else if (isPainting) moveTip(last);
    if (!dragged) return;
    const before = dragged.points.at(-1) ?? last;
    dragged.points.push(...points);
    // Draws only the new part of the stroke. Drawing the whole stroke would get slower with every movement.
    if (isPainting) drawPiece([before, ...points], dragged.mode);
    else if (tool === 'object') setBox([dragged.points[0] ?? last, last]);
  }

  function release(event: PointerEvent<HTMLCanvasElement>): void {
    const { current: dragged } = drag;
    drag.current = null;
    setBox(null);
    const [start, end] = [dragged?.points[0], dragged?.points.at(-1)];
    if (!dragged || !start || !end) return;
    const { mode, points, frame } = dragged;
    if (isPainting) {
      lastEnd.current = end;
      onDraw({ kind: 'stroke', mode, points, width: brush });
    } else if (event.type !== 'pointercancel') onPoint?.(promptOf(start, end, frame), mode);
  }

  function drawPiece(points: readonly Point[], mode: MaskMode): void {
    const pen = surface.current?.getContext('2d');
    if (pen) drawShape(pen, { kind: 'stroke', mode, points, width: brush }, color);
  }

  /** Updates the DOM directly. A React state would render the whole editor with every movement. */
  function moveTip(point: Point | null): void {
    const element = tip.current;
    if (!element) return;
    element.hidden = point === null;
    if (point) element.style.transform = `translate(${point.x * size.width}px, ${point.y * size.height}px)`;
  }

  function isNearFirst({ clientX, clientY }: PointerEvent, { left, top, width, height }: DOMRect): boolean {
    const [first] = corners;
    if (!first) return false;
    return Math.hypot(left + first.x * width - clientX, top + first.y * height - clientY) < CLOSING_DISTANCE;
  }

  function closePolygon(mode: MaskMode): void {
    if (corners.length > 2) onDraw({ kind: 'polygon', mode, points: corners });
    setCorners([]);
  }

  function pressKey(event: KeyboardEvent): void {
    if (!corners.length) return;
    if (event.key === 'Enter') closePolygon(event.altKey ? 'remove' : 'add');
    else if (event.key === 'Escape') setCorners([]);
    else if (event.key === 'Backspace' || undoOrRedo(event.nativeEvent) === 'undo') setCorners(corners.slice(0, -1));
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const lines = [...corners, ...(hovered && corners.length ? [hovered] : [])];
  return (
    <>
      <canvas
        ref={surface}
        className={styles.mask}
        data-tool={tool}
        data-open-polygon={corners.length > 0 || undefined}
        aria-label={t('mask.area')}
        tabIndex={tool === 'polygon' ? 0 : undefined}
        data-entry={tool === 'polygon' || undefined}
        width={Math.round(size.width * scale)}
        height={Math.round(size.height * scale)}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        onPointerLeave={() => {
          setHovered(null);
          moveTip(null);
        }}
        onDoubleClick={(event) => {
          event.stopPropagation();
          closePolygon(event.altKey ? 'remove' : 'add');
        }}
        onKeyDown={pressKey}
      />
      {(lines.length > 0 || box) && (
        <svg className={styles.corners} viewBox={`0 0 ${size.width} ${size.height}`} aria-hidden>
          <polyline points={lines.map(({ x, y }) => `${x * size.width},${y * size.height}`).join(' ')} />
          {corners.map(({ x, y }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: corners have no id
            <circle key={index} cx={x * size.width} cy={y * size.height} data-first={index === 0 || undefined} />
          ))}
          {box && <rect {...rectOf(box, size)} />}
        </svg>
      )}
      {isPainting && (
        <span
          ref={tip}
          className={styles.tip}
          hidden
          style={{ width: brush * longSide, height: brush * longSide, margin: (-brush * longSide) / 2 }}
        />
      )}
    </>
  );
}

/** Redraws the mask, unless only one shape was added since the last time. */
function useShownShapes(
  surface: { current: HTMLCanvasElement | null },
  shapes: readonly MaskShape[],
  color: string,
): void {
  const shown = useRef<{ shapes: readonly MaskShape[]; color: string; width: number; height: number } | null>(null);
  useEffect(() => {
    const pen = surface.current?.getContext('2d');
    if (!pen) return;
    const { width, height } = pen.canvas;
    const before = shown.current;
    const isSame = before?.color === color && before.width === width && before.height === height;
    if (isSame && before.shapes === shapes) return;
    const last = shapes.at(-1);
    const isOneMore =
      isSame && last && shapes.length === before.shapes.length + 1 && shapes.at(-2) === before.shapes.at(-1);
    if (isOneMore) drawShape(pen, last, color);
    else drawMask(pen, shapes, color);
    shown.current = { shapes, color, width, height };
  });
}

/** Snaps points to the border of the picture. Otherwise, a narrow strip there would stay unselected. */
function snappedToBorder({ x, y }: Point, { width, height }: DOMRect): Point {
  const snapped = (value: number, length: number) => {
    const reach = CLOSING_DISTANCE / length;
    return value < reach ? 0 : value > 1 - reach ? 1 : value;
  };
  return { x: snapped(x, width), y: snapped(y, height) };
}

function promptOf(start: Point, end: Point, { width, height }: DOMRect): SubjectPrompt {
  const isClick = Math.hypot((end.x - start.x) * width, (end.y - start.y) * height) < SMALLEST_BOX;
  if (isClick) return { points: [{ kind: 'positive', xRatio: start.x, yRatio: start.y }] };
  const within = (value: number) => Math.min(1, Math.max(0, value));
  return {
    points: [],
    box: {
      x1Ratio: within(Math.min(start.x, end.x)),
      y1Ratio: within(Math.min(start.y, end.y)),
      x2Ratio: within(Math.max(start.x, end.x)),
      y2Ratio: within(Math.max(start.y, end.y)),
    },
  };
}

function rectOf([one, other]: readonly [Point, Point], { width, height }: Size) {
  return {
    x: Math.min(one.x, other.x) * width,
    y: Math.min(one.y, other.y) * height,
    width: Math.abs(one.x - other.x) * width,
    height: Math.abs(one.y - other.y) * height,
  };
}
