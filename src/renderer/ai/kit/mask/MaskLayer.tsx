/** The mask on a picture, and the brush or polygon that changes it. Stands inside a `PictureViewer`. */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { coalescedPointerPoints } from '../../../board/gestures/coalescedPointerPoints.ts';
import styles from './Mask.module.css';
import { drawMask, drawShape, type MaskMode, type MaskShape } from './maskShapes.ts';

export type MaskTool = 'brush' | 'eraser' | 'polygon';

interface MaskLayerProps {
  size: Size;
  shapes: readonly MaskShape[];
  tool: MaskTool;
  /** A share of the picture's longer side. */
  brush: number;
  onDraw: (shape: MaskShape) => void;
}

/** A large photograph has many times more pixels than the screen. */
const SHOWN_SIDE = 2048;
const COLOR = '#e5484d';
/** In pixels of the screen: a click on the first corner closes the polygon. */
const CLOSING_DISTANCE = 10;

export function MaskLayer({ size, shapes, tool, brush, onDraw }: MaskLayerProps) {
  const { t } = useTranslation('aiTools');
  const surface = useRef<HTMLCanvasElement>(null);
  const stroke = useRef<Point[] | null>(null);
  const [corners, setCorners] = useState<readonly Point[]>([]);
  const [tip, setTip] = useState<Point | null>(null);
  const scale = Math.min(1, SHOWN_SIDE / Math.max(size.width, size.height));
  const mode: MaskMode = tool === 'eraser' ? 'remove' : 'add';
  const longSide = Math.max(size.width, size.height);

  useEffect(() => {
    const pen = surface.current?.getContext('2d');
    if (pen) drawMask(pen, shapes, COLOR);
  }, [shapes]);
  useEffect(() => {
    if (tool !== 'polygon') setCorners([]);
  }, [tool]);

  /** From a place in the window. */
  const pointOf = ({ x, y }: Point): Point => {
    const { left, top, width, height } = surface.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
    return { x: (x - left) / width, y: (y - top) / height };
  };

  function press(event: PointerEvent<HTMLCanvasElement>): void {
    if (event.button !== 0) return;
    event.stopPropagation();
    const point = pointOf({ x: event.clientX, y: event.clientY });
    if (tool === 'polygon') {
      if (corners.length > 2 && isNearFirst(event)) closePolygon();
      else setCorners([...corners, point]);
      return;
    }
    event.currentTarget.setPointerCapture(event.pointerId);
    stroke.current = [point];
    drawPiece([point]);
  }

  function move(event: PointerEvent<HTMLCanvasElement>): void {
    const points = coalescedPointerPoints(event).map(pointOf);
    setTip(points.at(-1) ?? null);
    const before = stroke.current?.at(-1);
    if (!stroke.current || !before) return;
    stroke.current.push(...points);
    // Only the new piece: the whole stroke takes longer with every move.
    drawPiece([before, ...points]);
  }

  function release(): void {
    const points = stroke.current;
    stroke.current = null;
    if (points) onDraw({ kind: 'stroke', mode, points, width: brush });
  }

  function drawPiece(points: readonly Point[]): void {
    const pen = surface.current?.getContext('2d');
    if (pen) drawShape(pen, { kind: 'stroke', mode, points, width: brush }, COLOR);
  }

  function isNearFirst({ clientX, clientY }: PointerEvent): boolean {
    const { left, top, width, height } = surface.current?.getBoundingClientRect() ?? new DOMRect();
    const [first] = corners;
    if (!first) return false;
    return Math.hypot(left + first.x * width - clientX, top + first.y * height - clientY) < CLOSING_DISTANCE;
  }

  function closePolygon(): void {
    if (corners.length > 2) onDraw({ kind: 'polygon', mode: 'add', points: corners });
    setCorners([]);
  }

  function pressKey(event: KeyboardEvent): void {
    if (event.key === 'Enter') closePolygon();
    else if (event.key === 'Escape' && corners.length) setCorners([]);
    else if (event.key === 'Backspace') setCorners(corners.slice(0, -1));
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  const lines = [...corners, ...(tip && corners.length ? [tip] : [])];
  return (
    <>
      <canvas
        ref={surface}
        className={styles.mask}
        data-tool={tool}
        aria-label={t('mask.area')}
        tabIndex={tool === 'polygon' ? 0 : undefined}
        width={Math.round(size.width * scale)}
        height={Math.round(size.height * scale)}
        onPointerDown={press}
        onPointerMove={move}
        onPointerUp={release}
        onPointerCancel={release}
        onPointerLeave={() => setTip(null)}
        onDoubleClick={(event) => {
          event.stopPropagation();
          closePolygon();
        }}
        onKeyDown={pressKey}
      />
      {lines.length > 0 && (
        <svg className={styles.corners} viewBox={`0 0 ${size.width} ${size.height}`} aria-hidden>
          <polyline points={lines.map(({ x, y }) => `${x * size.width},${y * size.height}`).join(' ')} />
          {corners.map(({ x, y }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a corner has nothing else
            <circle key={index} cx={x * size.width} cy={y * size.height} data-first={index === 0 || undefined} />
          ))}
        </svg>
      )}
      {tip && tool !== 'polygon' && (
        <span
          className={styles.tip}
          style={{
            left: tip.x * size.width,
            top: tip.y * size.height,
            width: brush * longSide,
            height: brush * longSide,
          }}
        />
      )}
    </>
  );
}
