// @vitest-environment jsdom
import { FabricImage, type FabricObject, Group, Path, Rect } from 'fabric';
import { expect, test } from 'vitest';
import { createTable } from '../../../../shared/board/table/tableModel.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';
import { eraserTool } from './eraser.ts';
import type { ToolContext, ToolEvent } from './toolContext.ts';

const stroke = () => new Path('M 100 100 L 500 100', { sornTool: 'pen', stroke: 'red', strokeWidth: 4, fill: null });
const PLACE = { left: 300, top: 100, width: 200, height: 100, fill: 'red' };
/**
 * The eraser reads only the point of an event. At a y of 100, the pointer is right on the line of
 * the stroke.
 */
const at = (x: number) => ({ point: { x, y: 100 } }) as ToolEvent;

function openCanvas(...objects: FabricObject[]) {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  // Without zoom or pan, screen and page coordinates are the same, so the eraser's radius in
  // pixels is also its radius on the page.
  surface.view.set({ zoom: 1, panX: 0, panY: 0 });
  surface.add(...objects);
  return { surface, eraser: eraserTool({ surface, style: () => DEFAULT_STYLE } as unknown as ToolContext) };
}

test.each<[string, FabricObject, FabricObject | null, boolean]>([
  ['removes a shape', new Rect({ sornTool: 'shape' }), null, false],
  ['removes only the stroke on a shape', new Rect({ sornTool: 'shape' }), stroke(), true],
  ['keeps a locked shape', new Rect({ sornTool: 'shape', sornLocked: true }), null, true],
  ['keeps grouped images', new Group([new FabricImage(new Image(), PLACE)]), null, true],
  ['keeps a table', createTableObject(createTable(1, 1), { width: 400, height: 200 }), null, true],
])('%s', (_case, below, above, isKept) => {
  if (!(below instanceof Path)) below.set(PLACE);
  // The stroke comes later in the stack, so it lies on the shape. Cutting it at 300 sets `hasCut`,
  // which protects the shape until the pointer is released, also during the move to 340.
  const { surface, eraser } = openCanvas(...[below, above].filter((object) => object !== null));
  eraser.down?.(at(300));
  eraser.move?.(at(340));
  eraser.up?.(at(340));
  expect(surface.ownObjects().includes(below)).toBe(isKept);
});

test('leaves no pieces of a stroke between the positions of a fast pointer', () => {
  const { surface, eraser } = openCanvas(stroke());
  eraser.down?.(at(200));
  for (const x of [300, 400]) eraser.move?.(at(x));
  eraser.up?.(at(400));
  // Rounding to hundreds keeps the result independent of the exact radius. The left piece starts
  // at 100 and ends before 200, so its center rounds to 1. The right one lies between 400 and 500
  // and rounds to 5. Leftovers between the pointer positions would add a 3 or a 4.
  const places = surface.ownObjects().map((piece) => Math.round(piece.getCenterPoint().x / 100));
  expect(places).toEqual([1, 5]);
});
