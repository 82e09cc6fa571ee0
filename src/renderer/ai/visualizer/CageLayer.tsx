/** Shows the room as lines on the picture, with handles. Must be rendered inside a `PictureViewer`. */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../shared/board/model.ts';
import type { RoomCage } from '../../../shared/vision/roomCage.ts';
import { CLICK_DISTANCE } from '../../board/gestures/gesture.ts';
import {
  type CageDrag,
  type CageTarget,
  dragPerspectiveCage,
  GUIDE_OF,
  vanishingPointOf,
  WALL_CORNERS,
} from './planes/cage.ts';
import styles from './Visualizer.module.css';

/**
 * The points of `cage` are shares of the picture, and `size` converts them into the units of the
 * drawing. The component keeps no cage of its own between drags, so the parent must pass the
 * changed one back.
 */
interface CageLayerProps {
  size: Size;
  cage: RoomCage;
  onChange: (cage: RoomCage) => void;
}

/**
 * The order must match `WALL_CORNERS`: the edge at index i connects corner i with the next one.
 */
const EDGES = ['top', 'right', 'bottom', 'left'] as const;
/** The distance for one press of an arrow key, as a share of the picture. */
const STEP = 0.005;
/**
 * Keys that are not listed here have no entry, and their events pass through untouched.
 */
const MOVES: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -STEP, y: 0 },
  ArrowRight: { x: STEP, y: 0 },
  ArrowUp: { x: 0, y: -STEP },
  ArrowDown: { x: 0, y: STEP },
};

export function CageLayer({ size, cage, onChange }: CageLayerProps) {
  const { t } = useTranslation('materialVisualizer');
  const surface = useRef<SVGSVGElement>(null);
  // A ref is enough, because the drag itself draws nothing. It keeps the cage from the moment of
  // the press, so each move is calculated from that state and errors don't add up.
  const drag = useRef<(CageDrag & { from: Point; hasMoved: boolean }) | null>(null);
  const center = vanishingPointOf(cage);

  const place = ({ x, y }: Point) => ({ x: x * size.width, y: y * size.height });
  // Uses the box on the screen, so the result does not depend on the zoom. If the box starts at
  // 100 and is 800 wide, a pointer at 300 gives 0.25.
  const pointOf = ({ clientX, clientY }: PointerEvent): Point => {
    const { left, top, width, height } = surface.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);
    return { x: (clientX - left) / width, y: (clientY - top) / height };
  };

  // `at` is the starting point for the keyboard only. A pointer drag starts where the pointer was
  // pressed.
  const handlersOf = (target: CageTarget, at: Point) => ({
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.stopPropagation();
      // With the capture, moves keep arriving here when the pointer leaves the small handle.
      event.currentTarget.setPointerCapture(event.pointerId);
      const from = { x: event.clientX, y: event.clientY };
      drag.current = { target, cage, start: pointOf(event), from, hasMoved: false };
    },
    onPointerMove(event: PointerEvent) {
      if (!drag.current) return;
      const { from, hasMoved, ...dragged } = drag.current;
      // The mouse often moves a little during a click. Any change of the room discards the measured sizes of its walls.
      if (!hasMoved && Math.hypot(event.clientX - from.x, event.clientY - from.y) < CLICK_DISTANCE) return;
      // Once the drag has begun, moving back close to the start still updates the cage.
      drag.current.hasMoved = true;
      // The Alt key is read on each move, so it can be pressed or released during a drag.
      onChange(dragPerspectiveCage({ ...dragged, isFree: event.altKey }, pointOf(event)));
    },
    onPointerUp: release,
    onPointerCancel: release,
    onKeyDown(event: KeyboardEvent) {
      const move = MOVES[event.key];
      if (!move) return;
      event.preventDefault();
      event.stopPropagation();
      // Each key press starts from the cage of the latest render, so repeated presses add up.
      const to = { x: at.x + move.x, y: at.y + move.y };
      onChange(dragPerspectiveCage({ target, cage, start: at, isFree: event.altKey }, to));
    },
  });

  function release(): void {
    drag.current = null;
  }

  const wall = WALL_CORNERS.map((corner) => place(cage[corner]));
  const handle = (target: CageTarget, at: Point, label: string, kind: string) => {
    const { x, y } = place(at);
    return (
      // biome-ignore lint/a11y/useSemanticElements: an SVG can't contain a button
      <circle
        key={`${target.type} ${'name' in target ? target.name : ''}`}
        role="button"
        tabIndex={0}
        aria-label={label}
        data-kind={kind}
        cx={x}
        cy={y}
        {...handlersOf(target, at)}
      />
    );
  };
  // Later elements lie on top and receive the pointer first: the wall is below its edges, and the
  // handles are above both.
  return (
    <svg ref={surface} className={styles.cage} viewBox={`0 0 ${size.width} ${size.height}`} aria-label={t('cage.name')}>
      {WALL_CORNERS.map((corner) => {
        // The hidden line runs from the vanishing point to the corner of the wall, and the visible
        // one continues from there to the guide.
        const [from, to, aim] = [place(cage[corner]), place(cage[GUIDE_OF[corner]]), place(center)];
        return (
          <g key={corner}>
            <line x1={aim.x} y1={aim.y} x2={from.x} y2={from.y} data-hidden />
            <line x1={from.x} y1={from.y} x2={to.x} y2={to.y} />
          </g>
        );
      })}
      <polygon points={wall.map(({ x, y }) => `${x},${y}`).join(' ')} {...handlersOf({ type: 'move' }, center)} />
      {EDGES.map((name, index) => {
        // The remainder closes the outline: the edge at index 3 leads from the last corner back to
        // the first.
        const [from, to] = [wall[index], wall[(index + 1) % 4]];
        return (
          from &&
          to && (
            <line
              key={name}
              x1={from.x}
              y1={from.y}
              x2={to.x}
              y2={to.y}
              data-edge={name}
              {...handlersOf({ type: 'edge', name }, center)}
            />
          )
        );
      })}
      {WALL_CORNERS.map((name) =>
        handle({ type: 'guide', name: GUIDE_OF[name] }, cage[GUIDE_OF[name]], t('cage.guide'), 'guide'),
      )}
      {WALL_CORNERS.map((name) => handle({ type: 'corner', name }, cage[name], t(`cage.${name}`), 'corner'))}
      {handle({ type: 'guide', name: 'vanishingPoint' }, center, t('cage.vanishingPoint'), 'vanishing')}
    </svg>
  );
}
