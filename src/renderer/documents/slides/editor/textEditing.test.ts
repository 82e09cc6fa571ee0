// @vitest-environment jsdom
import { Rect, Textbox } from 'fabric';
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { createTable } from '../../../../shared/board/table/tableModel.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { createTableObject } from '../objects/table.ts';
import { createTextEditing, type OpenText } from './textEditing.ts';

/**
 * Builds a real canvas and a store with just the three fields that text editing reads. The canvas
 * callbacks do nothing, so a test has to call functions such as showField itself.
 */
function openEditing() {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  const store = createStore(() => ({ style: DEFAULT_STYLE, openText: null as OpenText | null, cells: null }));
  return { surface, store, ...createTextEditing(surface, store) };
}

test('opens the text of a shape, or adds one if it has none', () => {
  const { surface, edit } = openEditing();
  // The turned shape shows that left and top are its center: if they were its corner, the center
  // would be at x = 200 - 120 / 2 = 140 after the turn by 90 degrees, not at 200.
  const shape = new Rect({ left: 200, top: 100, width: 300, height: 120, angle: 90, sornTool: 'shape' });
  surface.add(shape);
  edit(shape);
  const [, label] = surface.ownObjects() as [Rect, Textbox];
  label.set({ text: 'Sofa' });
  label.exitEditing();
  expect(label.angle).toBe(90);
  expect(label.getCenterPoint().x).toBeCloseTo(200);
  // Finds the label through its sornLabelOf this time, instead of adding a second one.
  edit(shape);
  expect(label.isEditing).toBe(true);
  // Stops the blinking cursor.
  label.exitEditing();
});

test('opens the text of an imported shape that has other parts, too', () => {
  const { surface, edit } = openEditing();
  const text = new Textbox('Oak', { sornLabelOf: 'box' });
  // The second rectangle belongs to the box as well, but is passed over because it is no editable
  // text.
  surface.add(new Rect({ id: 'box' }), new Rect({ sornLabelOf: 'box' }), text);
  for (const object of surface.ownObjects().slice(0, 1)) edit(object);
  expect(text.isEditing).toBe(true);
  text.exitEditing();
});

test('opens the next cell of a table, and keeps the typed texts', () => {
  const { surface, store, edit, type, moveCell } = openEditing();
  surface.add(createTableObject(createTable(2, 2)));
  const [table] = surface.ownObjects();
  if (table) edit(table);
  // moveCell closes the open cell, which stores its text, before it opens the next one. Three
  // moves lead from row 0, column 0 through 0/1 and 1/0 to 1/1, which stays open and empty.
  for (const text of ['Floor', '600*600', 'Wall']) {
    type(text);
    moveCell('next');
  }
  const cells = surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text);
  expect(cells).toEqual(['Floor', '600*600', 'Wall', '']);
  expect(store.getState().cells).toMatchObject({ row: 1, column: 1 });
});

test('a cell stays open while its look changes, and typing continues in a new row', () => {
  const { surface, store, edit, type, changeSelectedTable, close } = openEditing();
  const table = createTableObject(createTable(1, 1));
  surface.add(table);
  edit(table);
  // Each opened text gets a new key, so an equal key proves that the field was not closed and
  // opened again.
  const { key } = store.getState().openText ?? {};
  type('Oak');
  changeSelectedTable({ action: 'change-cells', payload: { fontWeight: 700 } });
  expect(store.getState().openText).toMatchObject({ key });
  type('Oak floor');
  // Puts "Oak floor" into its cell first, then opens a cell in the new row, where "Tiles" goes.
  changeSelectedTable({ action: 'insert-row' });
  type('Tiles');
  close();
  expect(table.sornTable?.cells).toMatchObject([{ text: 'Oak floor', fontWeight: 700 }, { text: 'Tiles' }]);
});

test('an open cell moves with the canvas', async () => {
  const { surface, store, edit, showField } = openEditing();
  const table = createTableObject(createTable(1, 1));
  surface.add(table);
  surface.canvas.setDimensions({ width: 500, height: 400 });
  edit(table);
  const { box, key } = store.getState().openText ?? {};
  surface.view.pan(0, -1_000);
  // Computes the box again from the moved view, while the key stays the same.
  showField();
  expect(store.getState().openText).toMatchObject({ key, box: { top: (box?.top ?? 0) - 1_000 } });
});
