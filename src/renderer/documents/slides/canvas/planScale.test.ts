// @vitest-environment jsdom
import { type ActiveSelection, FabricImage, type FabricObject, Rect, type XY } from 'fabric';
import { expect, test } from 'vitest';
import type { DrawingPageMeasure } from '../../../../shared/drawing/pageView.ts';
import { distance } from '../objects/geometry.ts';
import { createMeasure, measurePointsOnCanvas } from '../objects/measures.ts';
import { isPlanReplaced, planOf } from './planScale.ts';
import { createSlideCanvas } from './slideCanvas.ts';

const WORDS = { legend: 'Legend', pieces: String };
const WALL = [
  { x: 100, y: 100 },
  { x: 460, y: 100 },
] as const;

/** The length of this line on the page is 40 px. */
const LINE_ON_PHOTO = [
  { x: 680, y: 100 },
  { x: 720, y: 100 },
] as const;

/** Returns an image that is transparent outside of its middle part. */
function imageOf(id: string, left: number, width: number, { edge = 0 } = {}) {
  const picture = document.createElement('canvas');
  Object.assign(picture, { width, height: 400 });
  picture.getContext('2d')?.fillRect(edge, edge, width - 2 * edge, 400 - 2 * edge);
  return new FabricImage(picture, { id, left, top: 200, sornDrawingMediaId: id });
}

const resize = (object: FabricObject | undefined, x: number, y = x) =>
  object?.set({ scaleX: object.scaleX * x, scaleY: object.scaleY * y });

/** Returns a page with a photo above a plan, on which the user has set the scale: 360 px are 3,600 mm. */
async function openPlan() {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  const measure = { mmPerPx: null, unit: 'mm', calibratedAt: null } as const;
  await surface.show({
    width: 800,
    height: 600,
    own: [],
    master: [],
    viewKey: '',
    background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
    measure,
    isReadOnly: false,
  });
  surface.view.resize({ width: 800, height: 600 });
  surface.add(
    imageOf('plan', 400, 800),
    imageOf('photo', 700, 50),
    new Rect({ id: 'door', width: 9, height: 9 }),
    createMeasure({ kind: 'length', points: WALL, name: '', color: '#000000', measure, scale: 1 }, WORDS),
  );
  surface.setMeasure({ mmPerPx: 10, unit: 'mm', calibratedAt: '2026-01-01T00:00:00.000Z' }, WALL);
  const find = (id: string) => surface.ownObjects().find((object) => object.id === id);
  return {
    surface,
    find,
    mmPerPx: () => surface.page()?.measure.mmPerPx,
    /** Returns the length on the page and the label of the wall. */
    wall() {
      const wall = surface.ownObjects().find(({ sornMeasure }) => sornMeasure) as FabricObject;
      const [start, end] = (measurePointsOnCanvas(wall, 2) ?? []) as [XY, XY];
      return [Math.round(distance(start, end)), /"text":"([^"]+)"/.exec(JSON.stringify(wall.toObject()))?.[1]];
    },
  };
}

type Plan = Awaited<ReturnType<typeof openPlan>>;

const SHOWN = [360, '3,600 mm'];
const ENLARGED = [720, '3,600 mm'];

test.each<[string, (plan: Plan) => void, number | null, unknown[]]>([
  ['follows the plan', ({ find }) => resize(find('plan'), 2), 5, ENLARGED],
  [
    'follows a plan that is resized together with other objects',
    ({ surface, find }) => {
      surface.select([find('plan'), find('door')].filter((object) => object !== undefined));
      resize(surface.canvas.getActiveObject() as ActiveSelection, 2);
    },
    5,
    ENLARGED,
  ],
  ['follows a plan that is stretched', ({ find }) => resize(find('plan'), 2, 1), 5, ENLARGED],
  [
    'follows a plan that was cut, pasted and resized',
    ({ surface, find }) => {
      const plan = find('plan') as FabricObject;
      surface.canvas.remove(plan);
      surface.commit();
      expect(isPlanReplaced(surface.ownObjects(), surface.page()?.measure as DrawingPageMeasure)).toBe(true);
      surface.add(plan);
      surface.commitArrived([plan], Date.now());
      resize(plan, 2);
    },
    5,
    ENLARGED,
  ],
  ['stays if a photo is resized', ({ find }) => resize(find('photo'), 2), 10, SHOWN],
  [
    'stays if a copy of the plan is resized',
    ({ surface, find }) => {
      const { sornPlanScale } = find('plan') as FabricObject;
      surface.add(
        new FabricImage(new Image(), {
          id: 'copy',
          width: 800,
          height: 400,
          sornDrawingMediaId: 'plan',
          sornPlanScale,
        }),
      );
      surface.canvas.sendObjectToBack(find('copy') as FabricObject);
      resize(find('copy'), 2);
    },
    10,
    SHOWN,
  ],
])('the scale %s, together with the measures on it', async (_case, change, expected, wall) => {
  const plan = await openPlan();
  change(plan);
  plan.surface.commit();
  expect([plan.mmPerPx(), plan.wall()]).toEqual([expected, wall]);
  await plan.surface.undo();
  expect([plan.mmPerPx(), plan.wall()]).toEqual([10, SHOWN]);
});

test('measures each plan on the page with its own scale', async () => {
  const { surface, find, wall } = await openPlan();
  const scaleAt = (y: number) =>
    surface.scaleAt({ kind: 'length', points: [100, 300].map((x) => ({ x, y })) })?.measure.mmPerPx;
  const below = { left: 400, top: 500, width: 400, height: 50 };
  const { sornPlanScale } = find('plan') as FabricObject;
  surface.add(new FabricImage(new Image(), { ...below, id: 'detail', scaleX: 2, scaleY: 2, sornPlanScale }));
  surface.add(new FabricImage(new Image(), { ...below, id: 'section', top: 700, width: 800 }));
  expect([100, 500, 700].map(scaleAt), 'the plan, its enlarged detail, and a section without a scale').toEqual([
    10,
    5,
    null,
  ]);
  const section = [100, 300].map((x) => ({ x, y: 700 })) as [XY, XY];
  surface.setMeasure({ mmPerPx: 2, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' }, section);
  expect([100, 500, 700].map(scaleAt)).toEqual([10, 5, 2]);
  expect(wall()).toEqual(SHOWN);
});

test('corrects the scale of a copy together with that of the plan', async () => {
  const { surface } = await openPlan();
  const size = { left: 400, top: 500, width: 800, height: 200 };
  surface.add(new FabricImage(new Image(), { ...size, sornDrawingMediaId: 'plan' }));
  surface.setMeasure({ mmPerPx: 20, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' }, WALL);
  expect(surface.scaleAt({ kind: 'length', points: [100, 300].map((x) => ({ x, y: 500 })) })?.measure.mmPerPx).toBe(20);
});

test('measures a plan that was stretched before its scale was set in both directions, and also its copy', async () => {
  const { surface } = await openPlan();
  const section = { top: 500, width: 200, height: 200, sornDrawingMediaId: 'section' };
  surface.canvas.remove(...surface.ownObjects());
  surface.add(
    new FabricImage(new Image(), { ...section, left: 100, scaleX: 0.5 }),
    new FabricImage(new Image(), { ...section, left: 600 }),
  );
  const lineFrom = (x: number, width: number, height: number) =>
    [
      { x, y: 450 },
      { x: x + width, y: 450 + height },
    ] as const;
  surface.setMeasure({ mmPerPx: 20, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' }, lineFrom(75, 50, 0));
  const lines = [lineFrom(75, 50, 0), lineFrom(100, 0, 100), lineFrom(550, 100, 0), lineFrom(600, 0, 100)];
  const lengths = lines.map(
    (points) => distance(...points) * (surface.scaleAt({ kind: 'length', points })?.measure.mmPerPx ?? 0),
  );
  expect(lengths.map(Math.round)).toEqual([1000, 1000, 1000, 1000]);
});

test.each([
  ['on top of a plan', 200, 220],
  ['beside a plan, with a dimension line beside it', 460, 520],
])('asks whether a detail %s has its own scale, and corrects lengths on copies', async (_case, detailTop, y) => {
  const { surface, wall } = await openPlan();
  const place = { top: detailTop, scaleY: 0.25 };
  surface.add(imageOf('detail', 300, 300).set(place), imageOf('detail', 640, 300).set({ ...place, id: 'copy' }));
  const points = [200, 400].map((x) => ({ x, y })) as [XY, XY];
  const measured = { kind: 'length', points } as const;
  expect([WALL, points].map((line) => surface.scaleProblemAt({ kind: 'length', points: line }))).toEqual([
    null,
    'scale.ofOtherPlan',
  ]);
  for (const shift of [0, 340]) {
    const line = { ...measured, points: points.map(({ x }) => ({ x: x + shift, y })) };
    const scale = surface.scaleAt(line);
    if (scale) surface.add(createMeasure({ ...line, ...scale, name: '', color: '#000000', scale: 1 }, WORDS));
  }
  const onDetail = [200, 400].map((x) => ({ x, y: detailTop })) as [XY, XY];
  surface.setMeasure({ mmPerPx: 2, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' }, onDetail);
  expect(surface.scaleProblemAt(measured)).toBeNull();
  for (const line of surface.ownObjects().slice(-2)) expect(JSON.stringify(line)).toContain('"text":"400 mm"');
  expect(wall()).toEqual(SHOWN);
});

test('a scale that was set far from the plan only applies there, for example to a detail that was drawn with shapes', async () => {
  const { surface, wall } = await openPlan();
  const points = [100, 300].map((x) => ({ x, y: 700 })) as [XY, XY];
  const measured = { kind: 'length', points } as const;
  expect(surface.scaleProblemAt(measured)).toBe('scale.otherPlan');
  const scale = surface.scaleAt(measured);
  if (scale) surface.add(createMeasure({ ...measured, name: '', color: '#000000', scale: 1, ...scale }, WORDS));
  surface.setMeasure({ mmPerPx: 2, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' }, points);
  expect(JSON.stringify(surface.ownObjects().at(-1))).toContain('"text":"400 mm"');
  expect([surface.scaleAt(measured)?.measure.mmPerPx, wall()]).toEqual([2, SHOWN]);
});

test('measures the second dimension line beside a small plan with the scale of this plan', async () => {
  const { surface, find } = await openPlan();
  resize(find('plan'), 0.25);
  surface.commit();
  const points = [320, 480].map((x) => ({ x, y: 370 }));
  expect(surface.scaleAt({ kind: 'length', points })).toMatchObject({ planId: 'plan', measure: { mmPerPx: 40 } });
});

test('takes over the scale of the plan that is left if the other one was deleted', async () => {
  const { surface, find, mmPerPx, wall } = await openPlan();
  const onPhoto = { mmPerPx: 20, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' } as const;
  surface.setMeasure(onPhoto, LINE_ON_PHOTO);
  surface.canvas.remove(find('photo') as FabricObject);
  surface.commit();
  expect([mmPerPx(), wall()]).toEqual([10, SHOWN]);
  // This copy gets its scale with that of the plan.
  surface.add(new FabricImage(new Image(), { id: 'copy', width: 800, height: 400, sornDrawingMediaId: 'plan' }));
  surface.setMeasure({ mmPerPx: 20, unit: 'mm', calibratedAt: '2026-03-03T00:00:00.000Z' }, WALL);
  surface.canvas.remove(find('plan') as FabricObject);
  surface.commit();
  expect(planOf(surface.ownObjects(), surface.page()?.measure as DrawingPageMeasure)?.id).toBe('copy');
});

test.each<[string, () => FabricImage[], string]>([
  ['a sofa covers a part of the wall', () => [imageOf('plan', 400, 800), imageOf('sofa', 300, 100)], 'plan'],
  [
    'the wall is seen through the edge of a picture',
    () => [imageOf('plan', 400, 800), imageOf('sofa', 300, 500, { edge: 150 })],
    'plan',
  ],
  [
    'the line is on an enlarged part of the plan',
    () => [imageOf('plan', 400, 800), imageOf('detail', 300, 500)],
    'detail',
  ],
  [
    'the line ends between the walls of a plan without a background',
    () => [imageOf('plan', 400, 800, { edge: 199 }), imageOf('sofa', 300, 100)],
    'plan',
  ],
])('finds the plan if %s', async (_case, images, expected) => {
  const { surface } = await openPlan();
  surface.canvas.remove(...surface.ownObjects());
  surface.add(...images());
  const measure = { mmPerPx: 20, unit: 'mm', calibratedAt: '2026-02-02T00:00:00.000Z' } as const;
  surface.setMeasure(measure, WALL);
  expect(planOf(surface.ownObjects(), measure)?.id).toBe(expected);
});
