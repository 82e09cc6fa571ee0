// @vitest-environment jsdom
import { FabricImage, type FabricObject, FabricText, Point, type XY } from 'fabric';
import { beforeAll, expect, test, vi } from 'vitest';
import type { PendingInsert } from '../../../../shared/async/cancelableInserts.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { createBubble } from '../objects/bubble.ts';
import { createMeasure, measurePointsOnCanvas } from '../objects/measures.ts';
import { createPin, newReviewMark } from '../objects/reviewMarks.ts';
import { createRegion, createShape, rectanglePoints } from '../objects/shapes.ts';
import { copiedObjects } from './clipboard.ts';
import { createObjectCommands } from './objectCommands.ts';
import { changeLook } from './selectionRecord.ts';

/** The walls are 300 px long. On the first floor, 1 px is 10 mm; on the second floor, whose scale was set last, 20 mm. */
const FIRST = '3,000 mm from 50,100';
const SECOND = '6,000 mm from 550,100';
const PAGE = {
  width: 1000,
  height: 800,
  own: [],
  master: [],
  viewKey: '',
  background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
  measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
  isReadOnly: false,
} as const;

beforeAll(() => {
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(function (this: HTMLImageElement) {
    queueMicrotask(() => this.onload?.(new Event('load')));
  });
});

type Wall = readonly [start: XY, end: XY];

const lineAt = (x: number, y = 100): Wall => [
  { x, y },
  { x: x + 300, y },
];

const verticalLineAt = (x: number): Wall => [
  { x, y: 50 },
  { x, y: 350 },
];

const imageOf = (id: string, left: number) =>
  new FabricImage(new Image(), { id, left, top: 200, width: 400, height: 400, sornDrawingMediaId: id });

/** Its file is missing, so only its outline is shown. */
const MISSING = {
  ...{ id: 'missing', type: 'sorn-drawing-image', sornDrawingMediaId: `media_${'ab'.repeat(16)}` },
  ...{ left: 500, top: 500, width: 200, height: 200 },
};

async function openFloors() {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async (id) => (id === MISSING.sornDrawingMediaId ? null : 'image'),
    onChange() {},
    onSelection() {},
    onView() {},
  });
  await surface.show(PAGE);
  const find = (id: string) => surface.ownObjects().find((object) => object.id === id) as FabricObject;
  const commands = createObjectCommands(surface, {
    mediaAddress: async () => 'image',
    readMedia: async () => null,
    adoptMedia: async (_source, id) => id as never,
    source: { documentSpace: { kind: 'personal' }, documentId: 'drawing_1' },
    numberBase: () => 0,
    author: () => '',
    onFailure(error) {
      throw error;
    },
  });
  const setScale = (mmPerPx: number, x: number, y?: number) =>
    surface.setMeasure({ mmPerPx, unit: 'mm', calibratedAt: new Date(mmPerPx).toISOString() }, lineAt(x, y));
  const measure = (points: Wall) => {
    const look = { kind: 'length', points, name: '', color: '#000000', scale: 1 } as const;
    const scale = surface.scaleAt(look);
    if (scale) surface.add(createMeasure({ ...look, ...scale }, { pieces: String }));
    surface.commit();
  };
  const insert: PendingInsert = {
    startedAt: Date.now(),
    signal: new AbortController().signal,
    apply: (place) => place(false),
  };
  const floors = {
    surface,
    commands,
    find,
    setScale,
    measure,
    select: (...ids: string[]) => surface.select(ids.map(find)),
    paste: () => commands.paste(copiedObjects('') as never, insert),
    duplicate: () => commands.duplicate(insert),
    /** Changes the selected object as the user does with the mouse. */
    change(fields: Partial<FabricObject>) {
      surface.canvas.getActiveObject()?.set(fields);
      surface.commit();
    },
    wallOf: (text: string) =>
      surface
        .ownObjects()
        .find((object) => object.sornMeasure && JSON.stringify(object).includes(text)) as FabricObject,
    walls: () =>
      surface.ownObjects().flatMap((object) => {
        const [start] = (object.sornMeasure && measurePointsOnCanvas(object, 2)) || [];
        const text = /"text":"([^"]+)"/.exec(JSON.stringify(object))?.[1];
        return start ? [`${text} from ${Math.round(start.x)},${Math.round(start.y)}`] : [];
      }),
  };
  surface.add(
    imageOf('first', 200),
    imageOf('second', 700),
    new FabricText('1F', { id: 'title', left: 200, top: 450 }),
  );
  setScale(10, 50);
  setScale(20, 550);
  measure(lineAt(50));
  measure(lineAt(550));
  return floors;
}

function withoutLinkOfMeasure({ sornMeasure, ...object }: LooseRecord): LooseRecord {
  const { mmPerPx: _scale, unit: _unit, planId: _plan, ...earlier } = recordOf(sornMeasure);
  return { ...object, ...(sornMeasure !== undefined && { sornMeasure: earlier }) };
}

type Floors = Awaited<ReturnType<typeof openFloors>>;

const group = (floors: Floors, ...ids: string[]) => {
  floors.select(...ids);
  floors.commands.group();
};

test.each<[string, (floors: Floors) => unknown, string[]]>([
  ['nothing was changed', () => {}, [FIRST, SECOND]],
  [
    'the plan was grouped with its title before the wall was measured',
    (floors) => {
      floors.surface.canvas.remove(floors.wallOf('3,000'));
      group(floors, 'first', 'title');
      floors.measure(lineAt(50));
    },
    [SECOND, FIRST],
  ],
  [
    'the group of both plans was moved and halved',
    (floors) => {
      group(floors, 'first', 'second');
      floors.change({ left: 225, top: 100, scaleX: 0.5, scaleY: 0.5 });
    },
    ['3,000 mm from 25,50', '6,000 mm from 275,50'],
  ],
  [
    'the plan was grouped, ungrouped and moved',
    (floors) => {
      group(floors, 'first', 'title');
      floors.commands.ungroup();
      floors.select('first');
      floors.change({ top: 300 });
    },
    ['3,000 mm from 50,200', SECOND],
  ],
  [
    'the copy of its group was moved',
    async (floors) => {
      group(floors, 'first', 'title');
      await floors.duplicate();
      floors.change({ top: 600 });
    },
    [FIRST, SECOND],
  ],
  [
    'the plan was replaced by one with another scale, which was then moved',
    (floors) => {
      floors.select('first');
      floors.commands.remove();
      floors.surface.add(imageOf('new', 200));
      floors.surface.commit();
      floors.setScale(70, 50);
      floors.select('new');
      floors.change({ top: 600 });
    },
    ['21,000 mm from 50,500', SECOND],
  ],
  [
    'it was beside a plan that was deleted, and its neighbor got a new scale',
    (floors) => {
      floors.measure(verticalLineAt(420));
      floors.select('first');
      floors.commands.remove();
      floors.setScale(70, 550);
    },
    [FIRST, '21,000 mm from 550,100', '3,000 mm from 420,50'],
  ],
  [
    'all plans were deleted, and the scale of the page was set',
    (floors) => {
      floors.select('first', 'second');
      floors.commands.remove();
      floors.setScale(70, 50);
    },
    [FIRST, '21,000 mm from 550,100'],
  ],
  [
    'the file of its plan is missing, and the scale of an image in front of it was set',
    async (floors) => {
      const { surface } = floors;
      const own = surface.storedObjects().map((object) => ({
        ...object,
        ...(object.id === 'first' && { sornDrawingMediaId: MISSING.sornDrawingMediaId }),
      }));
      await surface.show({ ...PAGE, own });
      surface.add(imageOf('photo', 200));
      floors.setScale(70, 50);
    },
    [FIRST, SECOND],
  ],
  [
    'the plan was cut, pasted and moved',
    async (floors) => {
      floors.select('first');
      floors.commands.cut();
      await floors.paste();
      floors.change({ top: 300 });
    },
    ['3,000 mm from 50,200', SECOND],
  ],
  [
    'the dimension was moved onto the other plan',
    (floors) => {
      floors.surface.select([floors.wallOf('3,000')]);
      floors.surface.canvas.getActiveObject()?.set({ left: 700, top: 300 });
      floors.surface.commit();
    },
    ['3,000 mm from 550,300', SECOND],
  ],
  [
    'other dimension lines were drawn beside the plans, and the scale was corrected with one of them',
    (floors) => {
      floors.measure(lineAt(50, 450));
      floors.measure(lineAt(300, 450));
      floors.setScale(30, 550, 450);
    },
    [FIRST, '9,000 mm from 550,100', '3,000 mm from 50,450', '300 px from 300,450'],
  ],
  ['the scale of the other plan was corrected', (floors) => floors.setScale(30, 550), [FIRST, '9,000 mm from 550,100']],
  [
    'the plan was stretched in one direction',
    (floors) => {
      floors.select('first');
      floors.change({ scaleX: 0.5 });
    },
    ['3,000 mm from 125,100', SECOND],
  ],
  [
    'the plan was stretched in one direction before other walls were measured',
    (floors) => {
      floors.select('first');
      floors.change({ scaleX: 0.5 });
      floors.measure([
        { x: 125, y: 300 },
        { x: 275, y: 300 },
      ]);
      floors.measure(verticalLineAt(125));
    },
    ['3,000 mm from 125,100', SECOND, '3,000 mm from 125,300', '3,000 mm from 125,50'],
  ],
  [
    'the plan was stretched in one direction before its scale was corrected',
    (floors) => {
      floors.measure(verticalLineAt(50));
      floors.select('first');
      floors.change({ scaleX: 0.5 });
      // The horizontal wall is now 150 px long.
      floors.setScale(40, 50);
    },
    ['6,000 mm from 125,100', SECOND, '6,000 mm from 125,50'],
  ],
  [
    'the plan got its scale while it was stretched, and another one after its proportions were restored',
    (floors) => {
      floors.measure(verticalLineAt(50));
      floors.select('first');
      floors.change({ scaleX: 0.5 });
      floors.setScale(40, 50);
      floors.select('first');
      floors.change({ scaleX: 1 });
      floors.setScale(20, 50);
    },
    ['6,000 mm from 50,100', SECOND, '6,000 mm from 50,50'],
  ],
  [
    'the dimension was copied alone to a page without a scale',
    async (floors) => {
      floors.surface.select([floors.wallOf('3,000')]);
      floors.commands.copy();
      await floors.surface.show(PAGE);
      await floors.paste();
    },
    [FIRST],
  ],
  [
    'the dimension was copied alone to a page with another plan, whose scale was then set',
    async (floors) => {
      floors.surface.select([floors.wallOf('3,000')]);
      floors.commands.copy();
      await floors.surface.show(PAGE);
      floors.surface.add(imageOf('other', 200));
      await floors.paste();
      floors.setScale(70, 50);
    },
    ['21,000 mm from 50,100'],
  ],
  [
    'the page was stored by an earlier version, which only knew the scale of the page',
    async (floors) => {
      const { surface } = floors;
      floors.setScale(20, 50);
      const own = surface.storedObjects().map(withoutLinkOfMeasure);
      await surface.show({ ...PAGE, own, measure: { mmPerPx: 20, unit: 'mm', calibratedAt: null } });
      floors.setScale(30, 550);
      floors.select('first');
      floors.change({ top: 300 });
    },
    ['6,000 mm from 50,200', '9,000 mm from 550,100'],
  ],
  [
    'it was far from the only plan of a page that was stored by an earlier version',
    async (floors) => {
      const { surface } = floors;
      surface.canvas.remove(floors.find('second'), floors.wallOf('6,000'));
      floors.measure(lineAt(50, 700));
      const own = surface.storedObjects().map(({ sornPlanScale: _scale, ...object }) => ({
        ...withoutLinkOfMeasure(object),
        ...(object.id === 'first' && { sornLocked: true }),
      }));
      await surface.show({
        ...PAGE,
        own,
        measure: { mmPerPx: 20, unit: 'mm', calibratedAt: '2026-01-01T00:00:00.000Z' },
      });
      floors.setScale(30, 50);
    },
    ['9,000 mm from 50,100', '9,000 mm from 50,700'],
  ],
])('a dimension keeps its value and its wall if %s', async (_case, change, expected) => {
  const floors = await openFloors();
  await change(floors);
  const { surface, walls } = floors;
  changeLook(
    surface,
    surface.ownObjects().filter(({ sornMeasure }) => sornMeasure),
    { color: '#2F8F57' },
  );
  surface.commit();
  expect(walls()).toEqual(expected);
  const isSamePage = surface.ownObjects().some(({ id }) => id === 'second');
  while (surface.canUndo()) await surface.undo();
  while (surface.canRedo()) await surface.redo();
  if (isSamePage) expect(walls(), 'after all steps were undone and redone').toEqual(expected);
});

/** Adds a comment, a callout and a tinted room to the first plan, and a shape that is not a mark. */
async function openMarkedFloors() {
  const floors = await openFloors();
  const { surface } = floors;
  const corner = { x: 100, y: 100 };
  const look = { color: '#E5484D', scale: 1 };
  const area = createRegion([rectanglePoints({ x: 80, y: 80 }, { x: 120, y: 120 })], look.color, 1);
  const box = { left: 80, top: 80, width: 40, height: 40 };
  const shape = { color: look.color, strokeWidth: 2, opacity: 1, fill: 'outline', dash: 'solid' } as const;
  const marks: Record<string, FabricObject> = {
    pin: createPin(corner, newReviewMark(1, ''), look.color, 1),
    callout: createBubble({ ...look, text: '', center: { x: 200, y: 300 }, anchor: corner }),
    area,
    shape: createShape('rect', box, shape),
  };
  for (const [id, mark] of Object.entries(marks)) surface.add(mark.set({ id }));
  surface.commit();
  /** Returns the places that the marks point to, and the width of the area. */
  const places = () => {
    const at = (id: string) => {
      const mark = floors.find(id);
      const point = new Point(mark.sornCalloutAnchor ?? { x: 0, y: 0 }).transform(mark.calcTransformMatrix());
      return `${Math.round(point.x)},${Math.round(point.y)}`;
    };
    const width = Math.round(floors.find('area').getScaledWidth() / 10) * 10;
    return [...Object.keys(marks).map(at), width].join(' ');
  };
  return { ...floors, places };
}

type MarkedFloors = Awaited<ReturnType<typeof openMarkedFloors>>;

test.each<[string, (floors: MarkedFloors) => unknown, string]>([
  [
    'its plan is moved',
    (floors) => {
      floors.select('first');
      floors.change({ top: 300 });
    },
    '100,200 100,200 100,200 100,100 40',
  ],
  [
    'its plan is enlarged',
    (floors) => {
      floors.select('first');
      floors.change({ scaleX: 2, scaleY: 2 });
    },
    '0,0 0,0 0,0 100,100 80',
  ],
  [
    'its plan is moved in a group',
    (floors) => {
      group(floors, 'first', 'title');
      floors.commands.nudge(0, 100);
    },
    '100,200 100,200 100,200 100,100 40',
  ],
  [
    'it was dragged to another plan before',
    (floors) => {
      floors.select('pin');
      floors.change({ left: 600 });
      floors.select('first');
      floors.change({ top: 300 });
      floors.select('second');
      floors.change({ top: 250 });
    },
    '600,150 100,200 100,200 100,100 40',
  ],
  [
    'another plan was moved over it and away again',
    (floors) => {
      floors.select('second');
      floors.change({ left: 200 });
      floors.change({ left: 700 });
    },
    '100,100 100,100 100,100 100,100 40',
  ],
  [
    'the page was stored by an earlier version, which did not link marks to plans',
    async (floors) => {
      const { surface } = floors;
      const own = surface.storedObjects().map(({ sornPlanId: _plan, ...object }) => object);
      await surface.show({ ...PAGE, own: [MISSING, ...own] });
      floors.select('first');
      floors.change({ top: 300 });
    },
    '100,200 100,200 100,200 100,100 40',
  ],
  [
    'it was dragged to an image whose file is missing',
    async (floors) => {
      const { surface } = floors;
      await surface.show({ ...PAGE, own: [MISSING, ...surface.storedObjects()] });
      floors.select('pin');
      floors.change({ left: 600, top: 600 });
      floors.select('missing');
      floors.change({ top: 550 });
    },
    '600,650 100,100 100,100 100,100 40',
  ],
])('a mark stays at its place of the plan if %s', async (_case, change, expected) => {
  const floors = await openMarkedFloors();
  const { surface, places } = floors;
  await change(floors);
  expect(places()).toBe(expected);
  await surface.undo();
  await surface.redo();
  expect(places(), 'after undo and redo').toBe(expected);
});

test('the marks on a copied plan move with the copy, also if the file of another image is missing', async () => {
  const floors = await openMarkedFloors();
  const { surface, commands } = floors;
  await surface.show({ ...PAGE, own: [MISSING, ...surface.storedObjects()] });
  floors.select('first', 'pin');
  await floors.duplicate();
  const [plan, pin] = surface.selected() as [FabricObject, FabricObject];
  const { y } = pin.getCenterPoint();
  surface.select([plan]);
  commands.nudge(0, 50);
  expect(pin.getCenterPoint().y - y).toBeCloseTo(50);
});
