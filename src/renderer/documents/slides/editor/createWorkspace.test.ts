// @vitest-environment jsdom
import { type FabricObject, IText, Point, Rect } from 'fabric';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { pause } from '../../../../shared/async/pause.ts';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { createTable, EMPTY_CELL } from '../../../../shared/board/table/tableModel.ts';
import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createScene } from '../../../board/canvas/scene.ts';
import { createLegend, createMeasure } from '../objects/measures.ts';
import { createPin, newReviewMark } from '../objects/reviewMarks.ts';
import { createTableObject, TABLE_BORDER, withTextSize } from '../objects/table.ts';
import type { SlideSession } from '../session/slideSession.ts';
import { CLOSED_SLIDES, type PageSource, type SlideState } from '../session/slideState.ts';
import { type CopiedObjects, copiedObjects } from './clipboard.ts';
import { createWorkspace, type Workspace, type WorkspacePorts } from './createWorkspace.ts';
import { changeLook } from './selectionRecord.ts';

test('restores deleted objects before the page is saved and closed', async () => {
  const { surface, source } = await openPage([{ type: 'rect', id: 'wall', width: 10, height: 10 }]);
  surface.canvas.remove(...surface.ownObjects());
  surface.commit();
  void surface.undo();
  await source.waitForInserts();
  expect(surface.ownObjects().map(({ id }) => id)).toEqual(['wall']);
});

test.each<[string, (surface: Workspace['surface']) => Promise<void>, string[]]>([
  ['cancels photos that are still being added', (surface) => surface.undo(), ['wall']],
  [
    'reverts only what was drawn while photos are being added',
    (surface) => {
      draw(surface, 'door');
      return surface.undo();
    },
    ['wall', 'oak', 'ash'],
  ],
])('undo %s', async (_case, change, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const [oak, ash] = [Promise.withResolvers(), Promise.withResolvers()];
  const imports = [oak.promise, ash.promise];
  const { surface, insertPictures, source } = await openPage([], { importPicture: () => imports.shift() });
  draw(surface, 'wall');
  void insertPictures(['oak', 'ash'].map((name) => new File([name], `${name}.png`)));
  const objectCount = surface.canvas.size();
  oak.resolve({ id: 'oak', width: 10, height: 10 });
  await vi.waitUntil(() => surface.canvas.size() > objectCount);
  await change(surface);
  ash.resolve({ id: 'ash', width: 10, height: 10 });
  await source.waitForInserts();
  expect(shownIds(surface)).toEqual(expected);
});

test('adds the other photos if one of them is damaged', async () => {
  const importPicture = vi
    .fn(async () => ({ id: 'ash', width: 10, height: 10 }))
    .mockRejectedValueOnce(new Error('unreadable'));
  const { surface, insertPictures } = await openPage([], { importPicture });
  await insertPictures(['oak', 'ash'].map((name) => new File([name], `${name}.png`)));
  expect(surface.storedObjects()).toHaveLength(1);
});

test('stores no thumbnail of a page whose images are still being downloaded', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const photo = { type: DRAWING_IMAGE_TYPE, id: 'photo', sornDrawingMediaId: 'photo', width: 10, height: 10 };
  expect((await openPage([photo])).source.preview()).toBeNull();
  expect((await openPage([{ type: 'rect', width: 10, height: 10 }])).source.preview()).not.toBeNull();
});

test('undoes the last edit, and not the photo that has arrived since', async () => {
  const photo = Promise.withResolvers();
  const { surface, insertPictures, source } = await openPage([], { importPicture: () => photo.promise });
  draw(surface, 'wall');
  void insertPictures([new File(['oak'], 'oak.png')]);
  await pause(5);
  draw(surface, 'door');
  photo.resolve({ id: 'oak', width: 10, height: 10 });
  await source.waitForInserts();
  const steps = [shownIds(surface)];
  for (const step of ['undo', 'undo', 'redo', 'redo'] as const) {
    await surface[step]();
    steps.push(shownIds(surface));
  }
  const all = ['wall', 'door', 'oak'];
  expect(steps).toEqual([all, ['wall', 'oak'], ['wall'], ['wall', 'oak'], all]);
});

test.each([
  ['keeps the undo steps of a page that was renamed or moved', 'door', true],
  ['ends the undo history if somebody else has changed the page', 'stairs', false],
])('%s', async (_case, id, expected) => {
  Object.assign(document, { fonts: { load: async () => [] } });
  const store = createStore(() => CLOSED_SLIDES);
  const { surface, source, showPage } = await openPage([], { store });
  await surface.show({ ...BLANK, own: [], key: 0 });
  draw(surface, 'door');
  const overlayJson = JSON.parse(JSON.stringify(source.content().overlayJson).replace('door', id));
  const page = { overlayJson, chromeOverrides: {}, canvasBackground: {} };
  store.setState({ document: { pages: [], page, masterPage: {}, pageSetup: {} } as never });
  store.setState({ canvasVersion: 1 });
  await showPage();
  expect(surface.canUndo()).toBe(expected);
});

test('ends the undo history if an empty page gets another size, for which the steps are wrong', async () => {
  Object.assign(document, { fonts: { load: async () => [] } });
  const store = createStore<SlideState>(() => ({ ...CLOSED_SLIDES, access: 'editing' }));
  const { surface, setMeasure, showPage } = await openPage([], { store });
  const resize = async (width: number, canvasVersion: number) => {
    const canvasBackground = { ...BLANK.background, preset: 'solid' };
    const page = {
      id: 'page',
      overlayJson: { objects: [] },
      chromeOverrides: {},
      measure: BLANK.measure,
      canvasBackground,
    };
    const pageSetup = { width, height: 600 };
    store.setState({ document: { pages: [], page, masterPage: {}, pageSetup } as never, canvasVersion });
    await showPage();
  };
  await resize(800, 1);
  setMeasure({ ...BLANK.measure, mmPerPx: 5 });
  await surface.undo();
  expect(surface.canRedo()).toBe(true);
  await resize(400, 2);
  expect(surface.canRedo()).toBe(false);
});

test('sets the scale after the page has loaded, because the canvas is filled again', async () => {
  const store = createStore(() => CLOSED_SLIDES);
  const { surface, setMeasure } = await openPage([], { store });
  store.setState({ canvasVersion: 1 });
  setMeasure({ ...BLANK.measure, mmPerPx: 5 });
  await surface.show({ ...BLANK, own: [], key: 1 });
  store.setState({});
  expect(surface.page()?.measure.mmPerPx).toBe(5);
});

test('undoes the moves of a held arrow key in one step', async () => {
  const { surface, commands } = await openPage([{ type: 'rect', id: 'wall', left: 40, width: 10, height: 10 }]);
  surface.select(surface.ownObjects());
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
  expect(surface.ownObjects()[0]?.getBoundingRect()).toMatchObject({ left: 700, top: 20 });
});

test('pastes the same table again beside the first one', async () => {
  const { surface, insertTable } = await openPage([]);
  for (let count = 0; count < 3; count += 1) insertTable(createTable(2, 2));
  expect(new Set(surface.ownObjects().map(({ left, top }) => `${left} ${top}`)).size).toBe(3);
});

test.each([
  ['', [0.6, 2.7, 1]],
  [', and makes a wide one smaller', Array<number>(12).fill(1)],
])('pastes a table with columns that are wide enough for its texts%s', async (_case, columnWidths) => {
  const { surface, insertTable } = await openPage([]);
  insertTable({ ...createTable(2, columnWidths.length), columnWidths });
  const [table] = surface.ownObjects();
  const fontSize = table?.sornTable?.cells[0]?.fontSize ?? 0;
  const naturalWidth = columnWidths.reduce((sum, width) => sum + width * 120, 0);
  expect(table?.width).toBeCloseTo((naturalWidth * fontSize) / EMPTY_CELL.fontSize + TABLE_BORDER);
  expect(table?.getBoundingRect().width).toBeLessThan(BLANK.width);
});

test('removes images and texts that were pasted together with one undo', async () => {
  const importPicture = async () => ({ id: 'photo', width: 10, height: 10 });
  const { surface, insertPictures, insertText } = await openPage([], { importPicture });
  insertText('Oak floor', { undoKey: 'first' });
  await insertPictures([new File([], 'oak.png')], undefined, { undoKey: 'second' });
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const text of ['Linen sofa', 'Tiles']) {
    // Long texts take a while.
    vi.advanceTimersByTime(5_000);
    insertText(text, { undoKey: 'second' });
  }
  vi.useRealTimers();
  expect(surface.ownObjects()).toHaveLength(4);
  await surface.undo();
  expect(surface.ownObjects()).toHaveLength(1);
});

test('keeps the arrangement of a moodboard whose photos load later, in one undo step', async () => {
  const photo = Promise.withResolvers();
  const { surface, insertFromBoard, source } = await openPage([], { importPicture: () => photo.promise });
  draw(surface, 'wall');
  const node = (id: string, type: string, [x, y, width, height]: number[], data: object) =>
    ({ id, type, position: { x, y }, style: { width, height }, data }) as BoardNode;
  const textStyle = { fontSize: 32, fontWeight: 700, textAlign: 'left' };
  const nodes = [
    node('mood', 'frameNode', [100, 100, 900, 800], {}),
    { ...node('title', 'textNode', [0, 0, 400, 40], { textHtml: 'Living room', textStyle }), parentId: 'mood' },
    { ...node('sofa', 'mediaNode', [0, 100, 300, 200], { assetId: 'sofa' }), parentId: 'mood' },
    { ...node('caption', 'textNode', [0, 310, 300, 30], { textHtml: 'Linen <b>sofa</b>' }), parentId: 'mood' },
    { ...node('note', 'shapeNode', [500, 100, 300, 200], { textHtml: 'Oak' }), parentId: 'mood' },
  ];
  const readImagesById = async () => new Map([['sofa', new File([], 'sofa.png')]]);
  const copied = { text: '', strokes: [], cards: [], hasImages: true, isPlain: false, boardId: '' as ProjectId };
  insertFromBoard({ ...copied, scene: createScene(nodes), readImagesById, readImages: async () => [] });
  await pause(5);
  photo.resolve({ id: 'sofa', width: 30, height: 20 });
  await source.waitForInserts();

  const [, title, sofa, caption, shape, label] = surface.storedObjects();
  expect(title).toMatchObject({ text: 'Living room', fontWeight: 700 });
  expect(caption).toMatchObject({ text: 'Linen sofa', styles: [{ start: 6, end: 10, style: { fontWeight: 700 } }] });
  expect(Number(title?.fontSize) / Number(caption?.fontSize)).toBeCloseTo(2, 1);
  expect(label).toMatchObject({ text: 'Oak', sornLabelOf: shape?.id });
  const scale = Number(title?.fontSize) / 32;
  const left = Number(title?.left);
  const top = Number(title?.top);
  expect(Number(sofa?.left)).toBeCloseTo(left + 150 * scale, 0);
  expect(Number(sofa?.top)).toBeCloseTo(top + 200 * scale, 0);
  expect(Number(caption?.top)).toBeCloseTo(top + 310 * scale, 0);
  expect(Number(shape?.left)).toBeCloseTo(left + 650 * scale, 0);
  expect(surface.selected()).toHaveLength(5);
  await surface.undo();
  expect(shownIds(surface)).toEqual(['wall']);

  const long = node('long', 'textNode', [0, 0, 240, 4000], { textHtml: 'Oak floor<br>'.repeat(200) });
  insertFromBoard({ ...copied, scene: createScene([long]), readImagesById, readImages: async () => [] });
  expect(surface.storedObjects().at(-1)?.fontSize).toBeCloseTo(40 * surface.markScale(), 0);
});

test('keeps texts readable if a large part of a board is pasted, with captions at their photos', async () => {
  const { surface, insertFromBoard, source } = await openPage([], {
    importPicture: async () => ({ id: 'photo', width: 360, height: 216 }),
  });
  const node = (id: string, type: string, [x, y, width, height]: number[], data: object) =>
    ({ id, type, position: { x, y }, style: { width, height }, data }) as BoardNode;
  const photos = [0, 400, 3640].map((x) => node(`photo${x}`, 'mediaNode', [x, 0, 360, 216], { assetId: 'photo' }));
  const texts = [
    node('title', 'textNode', [0, -30, 360, 24], { textHtml: 'Oak' }),
    node('caption', 'textNode', [0, 222, 360, 24], { textHtml: 'Linen' }),
    node('next', 'textNode', [400, 222, 360, 24], { textHtml: 'Tiles' }),
  ];
  const line = { shape: 'line', strokeWidth: 40, lineDirection: { x: 1, y: 0 } };
  const paste = async (nodes: BoardNode[], cards: BoardNode[] = []) => {
    const hasImages = nodes.some(({ type }) => type === 'mediaNode');
    insertFromBoard({
      ...{ text: '', strokes: [], cards, hasImages, isPlain: false, boardId: '' as ProjectId },
      scene: createScene(nodes),
      readImagesById: async () => new Map(photos.map(({ id }) => [id, new File([], `${id}.png`)])),
      readImages: async () => [],
    });
    await source.waitForInserts();
  };
  await paste([...photos, ...texts, node('line', 'shapeNode', [800, 100, 2000, 8], line)]);
  const objects = surface.ownObjects();
  const boxes = objects.map((object) => object.getBoundingRect());
  const [first, second, , title, caption, next, drawn] = boxes;
  if (!first || !second || !title || !caption || !next || !drawn) throw new Error('Some objects are missing.');
  const smallest = 16 * surface.markScale();
  for (const object of objects.slice(3, 6)) expect(object).toHaveProperty('fontSize', expect.closeTo(smallest, 0));
  expect(title.top + title.height).toBeLessThanOrEqual(first.top + 0.01);
  expect(caption.top).toBeGreaterThanOrEqual(first.top + first.height);
  expect(caption.top - first.top - first.height).toBeLessThan(smallest);
  expect(caption.left + caption.width).toBeLessThanOrEqual(next.left + 0.01);
  expect(next.top).toBeCloseTo(caption.top);
  expect(drawn.width / first.width).toBeGreaterThanOrEqual(2000 / 360);

  // Between two rows of photos, a long caption has no room for several lines.
  const grid = [...photos, node('below', 'mediaNode', [0, 250, 360, 216], { assetId: 'photo' })];
  const textHtml = 'Linen sofa with oak legs and woolen cushions from the new collection';
  await paste([node('long', 'textNode', [0, 222, 360, 24], { textHtml }), ...grid]);
  const [long, , , , below] = surface.ownObjects().slice(-5);
  if (!long || !below) throw new Error('Some objects are missing.');
  const { top, height } = long.getBoundingRect();
  expect(top + height).toBeLessThanOrEqual(below.getBoundingRect().top + 0.01);

  const far = node('far', 'textNode', [4000, 0, 360, 24], { textHtml: 'Stone' });
  const contract = node('contract', 'documentFileNode', [0, 400, 360, 200], { label: 'Contract' });
  await paste([...texts, far, contract], [contract]);
  const stacked = surface.storedObjects().at(-1);
  expect(stacked).toMatchObject({ text: 'Oak\nStone\nLinen\nTiles' });
  expect(stacked?.fontSize).toBeGreaterThan(smallest);
});

test('selects everything that was pasted together, below the texts and tables of the page', async () => {
  const { surface, insertText, insertTable } = await openPage([]);
  const table = insertTable(createTable(2, 2)).getBoundingRect();
  const first = insertText('Oak');
  expect(first.getBoundingRect().top).toBeGreaterThan(table.top + table.height);
  const second = insertText('Linen', { above: [first] });
  expect(surface.selected()).toEqual([first, second]);
  expect(insertText('Tiles').getBoundingRect().top).toBeGreaterThan(second.getBoundingRect().top);
});

test.each([
  ['upper', 5],
  ['lower', 595],
])('moves photos that were dropped at the %s right corner onto the page, and beside each other', async (_corner, y) => {
  const { surface, insertPictures } = await openPage([], { importPicture: async () => PHOTO });
  for (let count = 0; count < 3; count += 1) await insertPictures([new File([], 'oak.png')], { x: 795, y });
  const corner = new Point(BLANK.width + 1, BLANK.height + 1);
  const photos = surface.ownObjects();
  expect(photos.filter((photo) => !photo.isContainedWithinRect(new Point(-1, -1), corner))).toEqual([]);
  expect(new Set(photos.map(({ left }) => left)).size).toBe(3);
});

test('leaves room below several images for the text that is pasted with them', async () => {
  const importPicture = async () => PHOTO;
  const files = ['oak', 'ash', 'elm', 'fir'].map((name) => new File([name], `${name}.png`));
  const lowestImage = async (textBelow: string) => {
    const { surface, insertPictures } = await openPage([], { importPicture });
    await insertPictures(files, undefined, { textBelow });
    return Math.max(...surface.ownObjects().map(({ top }) => top));
  };
  expect(await lowestImage('Oak floor\nLinen sofa')).toBeLessThan(await lowestImage(''));
});

test('pastes the other objects if an image of the copied slides is missing', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { surface, commands, source } = await openPage([]);
  surface.add(new Rect({ id: 'wall', width: 10, height: 10 }));
  const objects = [{ type: 'image', sornDrawingMediaId: 'media_gone' }, ...surface.storedObjects()];
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_deleted', objects });
  await source.waitForInserts();
  expect(surface.ownObjects().map(({ type }) => type)).toEqual(['rect', 'rect']);
});

test('stores the copy of an image that is still loading with its own id', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const photo = { type: DRAWING_IMAGE_TYPE, id: 'photo', sornDrawingMediaId: 'photo', width: 10, height: 10 };
  const { surface, commands } = await openPage([photo]);
  surface.select(surface.ownObjects());
  await commands.duplicate();
  const ids = surface.storedObjects().map(({ id }) => id);
  expect([ids.length, new Set(ids).size]).toEqual([2, 2]);
});

test('leaves grouped and ungrouped objects below the stamp that lies on them', async () => {
  const rect = (id: string, sornTool = 'shape') => ({ type: 'rect', id, sornTool, width: 10, height: 10 });
  const { surface, commands } = await openPage([rect('floor'), rect('wall'), rect('sofa'), rect('ok', 'review-stamp')]);
  const shown = () => surface.ownObjects().map(({ id, sornTool }) => (sornTool === 'object-group' ? 'group' : id));
  surface.select(surface.ownObjects().slice(1, 3));
  commands.group();
  expect(shown()).toEqual(['floor', 'group', 'ok']);
  commands.ungroup();
  expect(shown()).toEqual(['floor', expect.any(String), expect.any(String), 'ok']);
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
  const objects = surface.ownObjects();
  const dimensions = objects.slice(1, 3);
  surface.select(objects);
  commands.group();
  expect(onUngroupable).toHaveBeenCalledOnce();
  expect(surface.ownObjects()).toEqual(objects);
  surface.select(objects.filter((object) => !dimensions.includes(object)));
  commands.group();
  expect(surface.ownObjects().slice(1)).toEqual(dimensions);
});

test('keeps the undo history of a page whose table is drawn again', async () => {
  const table = createTable(2, 3);
  const { surface } = await openPage([]);
  const page = { ...BLANK, own: [], historyKey: 'page' };
  await surface.show(page);
  surface.add(createTableObject(withTextSize(table, 17), { width: 1000 / 3, height: 100 / 3 }));
  surface.commit();
  const own = JSON.parse(JSON.stringify(surface.storedObjects()));
  await surface.show({ ...BLANK, own: [], historyKey: 'other' });
  await surface.show({ ...page, own });
  expect(surface.canUndo()).toBe(true);
});

test('gives review marks that are pasted at the same time different numbers and places', async () => {
  const { surface, commands, source } = await openPage([]);
  surface.add(createPin({ x: 10, y: 10 }, newReviewMark(1, ''), undefined, 1));
  const copied = { objects: surface.storedObjects() } as unknown as CopiedObjects;
  void commands.paste(copied);
  void commands.paste(copied);
  await source.waitForInserts();
  const marks = surface.ownObjects();
  expect(marks.map(({ sornReview }) => sornReview?.number)).toEqual([1, 2, 3]);
  expect(new Set(marks.map(({ left }) => left)).size).toBe(3);
});

test.each([
  ['a length on a page without a scale', 'length', null, '5.00 m'],
  ['a length on a page with another scale', 'length', 20, '5.00 m'],
  ['a count', 'count', 20, '2'],
] as const)('pastes %s with the same value, and keeps the scale of the page', async (_case, kind, mmPerPx, label) => {
  const { surface, commands, source } = await openPage([]);
  const measure = { mmPerPx: 50, unit: 'm', calibratedAt: null } as const;
  const points = [0, 100].map((x) => ({ x, y: 0 }));
  const look = { measure, scale: 1, name: '', color: '#E3B341' };
  surface.add(createMeasure({ ...look, kind, points }, { pieces: String } as never));
  const objects = surface.storedObjects();
  await surface.show({ ...BLANK, own: [], measure: { ...measure, mmPerPx } });
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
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
  editor.chooseTool('length');
  await surface.show({ ...BLANK, own: [], isMaster: true });
  editor.followAccess();
  expect(editor.store.getState().tool).toBe('select');
  expect(onMeasureProblem).toHaveBeenCalledWith('measures.onMaster');
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
  const [pasted] = surface.storedObjects();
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
  const points = [100, 700].map((x) => ({ x, y: 300 }));
  const wall = createMeasure({ kind: 'length', points, measure, scale: 1, name: 'Wall', color: '#E3B341' }, words);
  surface.add(createLegend([wall], { x: 10, y: 10 }, { title: words.legend, scale: 1 }));
  const objects = surface.storedObjects();
  await surface.show({ ...BLANK, own: [] });
  void commands.paste({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  await source.waitForInserts();
  surface.commit();
  expect(JSON.stringify(surface.storedObjects())).toContain('Wall 6.00 m');
});

test.each([
  ['fits a plan of a larger page on the page, with its dimensions', 1600, 1600, 800],
  ['keeps the size of a photo that extends beyond pages of the same size', 800, 1200, 1200],
])('%s', async (_case, pageWidth, width, expectedWidth) => {
  const { surface, commands, source } = await openPage([]);
  const measure = { mmPerPx: 10, unit: 'm', calibratedAt: null } as const;
  const size = { width: pageWidth, height: (pageWidth * 3) / 4 };
  await surface.show({ ...BLANK, ...size, own: [], measure });
  const points = [100, 700].map((x) => ({ x, y: 300 }));
  surface.add(
    new Rect({ id: 'plan', left: pageWidth / 2, top: 300, width, height: 500, strokeWidth: 0 }),
    createMeasure({ kind: 'length', points, measure, scale: 1, name: '', color: '#E3B341' }, {
      pieces: String,
    } as never),
  );
  surface.select(surface.ownObjects());
  commands.copy();
  await surface.show({ ...BLANK, width: 800, height: 600, own: [] });
  void commands.paste(copiedObjects('') as CopiedObjects);
  await source.waitForInserts();
  surface.canvas.discardActiveObject();
  const [plan, length] = surface.ownObjects();
  const box = plan?.getBoundingRect();
  expect([box?.width, box && box.left + box.width / 2]).toEqual([expectedWidth, 400]);
  expect(JSON.stringify(length?.toObject())).toContain('"6.00 m"');
});

test('writes the text of a cell only to this cell, also if another object is selected before the field closes', async () => {
  const { surface, editor } = await openPage([{ type: 'rect', id: 'wall', width: 10, height: 10 }]);
  surface.add(createTableObject(createTable(2, 2)));
  const [wall, table] = surface.ownObjects();
  editor.editText(table as FabricObject);
  surface.select([wall as FabricObject]);
  editor.store.getState().openText?.done('Oak');
  expect(surface.ownObjects()[1]?.sornTable?.cells.map((cell) => cell?.text ?? '')).toEqual(['Oak', '', '', '']);
});

test('enlarges a table for pasted cells with rows and texts of the same size', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(withTextSize(createTable(1, 1), 40), { width: 400, height: 90 }));
  surface.select(surface.ownObjects());
  editor.changeTable({ action: 'paste-cells', payload: { cells: [[{ text: 'Oak' }], [{ text: 'Tiles' }]] } });
  const [table] = surface.ownObjects();
  expect(table?.sornTable?.cells).toMatchObject([
    { text: 'Oak', fontSize: 40 },
    { text: 'Tiles', fontSize: 40 },
  ]);
  expect(new Set(table?.sornTable?.rowHeights).size).toBe(1);
});

test('makes a cell bold with a shortcut while the user types in it, and leaves it open', async () => {
  const { surface, editor } = await openPage([]);
  const table = createTableObject(withTextSize(createTable(1, 2), 20));
  surface.add(table);
  surface.select([table]);
  const weights = () => surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.fontWeight);
  editor.editText(table);
  editor.toggleFieldStyle('bold');
  expect([weights(), editor.store.getState().openText?.label]).toEqual([[700, 400], 'table.cell']);
  editor.toggleFieldStyle('bold');
  expect(weights()).toEqual([400, 400]);
});

test('cuts the texts of selected cells, and not their table', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { surface, editor, commands } = await openPage([]);
  const cells = ['Oak', 'Tiles'].map((text) => ({ ...EMPTY_CELL, text }));
  surface.add(createTableObject({ ...createTable(1, 2), cells }));
  surface.select(surface.ownObjects());
  editor.store.setState({ cells: { row: 0, column: 1, endRow: 0, endColumn: 1, mode: 'cell' } });
  commands.cut();
  expect(surface.ownObjects()[0]?.sornTable?.cells.map((cell) => cell?.text ?? '')).toEqual(['Oak', '']);
  expect(copiedObjects('')).toBeNull();
});

test('deselects the cells of a table when another object is added to the selection', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(createTable(1, 2)), new Rect({ width: 10, height: 10 }));
  const [table] = surface.ownObjects();
  surface.select(table ? [table] : []);
  editor.store.setState({ cells: { row: 0, column: 0, endRow: 0, endColumn: 0, mode: 'cell' } });
  surface.select(surface.ownObjects());
  expect(editor.store.getState().cells).toBeNull();
});

test('keeps a text open while pasted objects arrive, and pastes them again', async () => {
  const { surface, editor, commands, source } = await openPage([]);
  surface.add(new Rect({ width: 10, height: 10 }));
  surface.select(surface.ownObjects());
  commands.copy();
  const copied = copiedObjects('') as CopiedObjects;
  const text = new IText('Living room');
  surface.add(text);
  void commands.paste(copied);
  editor.editText(text);
  await source.waitForInserts();
  expect(text.isEditing).toBe(true);
  expect(copiedObjects('')?.objects).toHaveLength(1);
  // Stops the blinking cursor.
  text.exitEditing();
});

test.each([0, 1])('copies, moves and deletes a shape together with its text (selected: %i)', async (selected) => {
  const { surface, commands } = await openPage([]);
  const shape = new Rect({ id: 'sofa', width: 100, height: 40 });
  const label = new IText('Sofa', { id: 'label', sornLabelOf: 'sofa' });
  surface.add(shape, label);
  surface.commit();
  const clicked = [shape, label].slice(selected, selected + 1);
  surface.select(clicked);
  await commands.duplicate();
  const [, , copy, copiedLabel] = surface.ownObjects();
  expect(copiedLabel?.sornLabelOf).toBe(copy?.id);
  surface.select(clicked);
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
  expect(surface.ownObjects()).toEqual([shape, label]);
});

test.each([0, 1])('locks a shape together with its text (selected: %i)', async (selected) => {
  const { surface, commands } = await openPage([]);
  surface.add(new Rect({ id: 'sofa', width: 9, height: 9 }), new IText('Sofa', { id: 'label', sornLabelOf: 'sofa' }));
  surface.select(surface.ownObjects().slice(selected, selected + 1));
  const locks = () => surface.ownObjects().map(({ sornLocked }) => sornLocked);
  commands.setLocked(true);
  expect(locks()).toEqual([true, true]);
  commands.setLocked(false);
  expect(locks()).toEqual([false, false]);
});

test.each([
  ['together with its text', false, []],
  ['without its locked text', true, ['label']],
])('erases a shape %s', async (_case, sornLocked, remaining) => {
  const { surface, editor } = await openPage([]);
  const shape = new Rect({ id: 'sofa', left: 300, top: 200, width: 200, height: 100 });
  surface.add(shape, new IText('Sofa', { id: 'label', sornLabelOf: 'sofa', sornLocked, left: 300, top: 200 }));
  surface.view.set({ zoom: 1, panX: 0, panY: 0 });
  editor.chooseTool('eraser');
  const { left, top } = shape.getBoundingRect();
  surface.canvas.fire('mouse:down', { e: new MouseEvent('click'), scenePoint: { x: left, y: top } } as never);
  expect(surface.ownObjects().map(({ id }) => id)).toEqual(remaining);
});

test('continues counting after Ctrl+S, and keeps the counted items after Escape and when the user leaves', async () => {
  const { surface, editor, source } = await openPage([]);
  editor.chooseTool('count');
  const click = (x: number) => {
    for (const name of ['mouse:up', 'mouse:move'] as const)
      surface.canvas.fire(name, { e: new MouseEvent('click'), scenePoint: { x, y: 0 } } as never);
  };
  click(10);
  expect(editor.store.getState().canUndo).toBe(true);
  source.settle({ isLeaving: false });
  click(50);
  editor.cancel();
  click(90);
  source.settle({ isLeaving: true });
  expect(surface.ownObjects().map(({ sornMeasure }) => sornMeasure?.points.length)).toEqual([2, 1]);
});

test('copies an image of the selection for boards, unless it only has texts', async () => {
  const drawn = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockReturnValue();
  const { surface, commands } = await openPage([]);
  const [text, wall] = [new IText('Oak'), new Rect({ width: 10, height: 10 })];
  surface.add(text, wall);
  surface.select([text]);
  commands.copy();
  expect(drawn).not.toHaveBeenCalled();
  surface.select([text, wall]);
  commands.copy();
  expect(drawn).toHaveBeenCalledOnce();
});

test('copies the image of a shape together with its text', async () => {
  const toBlob = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockReset();
  const { surface, commands } = await openPage([]);
  const place = { left: 300, top: 200, strokeWidth: 0 };
  const shape = new Rect({ id: 'sofa', width: 100, height: 40, fill: '#ffffff', ...place });
  surface.add(shape, new Rect({ sornLabelOf: 'sofa', width: 20, height: 20, fill: '#ff0000', ...place }));
  surface.view.set({ zoom: 0.5, panX: 70, panY: -900 });
  surface.select([shape]);
  commands.copy();
  const image = toBlob.mock.contexts[0] as HTMLCanvasElement;
  const colorAt = (x: number, y: number) => [...(image.getContext('2d')?.getImageData(x, y, 1, 1).data ?? [])];
  expect([image.width, image.height]).toEqual([200, 80]);
  expect([colorAt(100, 40), colorAt(10, 10)]).toEqual([
    [255, 0, 0, 255],
    [255, 255, 255, 255],
  ]);
});

test.each(['text', 'table', 'rect', 'stamp', 'bubble', 'callout'] as const)(
  'keeps a new %s on the page after a click near its edge',
  async (tool) => {
    const { surface, editor } = await openPage([]);
    const page = { width: 1684, height: 1190 };
    const corner = new Point(page.width + 1, page.height + 1);
    await surface.show({ ...BLANK, ...page, own: [] });
    surface.view.set({ zoom: 1, panX: 0, panY: 0 });
    for (const [clientX, clientY] of [
      [1600, 1180],
      [1600, 20],
    ]) {
      editor.chooseTool(tool);
      surface.canvas.__onMouseDown(new MouseEvent('mousedown', { clientX, clientY }));
      surface.canvas.__onMouseUp(new MouseEvent('mouseup', { clientX, clientY }));
      const [object] = surface.selected();
      editor.store.getState().openText?.done('KCC 22mm, ₩4,850,000');
      expect(object?.isContainedWithinRect(new Point(-1, -1), corner)).toBe(true);
      surface.select([]);
    }
  },
);

test('writes what is typed after a click with the pin tool as the comment of the pin', async () => {
  const { surface, editor } = await openPage([]);
  const place = (clientX: number) => {
    surface.canvas.__onMouseDown(new MouseEvent('mousedown', { clientX }));
    surface.canvas.__onMouseUp(new MouseEvent('mouseup', { clientX }));
  };
  const openText = () => editor.store.getState().openText;
  editor.chooseTool('pin');
  place(100);
  openText()?.done('Move the wall');
  place(300);
  openText()?.done('');
  expect(surface.ownObjects().map(({ sornReview }) => sornReview?.memo)).toEqual(['Move the wall', '']);
  // Without the pin, or with another tool, letters are shortcuts again.
  await surface.undo();
  expect(openText()).toBeNull();
  place(300);
  expect(openText()).toMatchObject({ isWaiting: true });
  editor.cancel();
  expect(openText()).toBeNull();
});

test('deselects cells that undo removes, so that the next change does not reach the last row instead', async () => {
  const { surface, editor } = await openPage([]);
  surface.add(createTableObject(withTextSize(createTable(2, 2), 20)));
  surface.commit();
  surface.select(surface.ownObjects());
  editor.store.setState({ cells: { row: 1, column: 0, endRow: 1, endColumn: 0, mode: 'cell' } });
  editor.changeTable({ action: 'change-cells', payload: { textColor: '#ff0000' } });
  await surface.undo();
  expect(editor.store.getState().cells).toMatchObject({ row: 1 });
  editor.changeTable({ action: 'insert-row' });
  expect(editor.store.getState().cells).toMatchObject({ row: 2 });
  await surface.undo();
  expect(editor.store.getState()).toMatchObject({ selection: { kind: 'table' }, cells: null });
});

test.each<[string, { draws: boolean; opens: string }, boolean]>([
  ['restores a deleted page after another one was opened', { draws: false, opens: 'hall' }, true],
  ['does not restore a page that was deleted before a drawing on another page', { draws: true, opens: 'hall' }, false],
  ['does not restore a page that was deleted before the open one was renamed', { draws: false, opens: 'plan' }, false],
])('undo %s', async (_case, { draws, opens }, isRestored) => {
  const store = createStore(() => CLOSED_SLIDES);
  const show = (activePageId: string) =>
    store.setState(({ canvasVersion }) => ({ document: { activePageId } as never, canvasVersion: canvasVersion + 1 }));
  const changePages = vi.fn(async () => show('plan'));
  show('plan');
  const { surface, pageTrash } = await openPage([], { store, changePages, openPage: async () => {} });
  await pageTrash.remove('attic', 'plan');
  await surface.show({ ...BLANK, own: [], key: store.getState().canvasVersion });
  if (draws) {
    surface.add(new Rect({ width: 10, height: 10 }));
    surface.commit();
  }
  show(opens);
  await surface.show({ ...BLANK, own: [], key: store.getState().canvasVersion });
  await surface.undo();
  expect(changePages).toHaveBeenCalledTimes(isRestored ? 2 : 1);
});

test('undoes the move of a page after the drawings that followed it, and before those that preceded it', async () => {
  const { surface, draw, move, undo, order } = await openThreePages({ objects: [] });
  draw('wall');
  await move('attic', 0);
  draw('door');
  const steps = [];
  for (let step = 0; step < 3; step += 1) {
    await undo();
    steps.push([order()?.[0], surface.ownObjects().length]);
  }
  expect(steps).toEqual([
    ['attic', 1],
    ['plan', 1],
    ['plan', 0],
  ]);
});

test('undoes the moves of pages while an imported page is open, whose objects lack fields of the canvas', async () => {
  const { move, undo, order } = await openThreePages({
    objects: [{ type: 'rect', id: 'wall', width: 10, height: 10 }],
  });
  await move('attic', 0);
  await move('hall', 0);
  expect(order()).toEqual(['hall', 'attic', 'plan']);
  await undo();
  await undo();
  expect(order()).toEqual(['plan', 'hall', 'attic']);
});

test('finds the saved objects of an imported page, which lack fields of the canvas', async () => {
  const { draw, source } = await openThreePages({ objects: [{ type: 'rect', id: 'wall', width: 10, height: 10 }] });
  const saved = source.content().overlayJson;
  draw('door');
  expect(source.savedOverlay()).toEqual(saved);
});

function draw(surface: Workspace['surface'], id: string): void {
  surface.add(new Rect({ id, width: 10, height: 10 }));
  surface.commit();
}

const shownIds = (surface: Workspace['surface']) =>
  surface.storedObjects().map(({ sornDrawingMediaId, id }) => sornDrawingMediaId ?? id);

async function openThreePages(stored: object) {
  Object.assign(document, { fonts: { load: async () => [] } });
  const store = createStore(() => CLOSED_SLIDES);
  let overlayJson = stored;
  const showDocument = (ids: string[]) => {
    const { background, measure } = BLANK;
    const page = { id: 'plan', chromeOverrides: {}, canvasBackground: background, measure, overlayJson };
    const look = { masterPage: {}, pageSetup: {}, documentBackground: background };
    store.setState(({ canvasVersion }) => ({
      document: { ...look, activePageId: 'plan', pages: ids.map((id) => ({ id })), page } as never,
      canvasVersion: canvasVersion + 1,
    }));
  };
  const { surface, source, showPage, pageMoves } = await openPage([], {
    store,
    changed() {
      overlayJson = JSON.parse(JSON.stringify(source.content().overlayJson));
    },
    changePages: async ({ pageIds }: { pageIds: string[] }) => showDocument(pageIds),
  });
  /** As in the app, the canvas is filled again only after the answer to a change. */
  const fillCanvas = async () => {
    if (surface.page()?.key !== store.getState().canvasVersion) await showPage();
  };
  showDocument(['plan', 'hall', 'attic']);
  await fillCanvas();
  return {
    surface,
    source,
    draw: (id: string) => draw(surface, id),
    move: (pageId: string, index: number) => pageMoves.move(pageId, index).then(fillCanvas),
    undo: () => surface.undo().then(fillCanvas),
    order: () => store.getState().document?.pages.map(({ id }) => id),
  };
}

/** It has the size of the outline that is shown instead, because tests can't load images. */
const PHOTO = { id: 'photo', width: 240, height: 160 };

const BLANK = {
  width: 800,
  height: 600,
  viewKey: 'plan',
  master: [],
  isReadOnly: false,
  background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
  measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
} as const;

async function openPage(own: LooseRecord[], more: object = {}, ports: Partial<WorkspacePorts> = {}) {
  let source: PageSource | null = null;
  const session = {
    store: createStore(() => CLOSED_SLIDES),
    changed() {},
    connect(next: PageSource | null) {
      source = next;
    },
    ...more,
  };
  const {
    surface,
    editor,
    commands,
    pageMoves,
    pageTrash,
    insertPictures,
    insertFromBoard,
    insertText,
    insertTable,
    setMeasure,
    showPage,
  } = createWorkspace(document.createElement('canvas'), session as unknown as SlideSession, {
    words: () => ({ pieces: String }) as never,
    stampLabel: () => '',
    author: () => '',
    choosePictures: async () => [],
    onFailure() {},
    ...ports,
  });
  await surface.show({ ...BLANK, own });
  return {
    surface,
    editor,
    commands,
    pageMoves,
    pageTrash,
    insertPictures,
    insertFromBoard,
    insertText,
    insertTable,
    setMeasure,
    showPage,
    source: source as unknown as PageSource,
  };
}
