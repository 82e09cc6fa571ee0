/** An editor for tone curves. A click adds a point; a double-click or the Delete key removes it. */
import { type KeyboardEvent, type MouseEvent, type PointerEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SegmentedControl } from '../../ui/index.ts';
import { useDeleteKey } from '../../ui/useDeleteKey.ts';
import { buildCurveTable, type CurvePoint } from './curves.ts';
import styles from './Retouch.module.css';
import { CURVE_CHANNELS, type CurveChannel, type Curves } from './settings.ts';

interface CurveEditorProps {
  /**
   * An empty list for a channel stands for the straight line.
   */
  value: Curves;
  onChange: (curves: Curves, channel: CurveChannel) => void;
}

/**
 * The highest level on both axes. It is also the side of the view box, so levels and SVG units are
 * the same.
 */
const TOP = 255;
const MOST_POINTS = 16;
const STEP = 4;
/**
 * Stands in for an empty channel, so that there are two points to drag from the start. They reach
 * the value only as part of an edit.
 */
const ENDS: readonly CurvePoint[] = [
  { x: 0, y: 0 },
  { x: TOP, y: TOP },
];

/**
 * Edits one channel at a time. The points are taken from `value` in each render and every edit
 * leaves through `set`, so the parent holds the only copy. The state of a drag is kept in refs,
 * because it changes nothing that is drawn.
 */
export function CurveEditor({ value, onChange }: CurveEditorProps) {
  const { t } = useTranslation('tools');
  const [channel, setChannel] = useState<CurveChannel>('master');
  const surface = useRef<SVGSVGElement>(null);
  const dragged = useRef<number | null>(null);
  /** The number of presses on points since the last one was added. */
  const pressesOnPoints = useRef(0);
  const deleteKey = useDeleteKey();
  const points = value[channel].length ? value[channel] : ENDS;
  const table = buildCurveTable(points) ?? [];
  // Only x = 0 is falsy, so the first entry starts the path with M and the others continue it with
  // L. The y axis of an SVG points down, so level 205 is drawn at 50.
  const path = Array.from(table, (y, x) => `${x ? 'L' : 'M'}${x} ${TOP - y}`).join('');
  const set = (next: readonly CurvePoint[]) => onChange({ ...value, [channel]: withoutStraight(next) }, channel);

  function pointAt({ clientX, clientY }: MouseEvent): CurvePoint {
    const { left = 0, top = 0, width = 1, height = 1 } = surface.current?.getBoundingClientRect() ?? {};
    // The position is scaled from pixels to levels, so the editor can have any size on the screen.
    // In a box 510 pixels wide, a press 200 pixels from the left gives x = 100.
    return { x: level(((clientX - left) / width) * TOP), y: level(TOP - ((clientY - top) / height) * TOP) };
  }

  // The reach of 14 is measured in levels, not in pixels. If several points are within reach, the
  // one with the lowest index is taken; if none is, the result is -1.
  const indexAt = (at: CurvePoint) => points.findIndex(({ x, y }) => Math.hypot(x - at.x, y - at.y) < 14);

  function press(event: PointerEvent): void {
    if (event.button !== 0) return;
    const at = pointAt(event);
    event.currentTarget.setPointerCapture(event.pointerId);
    const near = indexAt(at);
    // Counted before the branch, and set back to 0 when a point is added. A double-click on an
    // empty place thus ends with a count of 1, and one on an existing point with at least 2.
    pressesOnPoints.current += 1;
    // A full curve gets no further point. A press on an empty place then leaves nothing to drag,
    // while existing points can still be moved.
    if (near >= 0 || points.length >= MOST_POINTS) {
      dragged.current = near >= 0 ? near : null;
      return;
    }
    // The new point goes before the first one with a greater x, which keeps the list sorted. With
    // only the two ends, a press at x = 100 gives index 1, between 0 and 255.
    const index = points.findIndex(({ x }) => x > at.x);
    const place = index < 0 ? points.length : index;
    // The same press can go on to drag the point it has added, because this is the index the point
    // will have after the insertion.
    dragged.current = place;
    pressesOnPoints.current = 0;
    set(points.toSpliced(place, 0, at));
  }

  // Moves a point while keeping the order of the list, so its index stays valid during a drag. A
  // missing neighbor counts as -1 or 256, which leaves 0 to 255 for a lone end. Between neighbors
  // at 0 and 255, x is held within 1 to 254.
  function move(index: number, { x, y }: CurvePoint): void {
    const [before, after] = [points[index - 1], points[index + 1]];
    // A point can't be dragged past its neighbors.
    const within = Math.min((after?.x ?? TOP + 1) - 1, Math.max((before?.x ?? -1) + 1, x));
    set(points.with(index, { x: within, y }));
  }

  // At least two points remain, since a curve needs a start and an end. Either end may be removed
  // while there are more.
  function remove(index: number): void {
    if (points.length > 2) set(points.toSpliced(index, 1));
  }

  function pressKey(event: KeyboardEvent, index: number): void {
    const moves: Record<string, [number, number]> = {
      ArrowLeft: [-STEP, 0],
      ArrowRight: [STEP, 0],
      ArrowUp: [0, STEP],
      ArrowDown: [0, -STEP],
    };
    // Any other key gives no movement and ends in the early return, so that keys such as Tab keep
    // their usual effect.
    const [dx, dy] = moves[event.key] ?? [0, 0];
    const point = points[index];
    if (event.key === 'Delete' || event.key === 'Backspace') {
      if (!deleteKey.isBlocked(event)) {
        remove(index);
        // The focus stays at the same index, which is now that of the next point.
        deleteKey.block();
      }
    } else if (point && (dx || dy)) move(index, { x: level(point.x + dx), y: level(point.y + dy) });
    else return;
    // Keeps the arrow keys from also scrolling the page. A delete key that is blocked gets here
    // too.
    event.preventDefault();
  }

  return (
    <>
      <SegmentedControl
        size="xs"
        fullWidth
        aria-label={t('adjust.curveChannel')}
        data={CURVE_CHANNELS.map((each) => ({ value: each, label: t(`adjust.channels.${each}`) }))}
        value={channel}
        onChange={(next) => setChannel(next as CurveChannel)}
      />
      <svg
        ref={surface}
        className={styles.curve}
        data-channel={channel}
        viewBox={`0 0 ${TOP} ${TOP}`}
        role="application"
        aria-label={t('adjust.curve')}
        onPointerDown={press}
        onPointerMove={(event) => {
          // The check of `buttons` ignores a pointer that moves with no button held, even if the
          // end of the last drag was not noticed.
          if (dragged.current !== null && event.buttons) move(dragged.current, pointAt(event));
        }}
        onPointerUp={() => {
          dragged.current = null;
        }}
        onDoubleClick={(event) => {
          // The target is always the whole editor, because it has captured the pointer.
          const index = indexAt(pointAt(event));
          // A double-click on an empty place has just added the point there.
          if (index >= 0 && pressesOnPoints.current > 1) remove(index);
        }}
      >
        <path className={styles.grid} d="M64 0V255M128 0V255M191 0V255M0 64H255M0 128H255M0 191H255" />
        <path d={path} />
        {points.map(({ x, y }, index) => (
          <circle
            // biome-ignore lint/suspicious/noArrayIndexKey: a point is identified by its index while it is dragged
            key={index}
            data-index={index}
            data-entry
            cx={x}
            cy={TOP - y}
            r={5}
            role="slider"
            tabIndex={0}
            aria-label={t('adjust.curvePoint', { level: x })}
            aria-valuemin={0}
            aria-valuemax={TOP}
            aria-valuenow={y}
            onKeyDown={(event) => pressKey(event, index)}
          />
        ))}
      </svg>
    </>
  );
}

/**
 * Rounds to a whole level and keeps it within the range: 100.4 becomes 100, -3 becomes 0, and 300
 * becomes 255.
 */
function level(value: number): number {
  return Math.min(TOP, Math.max(0, Math.round(value)));
}

/** A straight curve has no effect, so it is saved as an empty one. */
function withoutStraight(points: readonly CurvePoint[]): readonly CurvePoint[] {
  // The limit of two points matters: a third point placed exactly on the diagonal is kept, or it
  // would vanish as soon as it was added.
  return points.every(({ x, y }) => x === y) && points.length <= 2 ? [] : points;
}
