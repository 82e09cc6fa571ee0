// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useCalendarDrag } from './useCalendarDrag.ts';

// React warns about updates outside `act` unless this flag is set before the first render.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const onChoose = vi.fn();

/**
 * Passes the day to `begin` directly, so a press needs no lookup by pointer position, for which
 * jsdom has no layout.
 */
function Days() {
  const drag = useCalendarDrag({ events: [], onMove: () => {}, onChoose });
  return (
    <div onPointerMove={drag.move} onPointerUp={drag.end}>
      <b data-day="2026-03-02" onPointerDown={(event) => drag.begin(event, '2026-03-02', null)} />
    </div>
  );
}

// The pointerup on the day follows in each case. After Escape or a pointerup on the window, the
// drag is already null, so `end` returns without choosing anything.
test.each([
  { case: 'ends in the calendar', ends: [], isChosen: true },
  { case: 'is canceled with Escape', ends: [() => new KeyboardEvent('keydown', { key: 'Escape' })], isChosen: false },
  { case: 'ends outside the calendar', ends: [() => new MouseEvent('pointerup')], isChosen: false },
])('chooses days only if the drag ends in the calendar: $case', async ({ ends, isChosen }) => {
  onChoose.mockClear();
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  await act(async () => root.render(<Days />));
  const day = element.querySelector('b');
  // Needs its own `act`: the hook adds its window listeners in an effect, which has to run before
  // the next event.
  await act(async () => day?.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true })));
  for (const create of ends) await act(async () => dispatchEvent(create()));
  await act(async () => day?.dispatchEvent(new MouseEvent('pointerup', { bubbles: true })));
  expect(onChoose).toHaveBeenCalledTimes(isChosen ? 1 : 0);
  await act(async () => root.unmount());
});
