import { type PointerEvent, useEffect, useState } from 'react';
import type { PlanningCalendarEvent } from '../../../../shared/pages/planning/calendarEvent.ts';
import { addDaysToKey, daysBetween } from '../../../../shared/pages/planning/planningDates.ts';
import { eventDays, moveEvent } from './monthEntries.ts';

interface CalendarDragOptions {
  events: readonly PlanningCalendarEvent[];
  onMove: (moved: PlanningCalendarEvent) => void;
  /** Called with the days that the user has selected in the grid, by clicking one or by dragging over several. */
  onChoose: (first: string, last: string) => void;
}

interface Dragged {
  /** Null while selecting days. */
  target: { id: string; mode: 'move' | 'end' } | null;
  from: string;
  to: string;
}

/** Lets the user move and extend events, and select the days for a new one. */
export function useCalendarDrag({ events, onMove, onChoose }: CalendarDragOptions) {
  const [drag, setDrag] = useState<Dragged | null>(null);
  const isDragging = drag !== null;
  useEffect(() => {
    if (!isDragging) return;
    const ending = new AbortController();
    const { signal } = ending;
    const cancel = () => setDrag(null);
    // Outside the calendar, `end` isn't called, and the event would follow the pointer without a pressed button.
    addEventListener('pointerup', cancel, { signal });
    addEventListener('pointercancel', cancel, { signal });
    const cancelWithKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      cancel();
    };
    addEventListener('keydown', cancelWithKey, { signal, capture: true });
    return () => ending.abort();
  }, [isDragging]);
  const dragged = drag?.target && events.find(({ id }) => id === drag.target?.id);
  const moved = drag && dragged && drag.from !== drag.to ? draggedEvent(dragged, drag) : null;
  const [first, last] = drag ? [drag.from, drag.to].toSorted() : [];
  return {
    shownEvents: moved ? events.map((event) => (event === dragged ? moved : event)) : events,
    isChosen: (day: string) =>
      drag !== null && !drag.target && first !== undefined && last !== undefined && day >= first && day <= last,
    begin(event: PointerEvent<HTMLElement>, day: string | null, target: Dragged['target']) {
      const from = day ?? dayAt(event);
      if (event.button !== 0 || !from) return;
      event.stopPropagation();
      setDrag({ target, from, to: from });
    },
    move(event: PointerEvent) {
      const to = drag && dayAt(event);
      if (to && to !== drag.to) setDrag({ ...drag, to });
    },
    end(event: PointerEvent) {
      if (!drag) return;
      setDrag(null);
      if (event.type === 'pointercancel') return;
      if (moved) onMove(moved);
      else if (!drag.target && first !== undefined && last !== undefined) onChoose(first, last);
    },
  };
}

function draggedEvent(event: PlanningCalendarEvent, { target, from, to }: Dragged): PlanningCalendarEvent {
  const days = daysBetween(from, to);
  if (target?.mode !== 'end') return moveEvent(event, days);
  const { first, last } = eventDays(event);
  const wanted = addDaysToKey(last, days);
  const [, newLast = last] = [first, wanted].toSorted();
  const end = addDaysToKey(newLast, 1);
  return { ...event, end, updatedAt: new Date().toISOString() };
}

/** Returns the day under the pointer, even if an entry covers it. */
function dayAt({ clientX, clientY }: PointerEvent): string | null {
  const under = document.elementsFromPoint(clientX, clientY);
  return under.map((element) => (element instanceof HTMLElement ? element.dataset.day : null)).find(Boolean) ?? null;
}
