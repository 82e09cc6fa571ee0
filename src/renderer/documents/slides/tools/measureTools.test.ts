// @vitest-environment jsdom
import type { FabricText } from 'fabric';
import { expect, test, vi } from 'vitest';
import { distance } from '../objects/geometry.ts';
import { calibrateTool, measureTool } from './measureTools.ts';
import type { ToolContext } from './toolContext.ts';

type Step = 'down' | 'move' | 'up';

test.each<[string, [Step, number][], number[]]>([
  [
    'two clicks',
    [
      ['down', 0],
      ['up', 1],
      ['move', 60],
      ['down', 100],
      ['up', 100],
    ],
    [99],
  ],
  [
    'a drag',
    [
      ['down', 0],
      ['move', 60],
      ['up', 100],
    ],
    [100],
  ],
  [
    'two drags',
    [
      ['down', 0],
      ['up', 100],
      ['down', 200],
      ['up', 250],
    ],
    [100, 50],
  ],
  [
    'a single click',
    [
      ['down', 0],
      ['up', 1],
    ],
    [],
  ],
])('%s', (_case, steps, lengths) => {
  const calibrate = vi.fn<ToolContext['calibrate']>();
  const context = {
    calibrate,
    preview: () => {},
    style: () => ({ color: '#000000' }),
    surface: { canvas: { getZoom: () => 1 } },
  } as unknown as ToolContext;
  const tool = calibrateTool(context);
  for (const [step, x] of steps) tool[step]?.({ point: { x, y: 0 }, shift: false, alt: false });
  expect(calibrate.mock.calls.map(([line]) => distance(...line))).toEqual(lengths);
});

function startCount(zoom: number) {
  const [add, preview] = [vi.fn(), vi.fn()];
  const scale = { mmPerPx: null, unit: 'mm', calibratedAt: null };
  const context = {
    preview,
    style: () => ({ color: '#000000' }),
    surface: { canvas: { getZoom: () => zoom }, scaleAt: () => scale, markScale: () => 1, add, commit: () => {} },
  } as unknown as ToolContext;
  return { add, preview, tool: measureTool(context, 'count', () => ({ legend: '', pieces: String })) };
}

test('counts the last item once if the mouse moves between the clicks of the final double click', () => {
  const { add, tool } = startCount(0.5);
  const event = (x: number) => ({ point: { x, y: 0 }, shift: false, alt: false });
  for (const x of [0, 100, 200, 206]) tool.up?.(event(x));
  tool.doubleClick?.(event(206));
  expect(add.mock.calls[0]?.[0].sornMeasure.points).toHaveLength(3);
});

test('shows the counted items and their number while the user is counting', () => {
  const { preview, tool } = startCount(1);
  for (const x of [0, 100, 200]) tool.up?.({ point: { x, y: 0 }, shift: false, alt: false });
  tool.move?.({ point: { x: 300, y: 0 }, shift: false, alt: false });
  const texts = preview.mock.lastCall?.[0].getObjects('text').map(({ text }: FabricText) => text);
  expect(texts).toEqual(['1', '2', '3', '3']);
});

test('keeps counted items when another tool is selected', () => {
  const { add, tool } = startCount(1);
  for (const x of [0, 100, 200]) tool.up?.({ point: { x, y: 0 }, shift: false, alt: false });
  tool.leave?.();
  expect(add.mock.calls[0]?.[0].sornMeasure.points).toHaveLength(3);
});
