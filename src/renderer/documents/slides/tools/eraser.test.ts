// @vitest-environment jsdom
import { type FabricObject, Group, Path, Rect } from 'fabric';
import { expect, test } from 'vitest';
import { createTable, EMPTY_CELL } from '../../../../shared/board/table/tableModel.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { createMeasure, measurePointsOnCanvas } from '../objects/measures.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';
import { eraserTool } from './eraser.ts';
import type { ToolContext, ToolEvent } from './toolContext.ts';

const WORDS = { legend: '', pieces: String };
const stroke = () => new Path('M 100 100 L 500 100', { sornTool: 'pen', stroke: 'red', strokeWidth: 4, fill: null });
const PLACE = { left: 300, top: 100, width: 200, height: 100, fill: 'red' };
const at = (x: number) => ({ point: { x, y: 100 } }) as ToolEvent;

function tableOf(backgroundColor: string): FabricObject {
  const cells = [{ ...EMPTY_CELL, backgroundColor }];
  const table = createTableObject({ ...createTable(1, 1), cells }, { width: 400, height: 200 });
  return table.set({ left: 300, top: 100 });
}

function openCanvas(...objects: FabricObject[]) {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  surface.view.set({ zoom: 1, panX: 0, panY: 0 });
  surface.add(...objects);
  return { surface, eraser: eraserTool({ surface, style: () => DEFAULT_STYLE } as unknown as ToolContext) };
}

test.each<[string, FabricObject, FabricObject | null, boolean]>([
  ['removes a shape', new Rect({ sornTool: 'shape' }), null, false],
  ['removes only the stroke on a shape', new Rect({ sornTool: 'shape' }), stroke(), true],
  ['keeps the tint of a room', new Rect({ sornTool: 'region' }), null, true],
  ['keeps counted items', new Group([new Rect()], { sornTool: 'measure-count' }), null, true],
  ['keeps grouped images', new Group([new Rect({ sornDrawingMediaId: 'sofa' })]), null, true],
  ['keeps a shape behind a colored table', new Rect({ sornTool: 'shape' }), tableOf('#ffffff'), true],
  ['removes a shape that is visible through a table', new Rect({ sornTool: 'shape' }), tableOf(''), false],
  ['keeps a stroke behind a locked shape', stroke(), new Rect({ sornTool: 'shape', sornLocked: true, ...PLACE }), true],
])('%s', (_case, below, above, isKept) => {
  if (!(below instanceof Path)) below.set(PLACE);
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
  const places = surface.ownObjects().map((piece) => Math.round(piece.getCenterPoint().x / 100));
  expect(places).toEqual([1, 5]);
});

test('removes only the counted item that it touches, and the count with its last item', async () => {
  const { surface, eraser } = openCanvas();
  const size = { width: 1684, height: 1190 };
  const measure = { mmPerPx: null, unit: 'mm', calibratedAt: null } as const;
  const background = { preset: 'solid', color: '#FFFFFF', patternScale: 1 } as const;
  await surface.show({
    ...size,
    viewKey: 'page',
    isReadOnly: false,
    measure,
    background,
    own: [],
    master: [],
  });
  surface.view.set({ zoom: 1, panX: 0, panY: 0 });
  const points = [100, 300, 500].map((x) => ({ x, y: 100 }));
  surface.add(createMeasure({ kind: 'count', points, name: '', color: 'red', measure, scale: 1 }, WORDS));
  const left = () =>
    surface.ownObjects().map((count) => measurePointsOnCanvas(count, 1)?.map(({ x }) => Math.round(x)));
  const erased = [300, 200, 100, 500].map((x) => {
    eraser.down?.(at(x));
    eraser.up?.(at(x));
    return left();
  });
  expect(erased).toEqual([[[100, 500]], [[100, 500]], [[500]], []]);
});
