// @vitest-environment jsdom
import { Point, Rect, Textbox } from 'fabric';
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { createTable, MAX_TABLE_ROWS } from '../../../../shared/board/table/tableModel.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { createTableObject, tableCellBoxes } from '../objects/table.ts';
import { createTextEditing, type OpenText } from './textEditing.ts';

function openEditing() {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  const noText = { openText: null as OpenText | null, pausedCell: null as OpenText | null };
  const store = createStore(() => ({ style: DEFAULT_STYLE, ...noText, cells: null }));
  return { surface, store, ...createTextEditing(surface, store) };
}

test.each([
  ['centers the text that is typed into a new shape, also after the shape was moved', 'Living room', 2],
  ['adds no text if nothing was typed into a new shape', ' ', 1],
])('%s', (_case, typed, count) => {
  const { surface, store, awaitText } = openEditing();
  const shape = new Rect({ left: 200, top: 100, width: 300, height: 120 });
  surface.add(shape);
  awaitText(shape);
  shape.set({ left: 260 });
  store.getState().openText?.done(typed);
  const objects = surface.ownObjects();
  expect(objects).toHaveLength(count);
  const middle = objects.at(-1)?.getCenterPoint();
  expect(middle?.x).toBeCloseTo(260, -1);
  expect(middle?.y).toBeCloseTo(100, -1);
});

test('makes the first text of a shape bold if the user has pressed the shortcut while typing', () => {
  const { surface, store, awaitText } = openEditing();
  const shape = new Rect({ width: 300, height: 120 });
  surface.add(shape);
  awaitText(shape);
  store.getState().openText?.toggleLetters?.('bold');
  expect(store.getState().openText?.letters).toMatchObject({ bold: true });
  store.getState().openText?.done('Living room');
  expect(surface.ownObjects().at(-1)).toMatchObject({ text: 'Living room', fontWeight: 700 });
});

test('moves a shape and the text that was typed into it together', () => {
  const { surface, store, awaitText } = openEditing();
  const shape = new Rect({ left: 200, top: 100, width: 300, height: 120 });
  surface.add(shape);
  awaitText(shape);
  store.getState().openText?.done('Living room');
  const [, label] = surface.ownObjects() as [Rect, Textbox];
  const places = () => surface.ownObjects().map((object) => Math.floor(object.getCenterPoint().x));
  surface.select([shape]);
  shape.set({ left: 260 });
  surface.commit();
  expect(places()).toEqual([260, 260]);
  surface.select([label]);
  label.set({ left: label.left + 40 });
  surface.canvas.fire('object:moving', { target: label } as never);
  surface.commit();
  expect(places()).toEqual([300, 300]);
});

test('opens the text of a shape, or adds one if it has none', () => {
  const { surface, store, edit } = openEditing();
  const shape = new Rect({ left: 200, top: 100, width: 300, height: 120, angle: 90, sornTool: 'shape' });
  surface.add(shape);
  edit(shape);
  store.getState().openText?.done('Sofa');
  const [, label] = surface.ownObjects() as [Rect, Textbox];
  expect(label.angle).toBe(90);
  expect(label.getCenterPoint().x).toBeCloseTo(200);
  edit(shape);
  expect(label.isEditing).toBe(true);
  // Stops the blinking cursor.
  label.exitEditing();
});

test('opens the text of an imported shape that has other parts, too', () => {
  const { surface, edit } = openEditing();
  const text = new Textbox('Oak', { sornLabelOf: 'box' });
  surface.add(new Rect({ id: 'box' }), new Rect({ sornLabelOf: 'box' }), text);
  for (const object of surface.ownObjects().slice(0, 1)) edit(object);
  expect(text.isEditing).toBe(true);
  text.exitEditing();
});

test.each([
  ['Tab', 'next', 2],
  ['Enter', 'down', 1],
] as const)('adds rows for texts that are typed with %s after the last cell of a table', (_, direction, columns) => {
  const { surface, store, edit } = openEditing();
  surface.add(createTableObject(createTable(1, columns)));
  const [table] = surface.ownObjects();
  if (table) edit(table);
  const typed = ['Floor', '600*600', 'Wall', '1,200,000', 'Door', '3'];
  const opened = typed.map((text) => {
    const field = store.getState().openText;
    field?.done(text);
    field?.cell?.move(direction);
    return field?.key;
  });
  const cells = surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text);
  expect(cells).toEqual([...typed, ...Array(columns).fill('')]);
  expect(new Set(opened).size).toBe(typed.length);
});

test('adds a row after a correction in the last one only if the user goes on typing', () => {
  const { surface, store, edit } = openEditing();
  surface.add(createTableObject(createTable(1, 1)));
  for (const text of ['1,550,000', '1,600,000']) {
    for (const table of surface.ownObjects()) edit(table);
    store.getState().openText?.done(text);
  }
  store.getState().openText?.cell?.move('down');
  expect(surface.ownObjects()[0]?.sornTable).toMatchObject({ rows: 1, cells: [{ text: '1,600,000' }] });
  store.getState().openText?.done('Door');
  expect(surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text)).toEqual(['1,600,000', 'Door']);
});

test('pastes cells below the last row if the user has begun a text there and removed it again', () => {
  const { surface, store, edit } = openEditing();
  surface.add(createTableObject(createTable(1, 1)));
  for (const text of ['Floor', 'Wall']) {
    for (const table of surface.ownObjects()) edit(table);
    store.getState().openText?.done(text);
  }
  store.getState().openText?.cell?.move('down');
  store.getState().openText?.cell?.paste({ cells: [[{ text: 'Door' }]] });
  expect(surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text)).toEqual(['Wall', 'Door']);
});

test('opens the cell again after a paste and after an undo, so that the next letters stay in the table', async () => {
  const { surface, store, edit } = openEditing();
  const emptyTable = () => createTableObject(createTable(1, 1));
  surface.add(emptyTable());
  const replaceTable = async () => surface.ownObjects().forEach((table) => void surface.replace(table, emptyTable()));
  for (const table of surface.ownObjects()) edit(table);
  store.getState().openText?.cell?.paste({ cells: [[{ text: 'Oak' }, { text: '12' }]] });
  expect(store.getState().openText?.text).toBe('Oak');
  await store.getState().openText?.cell?.reopenAfter(replaceTable, { isUndo: true });
  store.getState().openText?.done('Pine');
  expect(surface.ownObjects()[0]?.sornTable).toMatchObject({ columns: 1, cells: [{ text: 'Pine' }] });
});

test('the next letters stay in the table after a paste into its cells, of which no row is lost', () => {
  const { surface, store, edit, pasteCells } = openEditing();
  const table = createTableObject(createTable(MAX_TABLE_ROWS - 1, 1));
  surface.add(table);
  surface.select([table]);
  edit(
    table,
    tableCellBoxes(table)
      .map(({ left, top }) => new Point(left + 1, top + 1).transform(table.calcTransformMatrix()))
      .at(-1),
  );
  store.getState().openText?.done('Oak');
  // The next text belongs in a new row, which is the last possible one.
  store.getState().openText?.cell?.move('down');
  store.getState().openText?.cell?.move('down');
  const pasted = [[{ text: 'Pine' }], [{ text: 'Ash' }]];
  expect(pasteCells({ cells: pasted })).toBe(false);
  expect(pasteCells({ cells: pasted.slice(0, 1) })).toBe(true);
  expect(store.getState().openText).toMatchObject({ text: 'Pine', isWaiting: false });
});

test('undo of a row that was added by mistake opens the last cell again, and keeps its text', async () => {
  const { surface, store, edit } = openEditing();
  const background = { preset: 'none', color: '#FFFFFF', patternScale: 1 } as const;
  const measure = { mmPerPx: null, unit: 'mm', calibratedAt: null } as const;
  const size = { width: 1684, height: 1190 };
  await surface.show({ ...size, background, measure, own: [], master: [], viewKey: '', isReadOnly: false });
  surface.add(createTableObject(createTable(2, 2)));
  surface.commit();
  for (const table of surface.ownObjects()) edit(table);
  for (const text of ['Oak', '12', 'Total', '40']) {
    const { openText } = store.getState();
    openText?.done(text);
    openText?.cell?.move('next');
  }
  store.getState().openText?.cell?.move('next');
  await store.getState().openText?.cell?.reopenAfter(surface.undo, { isUndo: true });
  expect(surface.ownObjects()[0]?.sornTable?.rows).toBe(2);
  expect(store.getState().openText).toMatchObject({ text: '40', isContinued: true });
});

test.each([
  ['a cell', 'edit', 'Oak'],
  ['a new table without text', 'awaitText', ''],
] as const)('opens %s again after a style was chosen, and keeps its text', (_case, open, text) => {
  const { surface, store, changeSelectedTable, continueCell, ...editing } = openEditing();
  const table = createTableObject(createTable(1, 1));
  surface.add(table);
  surface.select([table]);
  editing[open](table);
  const { openText } = store.getState();
  if (text) openText?.done(text);
  store.setState({ openText: null, pausedCell: openText });
  changeSelectedTable({ action: 'change-cells', payload: { fontWeight: 700 } });
  // In a new table, Delete still removes the table.
  expect(continueCell(new KeyboardEvent('keydown', { key: 'Delete' }))).toBe(text !== '');
  continueCell(new KeyboardEvent('keydown', { key: 'f' }));
  expect(store.getState().openText).toMatchObject({ text, isContinued: true });
  store.getState().openText?.done(`${text} floor`);
  expect(surface.ownObjects()[0]?.sornTable?.cells).toMatchObject([{ text: `${text} floor`, fontWeight: 700 }]);
});

test('an open cell moves with the canvas, and returns into view when the user types', async () => {
  const { surface, store, edit, followView, showOpenText } = openEditing();
  const table = createTableObject(createTable(1, 1));
  surface.add(table);
  surface.canvas.setDimensions({ width: 500, height: 400 });
  edit(table);
  const { top = 0, key } = store.getState().openText ?? {};
  surface.view.pan(0, -1_000);
  followView();
  expect(store.getState().openText).toMatchObject({ key, top: top - 1_000 });
  showOpenText();
  followView();
  expect(store.getState().openText?.top).toBe(0);
});
