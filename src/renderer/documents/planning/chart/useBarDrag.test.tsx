// @vitest-environment jsdom
import { act, useRef } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { createQuickTask } from '../../../../shared/pages/planning/planningTask.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { useBarDrag } from './useBarDrag.ts';

const DAY_WIDTH = 14;
const task = createQuickTask({ text: 'Tiles', start: new Date('2027-03-10T12:00'), days: 3 });

function Chart({ onMove }: { onMove: () => void }) {
  const scroller = useRef<HTMLDivElement>(null);
  const options = { tasks: [task], dayWidth: DAY_WIDTH, scroller, onMove };
  const { begin, move, end } = useBarDrag(options);
  return (
    <div ref={scroller} onPointerMove={move} onPointerUp={end}>
      <i onPointerDown={(event) => begin(event, task.id, 'move')} />
    </div>
  );
}

afterEach(() => vi.useRealTimers());

// The chart is 800 pixels wide, and each press lasts a second.
test.each([
  { name: 'a click at the left edge', from: 5, to: 5, start: null, scrolls: false },
  {
    name: 'a click at the right edge that moves the pointer a little',
    from: 790,
    to: 793,
    start: null,
    scrolls: false,
  },
  { name: 'a drag away from the edge', from: 5, to: 5 + 3 * DAY_WIDTH, start: '2027-03-13', scrolls: false },
  { name: 'a drag within the chart', from: 400, to: 400 - 3 * DAY_WIDTH, start: '2027-03-07', scrolls: false },
  { name: 'a drag to the edge', from: 700, to: 795, start: expect.stringMatching(/^2027-0[4-6]/), scrolls: true },
])('moves a task by the days that were dragged: $name', async ({ from, to, start, scrolls }) => {
  const onMove = vi.fn();
  const { screen, close } = await openTestScreen(<Chart onMove={onMove} />);
  vi.useFakeTimers();
  const bar = screen.querySelector('i') as HTMLElement;
  const scroller = bar.parentElement as HTMLElement;
  bar.setPointerCapture = () => {};
  scroller.getBoundingClientRect = () => new DOMRect(0, 0, 800, 600);
  scroller.scrollBy = (x?: unknown) => {
    scroller.scrollLeft += Number(x);
  };
  const send = (type: string, clientX: number) =>
    act(async () => {
      bar.dispatchEvent(new MouseEvent(type, { clientX, clientY: 300, bubbles: true }));
      vi.advanceTimersByTime(500);
    });

  await send('pointerdown', from);
  await send('pointermove', to);
  await send('pointerup', to);

  expect(onMove.mock.calls).toEqual(start ? [[task.id, { start }]] : []);
  expect(scroller.scrollLeft > 0).toBe(scrolls);
  close();
});
