// @vitest-environment jsdom
import { Path } from 'fabric';
import { expect, test } from 'vitest';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { eraserTool } from './eraser.ts';
import type { ToolContext, ToolEvent } from './toolContext.ts';

test('leaves no pieces of a stroke between the positions of a fast pointer', () => {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    words: () => ({}) as never,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  surface.add(new Path('M 100 100 L 500 100', { sornTool: 'pen', stroke: 'red', strokeWidth: 4, fill: null }));
  const eraser = eraserTool({ surface, style: () => DEFAULT_STYLE } as unknown as ToolContext);
  const at = (x: number) => ({ point: { x, y: 100 } }) as ToolEvent;
  eraser.down?.(at(200));
  for (const x of [300, 400]) eraser.move?.(at(x));
  eraser.up?.(at(400));
  const places = surface.ownObjects().map((piece) => Math.round(piece.getCenterPoint().x / 100));
  expect(places).toEqual([1, 5]);
});
