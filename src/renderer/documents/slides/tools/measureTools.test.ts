// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { calibrateTool } from './measureTools.ts';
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
  const calibrate = vi.fn();
  const context = {
    calibrate,
    preview: () => {},
    style: () => ({ color: '#000000' }),
    surface: { canvas: { getZoom: () => 1 } },
  } as unknown as ToolContext;
  const tool = calibrateTool(context);
  for (const [step, x] of steps) tool[step]?.({ point: { x, y: 0 }, shift: false, alt: false });
  expect(calibrate.mock.calls.flat()).toEqual(lengths);
});
