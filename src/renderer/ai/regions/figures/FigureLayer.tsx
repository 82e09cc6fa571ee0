/** The people and vehicles on the picture. The user drags them to their place, and resizes them with the handle. */
import { type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../../shared/board/model.ts';
import { figureAddress } from '../../../../shared/drawing/figures.ts';
import { CLICK_DISTANCE } from '../../../board/gestures/gesture.ts';
import { areaName } from '../areaName.ts';
import type { Area } from '../areas.ts';
import styles from './Figures.module.css';
import { FIGURE_HEIGHT, type Figure, figureRect } from './figure.ts';

interface FigureLayerProps {
  areas: readonly Area[];
  size: Size;
  activeId: string | null;
  /** True while another tool draws on the picture. The figures then don't react to the pointer. */
  isLocked: boolean;
  onChoose: (id: string) => void;
  /** `isContinued` is true if the change belongs to the same drag as the last one. */
  onChange: (id: string, changes: Partial<Figure>, isContinued: boolean) => void;
}

/**
 * `from` is in screen pixels. `figure` is the state at the press, and each movement is calculated
 * from it with the whole distance. Limits therefore don't add up: a figure pushed past the edge
 * follows the pointer again when it returns.
 */
interface Drag {
  kind: 'move' | 'resize';
  from: Point;
  figure: Figure;
  hasMoved: boolean;
}

/**
 * Fractions of the picture, so one key press moves the foot by 1% of its width or height.
 */
const KEY_STEPS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -0.01, y: 0 },
  ArrowRight: { x: 0.01, y: 0 },
  ArrowUp: { x: 0, y: -0.01 },
  ArrowDown: { x: 0, y: 0.01 },
};

export function FigureLayer({ areas, size, activeId, isLocked, onChoose, onChange }: FigureLayerProps) {
  const { t } = useTranslation('regions');
  const layer = useRef<HTMLDivElement>(null);
  // A ref instead of state, because the next pointer event needs the new value at once and nothing
  // on the page shows it.
  const drag = useRef<Drag | null>(null);

  function press(event: PointerEvent<HTMLElement>, id: string, figure: Figure, kind: Drag['kind']): void {
    if (event.button !== 0) return;
    // The handle lies inside the button. Without this, a press on it would reach the button as
    // well and turn the resize into a move.
    event.stopPropagation();
    // The figure keeps receiving the pointer when it leaves the element. Events captured by the
    // handle still bubble to the button, whose handlers thus serve both kinds of drag.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { kind, from: { x: event.clientX, y: event.clientY }, figure, hasMoved: false };
    onChoose(id);
  }

  function move({ clientX, clientY }: PointerEvent, id: string): void {
    const { current: dragged } = drag;
    const frame = layer.current?.getBoundingClientRect();
    if (!dragged || !frame) return;
    const { kind, from, figure, hasMoved } = dragged;
    // The mouse often moves a little during a click, which only selects the figure.
    if (!hasMoved && Math.hypot(clientX - from.x, clientY - from.y) < CLICK_DISTANCE) return;
    // Dividing by the size on the screen gives fractions of the picture at any zoom: 50 pixels on
    // a frame 500 wide are 0.1.
    const by = { x: (clientX - from.x) / frame.width, y: (clientY - from.y) / frame.height };
    // Screen coordinates grow downwards, so pulling the handle up makes the figure taller: from
    // 0.3, a pull of 0.1 gives 0.4, within the limits.
    const changes = kind === 'move' ? { foot: footAt(figure, by) } : { height: limitHeight(figure.height - by.y) };
    // `hasMoved` is still false for the first change, which therefore starts a new undo step. It
    // is set only afterwards, and the rest of the drag joins that step.
    onChange(id, changes, hasMoved);
    dragged.hasMoved = true;
  }

  function pressKey(event: KeyboardEvent, id: string, figure: Figure): void {
    const step = KEY_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    // While a key is held down, the repeated events count as continued, so undo takes back the
    // whole movement.
    onChange(id, { foot: footAt(figure, step) }, event.repeat);
  }

  return (
    <div ref={layer} className={styles.layer} data-locked={isLocked || undefined}>
      {areas.map((area) => {
        const { id, figure } = area;
        if (!figure) return null;
        const { x, y, width, height } = figureRect(figure, size);
        return (
          <button
            key={id}
            type="button"
            className={styles.figure}
            aria-label={areaName(area)}
            aria-pressed={id === activeId}
            tabIndex={isLocked ? -1 : 0}
            style={{ left: x, top: y, width, height }}
            onPointerDown={(event) => press(event, id, figure, 'move')}
            onPointerMove={(event) => move(event, id)}
            onLostPointerCapture={() => {
              drag.current = null;
            }}
            onDoubleClick={(event) => event.stopPropagation()}
            onClick={() => onChoose(id)}
            onKeyDown={(event) => pressKey(event, id, figure)}
          >
            <img src={figureAddress(figure)} alt="" draggable={false} />
            {id === activeId && !isLocked && (
              <span
                className={styles.handle}
                title={t('figureSize')}
                onPointerDown={(event) => press(event, id, figure, 'resize')}
              />
            )}
          </button>
        );
      })}
    </div>
  );
}

/** A part of the figure stays on the picture, so that the user can't lose it. */
function footAt({ foot }: Figure, by: Point): Point {
  // The foot may go 40% below the lower edge, so that a figure can be cut off there. For example,
  // 1.35 + 0.1 is limited to 1.4.
  return { x: Math.min(1, Math.max(0, foot.x + by.x)), y: Math.min(1.4, Math.max(0.05, foot.y + by.y)) };
}

/**
 * The same limits as for the size slider, so the handle can't set a height outside its range.
 */
const limitHeight = (height: number) => Math.min(FIGURE_HEIGHT.most, Math.max(FIGURE_HEIGHT.least, height));
