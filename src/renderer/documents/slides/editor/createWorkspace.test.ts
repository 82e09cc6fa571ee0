// @vitest-environment jsdom
import { type FabricObject, IText, Point, Rect } from 'fabric';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { createTable, EMPTY_CELL } from '../../../../shared/board/table/tableModel.ts';
import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createLegend, createMeasure } from '../objects/measures.ts';
import { createPin, newReviewMark } from '../objects/reviewMarks.ts';
import { createTableObject, TABLE_BORDER, withTextSize } from '../objects/table.ts';
import type { SlideSession } from '../session/slideSession.ts';
import { CLOSED_SLIDES, type PageSource } from '../session/slideState.ts';
import { type CopiedObjects, copiedObjects } from './clipboard.ts';
import { createWorkspace, type WorkspacePorts } from './createWorkspace.ts';
import { changeLook } from './selectionRecord.ts';

test('restores deleted objects before the page is saved and closed', async () => {
  const { surface, source } = await openPage([{ type: 'rect', id: 'wall', width: 10, height: 10 }]);
  surface.canvas.remove(...surface.ownObjects());
  surface.commit();
  // The undo is not awaited on purpose. waitForInserts() alone has to hold back until the deleted
  // object is on the canvas again, as it must for a save that starts while objects are still being
  // restored.
  void surface.undo();
  await source.waitForInserts();
  expect(surface.ownObjects().map(({ id }) => id)).toEqual(['wall']);
});

test('adds the other photos if one of them is damaged', async () => {
  // Only the first call rejects, later calls fall back to the default implementation. With two
  // files, one import fails and the other succeeds, so exactly one object is expected.
  const importPicture = vi
    .fn(async () => ({ id: 'ash', width: 10, height: 10 }))
    .mockRejectedValueOnce(new Error('unreadable'));
  const { surface, insertPictures } = await openPage([], { importPicture });
  await insertPictures(['oak', 'ash'].map((name) => new File([name], `${name}.png`)));
  expect(surface.storedObjects()).toHaveLength(1);
});

test('leaves the text open in which the user types when an image arrives', async () => {
  const importPicture = async () => ({ id: 'oak', width: 10, height: 10 });
  const { surface, insertPictures } = await openPage([{ type: 'i-text', text: 'Oak' }], { importPicture });
  const [text] = surface.ownObjects() as [IText];
  // The import is started but not awaited, so the text enters editing while the picture is still
  // on its way. Awaiting it here would open the text only after the insertion and miss the case.
  const added = insertPictures([new File([], 'oak.png')]);
  surface.canvas.setActiveObject(text);
  text.enterEditing();
  await added;
  // Two objects prove that the picture did arrive. Without that count, the test would also pass if
  // the open text had blocked the insertion.
  expect([surface.ownObjects().length, text.isEditing]).toEqual([2, true]);
});

test('stores no thumbnail of a page whose images are still being downloaded', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const photo = { type: DRAWING_IMAGE_TYPE, id: 'photo', sornDrawingMediaId: 'photo', width: 10, height: 10 };
  expect((await openPage([photo])).source.preview()).toBeNull();
  // The counter-check: a page with only a rectangle does get a thumbnail. The null above is
  // therefore due to the unloaded image, and not to a test environment that can't draw previews.
  expect((await openPage([{ type: 'rect', width: 10, height: 10 }])).source.preview()).not.toBeNull();
});

test('undoes the moves of a held arrow key in one step', async () => {
  const { surface, commands } = await openPage([{ type: 'rect', id: 'wall', left: 40, width: 10, height: 10 }]);
  surface.select(surface.ownObjects());
  // The three moves follow each other without a pause, like the repeated key events of a held key.
  // They lead from 40 to 43. If each were a step of its own, the undo below would return to 42 and
  // not to 40.
  for (let repetition = 0; repetition < 3; repetition += 1) commands.nudge(1, 0);
  expect(surface.ownObjects()[0]?.left).toBe(43);
  await surface.undo();
  expect(surface.ownObjects()[0]?.left).toBe(40);
});

test('moves objects from larger slides onto the page', async () => {
  const { surface, commands, source } = await openPage([]);
  const objects = [{ type: 'rect', left: 2000, top: 20, width: 100, height: 40, strokeWidth: 0 }];
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_a3', objects });
  await source.waitForInserts();
  // The page is 800 wide and the rectangle 100, so 700 is the last position at which it still fits
  // completely. The stroke width of 0 matters because Fabric includes the stroke in the bounding
  // box.
  expect(surface.ownObjects()[0]?.getBoundingRect()).toMatchObject({ left: 700, top: expect.closeTo(31.4, 1) });
});

// The first value of each case is only the end of the test's title. The first table is 4.3 units
// wide and the second 24, which makes 516 and 2880 at 120 per unit. Only the second is wider than
// the page of 800.
test.each([
  ['', [0.6, 2.7, 1]],
  [', and makes a wide one smaller', Array<number>(24).fill(1)],
])('pastes a table with columns that are wide enough for its texts%s', async (_case, columnWidths) => {
  const { surface, insertTable } = await openPage([]);
  insertTable({ ...createTable(2, columnWidths.length), columnWidths });
  const [table] = surface.ownObjects();
  const fontSize = table?.sornTable?.cells[0]?.fontSize ?? 0;
  const naturalWidth = columnWidths.reduce((sum, width) => sum + width * 120, 0);
  // Text size and width must shrink by the same factor, or the texts would no longer fit their
  // columns. The border is added afterwards because it doesn't scale with the text. The 24 columns
  // need a factor of about 0.28 to fit into 800.
  expect(table?.width).toBeCloseTo((naturalWidth * fontSize) / EMPTY_CELL.fontSize + TABLE_BORDER);
  expect(table?.getBoundingRect().width).toBeLessThanOrEqual(BLANK.width + 1);
});

test('adds images with their text below them, and removes both with one undo', async () => {
  // It has the size of the outline that is shown instead, because tests can't load images.
  const importPicture = async () => ({ id: 'photo', width: 240, height: 160 });
  const { surface, insertPictures } = await openPage([], { importPicture });
  await insertPictures([new File([], 'oak.png')], { text: 'Oak floor' });
  const [image, text] = surface.ownObjects().map((object) => object.getBoundingRect());
  // The text has to start at the lower edge of the image or below it. One unit of overlap is
  // tolerated.
  expect(text?.top).toBeGreaterThanOrEqual((image?.top ?? 0) + (image?.height ?? 0) - 1);
  // A single call must remove both objects. If image and text were committed separately, one of
  // them would still be on the page.
  await surface.undo();
  expect(surface.ownObjects()).toEqual([]);
});

test('stores the copy of an image that is still loading with its own id', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const photo = { type: DRAWING_IMAGE_TYPE, id: 'photo', sornDrawingMediaId: 'photo', width: 10, height: 10 };
  const { surface, commands } = await openPage([photo]);
  surface.select(surface.ownObjects());
  await commands.duplicate();
  const ids = surface.storedObjects().map(({ id }) => id);
  // The first number shows that both images are stored although neither has loaded, the second
  // that their ids differ. A copy that kept the id of its original would give a set of one.
  expect([ids.length, new Set(ids).size]).toEqual([2, 2]);
});

test('leaves grouped and ungrouped objects below the stamp that lies on them', async () => {
  // All rectangles have the same size and no position of their own, so they cover each other. Only
  // their order in the list, from bottom to top, tells them apart.
  const rect = (id: string, sornTool = 'shape') => ({ type: 'rect', id, sornTool, width: 10, height: 10 });
  const { surface, commands } = await openPage([rect('floor'), rect('wall'), rect('sofa'), rect('ok', 'review-stamp')]);
  // The id of a new group isn't known in advance, so the group is shown by a fixed word instead.
  const shown = () => surface.ownObjects().map(({ id, sornTool }) => (sornTool === 'object-group' ? 'group' : id));
  surface.select(surface.ownObjects().slice(1, 3));
  commands.group();
  expect(shown()).toEqual(['floor', 'group', 'ok']);
  commands.ungroup();
  // The test requires the parts to return to the place of their group, between floor and stamp. It
  // leaves open which ids they have after ungrouping.
  expect(shown()).toEqual(['floor', expect.any(String), expect.any(String), 'ok']);
});

test('makes the parts of a pasted legend clickable when it is ungrouped', async () => {
  const part = { type: 'rect', width: 10, height: 10 };
  const { surface, commands } = await openPage([{ type: 'group', sornTool: 'object-group', objects: [part, part] }]);
  surface.select(surface.ownObjects());
  commands.ungroup();
  // Fabric passes pointer events only to objects whose evented is true. A part that stayed at
  // false after ungrouping could be seen, but not clicked.
  expect(surface.ownObjects().map(({ evented }) => evented)).toEqual([true, true]);
});

test('groups a plan with texts below its dimensions, but nothing if the dimensions would be left out', async () => {
  const onUngroupable = vi.fn();
  const { surface, commands } = await openPage(
    [{ type: 'rect', id: 'plan', width: 10, height: 10 }],
    {},
    { onUngroupable },
  );
  const look = { measure: BLANK.measure, scale: 1, name: '', color: '#E3B341' };
  for (const x of [20, 30]) {
    const points = [0, x].map((left) => ({ x: left, y: 0 }));
    surface.add(createMeasure({ ...look, kind: 'length', points }, { pieces: String } as never));
  }
  surface.add(new Rect({ id: 'title', width: 10, height: 10 }));
  // From bottom to top: the plan, the two dimensions, the title. The dimensions thus lie between
  // the two objects that are grouped later.
  const objects = surface.ownObjects();
  const dimensions = objects.slice(1, 3);
  surface.select(objects);
  commands.group();
  expect(onUngroupable).toHaveBeenCalledOnce();
  // A refused group must leave the page as it was. A group of plan and title alone would also be
  // wrong here, because the dimensions were part of the selection.
  expect(surface.ownObjects()).toEqual(objects);
  surface.select(objects.filter((object) => !dimensions.includes(object)));
  commands.group();
  // The dimensions keep the places after the first, so the new group is at the bottom. If it took
  // the place of the title, the plan would cover its own dimensions.
  expect(surface.ownObjects().slice(1)).toEqual(dimensions);
});

test('keeps the undo history of a page whose table is drawn again', async () => {
  const table = createTable(2, 3);
  const { surface } = await openPage([]);
  const page = { ...BLANK, own: [], historyKey: 'page' };
  await surface.show(page);
  // Thirds have no exact decimal form, so sizes that are rounded or recalculated when the table is
  // built again are likely to differ slightly from the first ones.
  surface.add(createTableObject(withTextSize(table, 17), { width: 1000 / 3, height: 100 / 3 }));
  surface.commit();
  // The round trip through JSON leaves plain data, as it would come from storage, with no
  // reference to the objects on the canvas.
  const own = JSON.parse(JSON.stringify(surface.storedObjects()));
  await surface.show({ ...BLANK, own: [], historyKey: 'other' });
  // The same history key returns after another page was shown in between. The undo step must still
  // be there, although the table is now a new object built from stored data.
  await surface.show({ ...page, own });
  expect(surface.canUndo()).toBe(true);
});

test('gives review marks that are pasted at the same time different numbers', async () => {
  const { surface, commands, source } = await openPage([]);
  surface.add(createPin({ x: 10, y: 10 }, newReviewMark(1, ''), undefined, 1));
  const copied = { objects: surface.storedObjects() } as unknown as CopiedObjects;
  // Both pastes start before either is awaited. If each took its number from the marks that are on
  // the page at that moment, both could become number 2.
  void commands.paste(copied);
  void commands.paste(copied);
  await source.waitForInserts();
  const marks = surface.ownObjects();
  expect(marks.map(({ sornReview }) => sornReview?.number)).toEqual([1, 2, 3]);
});

test.each([
  ['a length on a page without a scale', 'length', null, '5.00 m'],
  ['a length on a page with another scale', 'length', 20, '5.00 m'],
  ['a count', 'count', 20, '2'],
] as const)('pastes %s with the same value, and keeps the scale of the page', async (_case, kind, mmPerPx, label) => {
  const { surface, commands, source } = await openPage([]);
  const measure = { mmPerPx: 50, unit: 'm', calibratedAt: null } as const;
  // The points are 100 apart. At 50 mm per unit this is 5000 mm, or 5.00 m. Calculated again with
  // the 20 of the second case, it would wrongly become 2.00 m. The count depends only on the two
  // points.
  const points = [0, 100].map((x) => ({ x, y: 0 }));
  const look = { measure, scale: 1, name: '', color: '#E3B341' };
  surface.add(createMeasure({ ...look, kind, points }, { pieces: String } as never));
  const objects = surface.storedObjects();
  await surface.show({ ...BLANK, own: [], measure: { ...measure, mmPerPx } });
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
  // A label that was merely copied would still be right at this point. The change of colour checks
  // that the value also survives a later edit of the pasted measure.
  changeLook(surface, surface.ownObjects(), { color: '#2F8F57' });
  expect(JSON.stringify(surface.storedObjects())).toContain(`"${label}"`);
  expect(surface.page()?.measure.mmPerPx).toBe(mmPerPx);
});

test('has no dimensions on the master page, which is shown on pages with different scales', async () => {
  const onMeasureProblem = vi.fn();
  const { surface, editor, commands, source } = await openPage([], {}, { onMeasureProblem });
  const measure = { mmPerPx: 50, unit: 'm', calibratedAt: null } as const;
  const points = [0, 100].map((x) => ({ x, y: 0 }));
  const look = { kind: 'length', measure, scale: 1, name: '', color: '#E3B341' } as const;
  surface.add(createMeasure({ ...look, points }, { pieces: String } as never));
  const objects = surface.storedObjects();
  // The tool is chosen while an ordinary page is open, where it is allowed. Only followAccess()
  // then finds it unavailable on the master page: it calls chooseTool() with the same tool, which
  // falls back to selecting and gives the warning.
  editor.chooseTool('length');
  await surface.show({ ...BLANK, own: [], isMaster: true });
  editor.followAccess();
  expect(editor.store.getState().tool).toBe('select');
  expect(onMeasureProblem).toHaveBeenCalledWith('measures.onMaster');
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
  const [pasted] = surface.storedObjects();
  // The pasted object is no longer a measure, yet still shows its text. It can thus be seen on the
  // master page without being tied to one scale.
  expect(pasted?.sornMeasure).toBeUndefined();
  expect(JSON.stringify(pasted)).toContain('5.00 m');
  // Earlier versions of the program stored dimensions there.
  await surface.show({ ...BLANK, own: objects, isMaster: true });
  changeLook(surface, surface.ownObjects(), { color: '#2F8F57' });
  expect(JSON.stringify(surface.storedObjects())).toContain('5.00 m');
});

test('keeps the rows of a measurement list on a page without measures', async () => {
  const { surface, commands, source } = await openPage([]);
  const measure = { mmPerPx: 10, unit: 'm', calibratedAt: null } as const;
  const words = { legend: 'Measurements', pieces: String };
  // The points are 600 apart, which at 10 mm per unit gives the 6.00 m that the list has to keep.
  const points = [100, 700].map((x) => ({ x, y: 300 }));
  const wall = createMeasure({ kind: 'length', points, measure, scale: 1, name: 'Wall', color: '#E3B341' }, words);
  // Only the list is put on the page, never the wall that it describes. After pasting, its row
  // therefore can't be calculated again from a measure on the page.
  surface.add(createLegend([wall], { x: 10, y: 10 }, { title: words.legend, scale: 1 }));
  const objects = surface.storedObjects();
  await surface.show({ ...BLANK, own: [] });
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
  surface.commit();
  expect(JSON.stringify(surface.storedObjects())).toContain('Wall 6.00 m');
});

test('writes the text of a cell only to this cell when another object is selected', async () => {
  const { surface, editor } = await openPage([{ type: 'rect', id: 'wall', width: 10, height: 10 }]);
  surface.add(createTableObject(createTable(2, 2)));
  const [wall, table] = surface.ownObjects();
  editor.editText(table as FabricObject);
  editor.typeText('Oak');
  // The text is still open here, because closeText() isn't called. The change of selection itself
  // must store it, in the cell where the typing began and not in the other three.
  surface.select([wall as FabricObject]);
  expect(surface.ownObjects()[1]?.sornTable?.cells.map((cell) => cell?.text ?? '')).toEqual(['Oak', '', '', '']);
});

test('duplicates a table with the text that the user is still writing', async () => {
  const { surface, editor, commands } = await openPage([]);
  surface.add(createTableObject(createTable(1, 1)));
  editor.editText(surface.ownObjects()[0] as FabricObject);
  editor.typeText('Oak');
  // The text is not closed first. The duplicate can only contain it if the typed text reaches the
  // table before the copy is made.
  await commands.duplicate();
  expect(surface.ownObjects().map(({ sornTable }) => sornTable?.cells[0]?.text)).toEqual(['Oak', 'Oak']);
});

test('enlarges a table for pasted cells with rows and texts of the same size', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(withTextSize(createTable(1, 1), 40), { width: 400, height: 90 }));
  surface.select(surface.ownObjects());
  // The table has one cell, but the pasted block has two rows. The second row has to be created,
  // and must take over the text size of 40 instead of the default.
  editor.changeTable({ action: 'paste-cells', payload: { cells: [[{ text: 'Oak' }], [{ text: 'Tiles' }]] } });
  const [table] = surface.ownObjects();
  expect(table?.sornTable?.cells).toMatchObject([
    { text: 'Oak', fontSize: 40 },
    { text: 'Tiles', fontSize: 40 },
  ]);
  expect(new Set(table?.sornTable?.rowHeights).size).toBe(1);
});

test('cuts the texts of selected cells, and not their table', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { surface, editor, commands } = await openPage([]);
  const cells = ['Oak', 'Tiles'].map((text) => ({ ...EMPTY_CELL, text }));
  surface.add(createTableObject({ ...createTable(1, 2), cells }));
  surface.select(surface.ownObjects());
  // The end row and end column are included in the selection, so this is just the second cell.
  editor.store.setState({ cells: { row: 0, column: 1, endRow: 0, endColumn: 1, mode: 'cell' } });
  commands.cut();
  expect(surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text ?? '')).toEqual(['Oak', '']);
  // The cut must not fill the program's own clipboard for objects. Otherwise the next paste could
  // insert a whole table instead of the cell.
  expect(copiedObjects('')).toBeNull();
});

test('deselects the cells of a table when another object is added to the selection', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(createTable(1, 2)), new Rect({ width: 10, height: 10 }));
  const [table] = surface.ownObjects();
  surface.select(table ? [table] : []);
  // The cells are set after the table is selected, since a change of the selection clears them.
  // Adding the rectangle then raises the count from 1 to 2, and refresh() drops the cells even if
  // the id is still that of the table.
  editor.store.setState({ cells: { row: 0, column: 0, endRow: 0, endColumn: 0, mode: 'cell' } });
  surface.select(surface.ownObjects());
  expect(editor.store.getState().cells).toBeNull();
});

test('copies, moves and deletes a shape together with its text', async () => {
  const { surface, commands } = await openPage([]);
  const shape = new Rect({ id: 'sofa', width: 100, height: 40 });
  const label = new IText('Sofa', { id: 'label', sornLabelOf: 'sofa' });
  surface.add(shape, label);
  surface.commit();
  surface.select([shape]);
  await commands.duplicate();
  const [, , copy, copiedLabel] = surface.ownObjects();
  // The copied text must refer to the new shape. With the old id it would belong to the original,
  // and would be moved and deleted together with it.
  expect(copiedLabel?.sornLabelOf).toBe(copy?.id);
  // Only the shape is selected, and explicitly so, whatever the duplication has left selected. The
  // text has to follow through its link alone.
  surface.select([shape]);
  const before = [shape.left, label.left];
  commands.nudge(10, 0);
  expect([shape.left, label.left]).toEqual(before.map((left) => left + 10));
  commands.remove();
  expect(surface.ownObjects()).toEqual([copy, copiedLabel]);
});

test('keeps the place and the text of a locked shape', async () => {
  const { surface, commands } = await openPage([{ type: 'rect', id: 'sofa', left: 40, sornLocked: true, width: 9 }]);
  surface.add(new IText('Sofa', { sornLabelOf: 'sofa' }));
  const [shape, label] = surface.ownObjects() as [FabricObject, FabricObject];
  surface.select([shape]);
  commands.nudge(1, 0);
  commands.remove();
  expect(shape.left).toBe(40);
  // The lock is set on the shape only. Its text must nevertheless stay, or the deletion would
  // leave a locked shape without its label.
  expect(surface.ownObjects()).toEqual([shape, label]);
});

test('locks a shape together with its text', async () => {
  const { surface, commands } = await openPage([]);
  surface.add(new Rect({ id: 'sofa', width: 9, height: 9 }), new IText('Sofa', { id: 'label', sornLabelOf: 'sofa' }));
  surface.select(surface.ownObjects().slice(0, 1));
  const locks = () => surface.ownObjects().map(({ sornLocked }) => sornLocked);
  commands.setLocked(true);
  expect(locks()).toEqual([true, true]);
  commands.setLocked(false);
  expect(locks()).toEqual([false, false]);
});

test('erases a shape together with its text', async () => {
  const { surface, editor } = await openPage([]);
  const shape = new Rect({ id: 'sofa', left: 300, top: 200, width: 200, height: 100 });
  surface.add(shape, new IText('Sofa', { id: 'label', sornLabelOf: 'sofa', left: 300, top: 200 }));
  // Without zoom and offset, positions on the page and on the screen are the same.
  surface.view.set({ zoom: 1, panX: 0, panY: 0 });
  editor.chooseTool('eraser');
  const { left, top } = shape.getBoundingRect();
  // The event is fired by hand with just the fields that the handler reads when it isn't panning.
  // A new MouseEvent has button 0, so the handler treats it as the primary button and passes it to
  // the eraser.
  surface.canvas.fire('mouse:down', { e: new MouseEvent('click'), scenePoint: { x: left, y: top } } as never);
  expect(surface.ownObjects()).toEqual([]);
});

test('continues counting after Ctrl+S and undo, and keeps the counted items after Escape and when the user leaves', async () => {
  const { surface, editor, source } = await openPage([]);
  editor.chooseTool('count');
  const click = (x: number) => {
    for (const name of ['mouse:up', 'mouse:move'] as const)
      surface.canvas.fire(name, { e: new MouseEvent('click'), scenePoint: { x, y: 0 } } as never);
  };
  click(10);
  source.settle({ isLeaving: false });
  click(50);
  click(400);
  // While a count is unfinished, undo takes back its last point, the one at 400, and not a whole
  // step. The points at 10 and 50 remain.
  await surface.undo();
  // Escape ends the count and keeps its two points. Since a drawing was ended, cancel() returns
  // before it would change the tool, so the next click starts a second count.
  editor.cancel();
  click(90);
  source.settle({ isLeaving: true });
  expect(surface.ownObjects().map(({ sornMeasure }) => sornMeasure?.points.length)).toEqual([2, 1]);
});

test.each(['text', 'table', 'rect', 'stamp', 'bubble', 'callout'] as const)(
  'keeps a new %s on the page after a click near its edge',
  async (tool) => {
    const { surface, editor } = await openPage([]);
    const page = { width: 1684, height: 1190 };
    // One unit of tolerance on each side, together with the point at -1, allows for outlines and
    // rounding.
    const corner = new Point(page.width + 1, page.height + 1);
    await surface.show({ ...BLANK, ...page, own: [] });
    surface.view.set({ zoom: 1, panX: 0, panY: 0 });
    for (const [clientX, clientY] of [
      [1600, 1180],
      [1600, 20],
    ]) {
      // The tool is chosen again for each click, so that the second round doesn't depend on the
      // tool that is active after the first object.
      editor.chooseTool(tool);
      // Fabric's own handlers are called here instead of firing an event, so Fabric itself works
      // out the position on the page from the client coordinates.
      surface.canvas.__onMouseDown(new MouseEvent('mousedown', { clientX, clientY }));
      surface.canvas.__onMouseUp(new MouseEvent('mouseup', { clientX, clientY }));
      const [object] = surface.selected();
      // The object is checked only after typing, because a long text can make it grow past the
      // edge even if it fitted when it was placed.
      editor.typeText('KCC 22mm, ₩4,850,000');
      editor.closeText();
      expect(object?.isContainedWithinRect(new Point(-1, -1), corner)).toBe(true);
      surface.select([]);
    }
  },
);

test('deselects cells that undo removes, so that the next change does not reach the last row instead', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(withTextSize(createTable(2, 2), 20)));
  surface.commit();
  surface.select(surface.ownObjects());
  editor.store.setState({ cells: { row: 1, column: 0, endRow: 1, endColumn: 0, mode: 'cell' } });
  editor.changeTable({ action: 'change-cells', payload: { textColor: '#ff0000' } });
  await surface.undo();
  // This undo changes only the colour. The table still has two rows, so row 1 exists and its cells
  // stay selected.
  expect(editor.store.getState().cells).toMatchObject({ row: 1 });
  editor.changeTable({ action: 'insert-row' });
  expect(editor.store.getState().cells).toMatchObject({ row: 2 });
  await surface.undo();
  // The undo takes the table back from three rows to two. The selected row 2 no longer exists,
  // since its index isn't below the number of rows, so refresh() clears the cells but keeps the
  // table selected.
  expect(editor.store.getState()).toMatchObject({ selection: { kind: 'table' }, cells: null });
});

test('finds the saved objects of an imported page, which lack fields of the canvas', async () => {
  // Replaces the font loading of the browser, which jsdom doesn't offer.
  Object.assign(document, { fonts: { load: async () => [] } });
  const { background, measure } = BLANK;
  const overlayJson = { objects: [{ type: 'rect', id: 'wall', width: 10, height: 10 }] };
  const page = { id: 'plan', chromeOverrides: {}, canvasBackground: background, measure, overlayJson };
  const look = { masterPage: {}, pageSetup: {}, documentBackground: background };
  const opened = { ...look, activePageId: 'plan', pages: [{ id: 'plan' }], page } as never;
  const store = createStore(() => ({ ...CLOSED_SLIDES, document: opened }));
  const { surface, source, showPage } = await openPage([], { store });
  await showPage();
  // Taken before the door is added, this is the content as the canvas writes it, including fields
  // that the imported rectangle lacks.
  const saved = source.content().overlayJson;
  surface.add(new Rect({ id: 'door', width: 10, height: 10 }));
  surface.commit();
  // The saved state must have the same form as the content, or a comparison would report changes
  // on an untouched page. It must also leave out the door, which has not been saved.
  expect(source.savedOverlay()).toEqual(saved);
});

/**
 * The page that most tests start from. It has no scale, and its 800 by 600 are the basis of the
 * expected positions and widths. The objects are left out, so each call of show() has to add its
 * own.
 */
const BLANK = {
  width: 800,
  height: 600,
  viewKey: 'plan',
  master: [],
  isReadOnly: false,
  background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
  measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
} as const;

/**
 * Builds a real workspace around a minimal session and shows a page with the given objects. The
 * entries of "more" replace parts of the session, and those of "ports" replace the callbacks,
 * because both are spread after the defaults.
 */
async function openPage(own: LooseRecord[], more: object = {}, ports: Partial<WorkspacePorts> = {}) {
  let source: PageSource | null = null;
  const session = {
    store: createStore(() => CLOSED_SLIDES),
    changed() {},
    // The workspace hands over its page source through this call. The tests use it to wait for
    // inserts and to imitate saving and leaving.
    connect(next: PageSource | null) {
      source = next;
    },
    ...more,
  };
  const workspace = createWorkspace(document.createElement('canvas'), session as unknown as SlideSession, {
    words: () => ({ pieces: String }) as never,
    stampLabel: () => '',
    author: () => '',
    choosePictures: async () => [],
    takeFiles() {},
    onFailure() {},
    ...ports,
  });
  await workspace.surface.show({ ...BLANK, own });
  // TypeScript doesn't see the assignment inside connect() and still takes the variable for null,
  // hence the detour through unknown. The source is read once, so a later connect() wouldn't reach
  // the test.
  return { ...workspace, source: source as unknown as PageSource };
}
