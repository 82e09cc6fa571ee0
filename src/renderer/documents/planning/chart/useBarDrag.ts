import { type PointerEvent, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { addDaysToKey } from '../../../../shared/pages/planning/planningDates.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { rescheduleTask, taskDays, withGroupDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { edgePull } from '../../../board/gestures/edgePull.ts';
import { CLICK_DISTANCE } from '../../../board/gestures/gesture.ts';

export type BarDragMode = 'move' | 'start' | 'end';

interface BarDragOptions {
  tasks: readonly PlanningTask[];
  dayWidth: number;
  scroller: RefObject<HTMLElement | null>;
  onMove: (taskId: string, wanted: { start?: string; days?: number }) => void;
}

interface BarDrag {
  taskId: string;
  mode: BarDragMode;
  /** Relative to the scrolled content, because that moves under the pointer. */
  from: { x: number; y: number };
  by: { x: number; y: number };
  /** False during a click, even if the chart is scrolling under the pointer. */
  hasMoved: boolean;
}

const SCROLL_STEP = 12;
const SCROLL_EVERY_MS = 16;

/** Moves and resizes bars by dragging. Shows a preview of the result during the drag. */
export function useBarDrag({ tasks, dayWidth, scroller, onMove }: BarDragOptions) {
  const [drag, setDrag] = useState<BarDrag | null>(null);
  const pressed = useRef({ x: 0, y: 0 });
  /** Null until the pointer has moved. */
  const pointer = useRef<{ x: number; y: number } | null>(null);
  const isDragging = drag !== null;

  const follow = () => {
    const [at, element] = [pointer.current, scroller.current];
    if (!at || !element) return;
    const place = { x: at.x + element.scrollLeft, y: at.y + element.scrollTop };
    setDrag(
      (current) =>
        current && { ...current, by: { x: place.x - current.from.x, y: place.y - current.from.y }, hasMoved: true },
    );
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the listeners stay for the whole drag
  useEffect(() => {
    if (!isDragging) return;
    const timer = setInterval(() => {
      const [at, element] = [pointer.current, scroller.current];
      if (!at || !element) return;
      const { right, top, bottom } = element.getBoundingClientRect();
      const grid = element.querySelector('[data-gantt-grid]')?.getBoundingClientRect().right ?? 0;
      const { x, y } = pressed.current;
      const before = [element.scrollLeft, element.scrollTop];
      element.scrollBy(
        SCROLL_STEP * edgePull(at.x, { from: x, start: grid, end: right }),
        (SCROLL_STEP / 2) * edgePull(at.y, { from: y, start: top, end: bottom }),
      );
      if (before[0] !== element.scrollLeft || before[1] !== element.scrollTop) follow();
    }, SCROLL_EVERY_MS);
    const cancel = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      setDrag(null);
    };
    addEventListener('keydown', cancel, true);
    return () => {
      clearInterval(timer);
      removeEventListener('keydown', cancel, true);
    };
  }, [isDragging]);

  const wanted = drag && wantedOf(drag, tasks, dayWidth);
  const [taskId, start, days] = [drag?.taskId, wanted?.start, wanted?.days];
  const shownTasks = useMemo(
    () => (taskId && (start || days) ? withGroupDays(rescheduleTask(tasks, taskId, { start, days })) : tasks),
    [tasks, taskId, start, days],
  );
  return {
    drag: drag?.hasMoved ? drag : null,
    shownTasks,
    begin(event: PointerEvent<HTMLElement>, taskId: string, mode: BarDragMode) {
      const element = scroller.current;
      if (event.button !== 0 || !element) return;
      event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      pressed.current = { x: event.clientX, y: event.clientY };
      pointer.current = null;
      const from = { x: event.clientX + element.scrollLeft, y: event.clientY + element.scrollTop };
      setDrag({ taskId, mode, from, by: { x: 0, y: 0 }, hasMoved: false });
    },
    move(event: PointerEvent) {
      const { x, y } = pressed.current;
      const distance = Math.hypot(event.clientX - x, event.clientY - y);
      if (!isDragging || (!pointer.current && distance < CLICK_DISTANCE)) return;
      pointer.current = { x: event.clientX, y: event.clientY };
      follow();
    },
    end(event: PointerEvent) {
      if (!drag) return;
      setDrag(null);
      if (event.type === 'pointercancel') return;
      if (wanted) onMove(drag.taskId, wanted);
    },
  };
}

/** Returns null if the drag does not change the task. */
function wantedOf({ taskId, mode, by }: BarDrag, tasks: readonly PlanningTask[], dayWidth: number) {
  const task = tasks.find(({ id }) => id === taskId);
  const moved = Math.round(by.x / dayWidth);
  if (!task || moved === 0) return null;
  const { start, days } = taskDays(task);
  if (mode === 'move') return { start: addDaysToKey(start, moved) };
  if (mode === 'end') return days + moved < 1 ? { days: 1 } : { days: days + moved };
  const cut = Math.min(moved, days - 1);
  return { start: addDaysToKey(start, cut), days: days - cut };
}
