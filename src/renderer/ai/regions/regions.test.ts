/*
 * Checks the region code on small literal inputs, from marking areas to the finished prompt text.
 * The area functions return a new state instead of changing the old one, so a test can branch from
 * one state several times. Most area tests chain these calls and then undo or redo to see which
 * steps belong together. The other tests cover figures, pins, analysis items and the conversion of
 * coordinates, where the expected numbers follow from the inputs.
 */
import { expect, test } from 'vitest';
import {
  analysisItemCenter,
  classifySceneFromAnalysisItems,
  mergeAudit,
  normalizeAnalysis,
} from './analysis/analysisItems.ts';
import {
  addArea,
  changeFigure,
  describeArea,
  drawInArea,
  fitToPhoto,
  listAreas,
  NO_AREAS,
  outlineArea,
  redoStep,
  removeArea,
  undoStep,
} from './areas.ts';
import { newFigure, readFigure, withLook } from './figures/figure.ts';
import { spreadOverlappingPins } from './pins.ts';
import { buildDetailEditPrompt } from './request/editPrompt.ts';
import { moveNormalizedCoordinate } from './request/providerCoordinates.ts';

const stroke = { kind: 'stroke', mode: 'add', points: [{ x: 0.5, y: 0.5 }], width: 0.05 } as const;

// Removing an area is a step of its own, so one undo brings back its shapes, prompt and number,
// and its place before the other area.
test('restores an area together with its request', () => {
  const drawn = drawInArea(NO_AREAS, stroke, 'one');
  const written = describeArea(drawn, 'one', { prompt: 'oak floor' });
  const removed = removeArea(addArea(written, 'two'), 'one');
  expect(listAreas(removed).map(({ id }) => id)).toEqual(['two']);
  expect(listAreas(undoStep(removed))).toMatchObject([
    { id: 'one', number: 1, prompt: 'oak floor', shapes: [stroke] },
    { id: 'two', number: 2 },
  ]);
});

// Marks belong to the photo they were drawn on. The undone stroke must not return through redo on
// the cropped photo, where its position would be wrong. Fitting to the same photo again must keep
// the new stroke.
test('keeps marks on a cropped photo if those on the earlier one were undone before', () => {
  const earlier = fitToPhoto(drawInArea(NO_AREAS, stroke, 'one'), { assetId: 'photo', turns: 0 });
  const cropped = { assetId: 'cropped', turns: 0 } as const;
  const opened = fitToPhoto(undoStep(earlier), cropped);
  expect(redoStep(opened).selections).toEqual([]);
  expect(fitToPhoto(drawInArea(opened, stroke, 'two'), cropped).selections).toMatchObject([{ shapes: [stroke] }]);
});

// The third argument is the id for a new area, and the fourth names the area that was clicked. The
// stroke joins "one" although "two" is active, and "two" stays active. If "one" has been removed
// meanwhile, the stroke is dropped and no area "three" appears.
test('adds an object that was found late to the area in which it was clicked', () => {
  const areas = addArea(drawInArea(NO_AREAS, stroke, 'one'), 'two');
  const found = drawInArea(areas, stroke, 'three', 'one');
  expect(found).toMatchObject({ activeId: 'two', selections: [{ shapes: [stroke, stroke] }, { shapes: [] }] });
  expect(drawInArea(removeArea(areas, 'one'), stroke, 'three', 'one').selections).toMatchObject([{ id: 'two' }]);
});

/**
 * The model gets pixels 500 to 1500 of a source 2000 wide. Position 500 is pixel 1000, which is
 * 500 pixels into the cut, so it stays 500. Position 100 is pixel 200, left of the cut, so it is
 * limited to 0.
 */
const CUT = { originalSize: { width: 2000 }, sourceCropRect: { x: 500, width: 1000 } };
/**
 * The picture is 1000 wide and starts at pixel 100 of a canvas 1200 wide. Its left edge moves to
 * 100 / 1200, or 83 thousandths, and its right edge to 1100 / 1200, or 917.
 */
const PADDED = { canvasSize: { width: 1200 }, cropRect: { x: 100, width: 1000 } };

test.each([
  [CUT, 500, 500],
  [CUT, 100, 0],
  [PADDED, 0, 83],
  [PADDED, 1000, 917],
  [{}, 420, 420],
])('converts positions in the prompt to the picture that the model gets: %j', (transform, x, moved) => {
  expect(moveNormalizedCoordinate(x, transform, 'x')).toBe(moved);
});

test('mentions the masks in the prompt, and protects other surfaces of the same kind', () => {
  const { items } = normalizeAnalysis([
    { id: 'left', label: 'Left wall', surface: 'wall', x: 100, y: 300, box_2d: [0, 0, 600, 200] },
    { id: 'right', label: 'Right wall', surface: 'wall', x: 800, y: 300, box_2d: [0, 700, 600, 1000] },
  ]);
  // Only the left wall is requested. The right one shares its surface "wall" but has another id,
  // which is what triggers the sentence that protects it.
  const request = { id: 'a', label: 'Left wall', prompt: 'dark green paint', item: items[0] ?? null };
  const labels = { maskLabel: 'request_1_manual_edit_mask', referenceLabel: null };
  const prompt = buildDetailEditPrompt({
    basePrompt: 'Change only the weather to rain: wet streets',
    requests: [{ ...request, ...labels }],
    items,
    globalReferences: [],
  });
  expect(prompt).toContain('Weather: rain (wet streets)');
  expect(prompt).toContain('white area of the mask "request_1_manual_edit_mask" ("Left wall"): dark green paint');
  expect(prompt).toContain('do not apply this edit to other matching wall surfaces');
});

// An outline can arrive after its area was undone. It must then wait in the redo steps without
// showing the area again. It also adds no step of its own: in the last check, one undo removes
// area "two" together with its outline.
test('adds an outline that arrives after an undo to the area that the user can redo', () => {
  const added = addArea(drawInArea(NO_AREAS, stroke, 'one'), 'two');
  const outlined = outlineArea(undoStep(added), 'two', stroke);
  expect(listAreas(outlined)).toMatchObject([{ id: 'one' }]);
  expect(listAreas(redoStep(outlined))).toMatchObject([{ id: 'one' }, { id: 'two', shapes: [stroke] }]);
  expect(listAreas(undoStep(outlineArea(added, 'two', stroke)))).toMatchObject([{ id: 'one' }]);
});

// A late outline is no change by the user, so the job id stays. Edits, strokes in either area and
// undo clear it.
test('counts sent areas as sent until the user changes them', () => {
  const sent = { ...addArea(drawInArea(NO_AREAS, stroke, 'one'), 'two'), jobId: 'job' };
  const outlined = outlineArea({ ...sent, activeId: 'one' }, 'two', stroke);
  expect(outlined.jobId).toBe('job');
  for (const changed of [
    describeArea(sent, 'one', { prompt: 'oak floor' }),
    drawInArea(sent, stroke, 'three', 'one'),
    drawInArea(sent, stroke, 'three', 'two'),
    undoStep(sent),
  ])
    expect(changed.jobId).toBeNull();
});

// The first adult is 0.5 of the picture high. A child beside it keeps the scale, so it gets 0.5 ×
// 118 / 172, about 0.34, and the same foot line. Turning it into an adult returns it to 0.5.
test('places figures in the same scale, and undoes a whole drag at once', () => {
  const adult = newFigure('standing', undefined);
  const child = newFigure('child', adult);
  expect(child.foot.y).toBe(adult.foot.y);
  expect(child.height / adult.height).toBeCloseTo(118 / 172);
  expect(withLook(child, { type: 'standing' }).height).toBeCloseTo(adult.height);

  const placed = addArea(NO_AREAS, 'one', {}, adult);
  // The last argument is false for the first move and true for later ones, which join the step
  // before them. One undo therefore skips all three positions and returns to the place before the
  // drag.
  const dragged = [0.6, 0.7, 0.8].reduce(
    (areas, x, index) => changeFigure(areas, 'one', { foot: { x, y: 0.9 } }, index > 0),
    placed,
  );
  expect(listAreas(undoStep(dragged))).toMatchObject([{ figure: adult }]);
});

test('reads figures of older records, which only have a painted area', () => {
  const figure = { type: 'seated', facing: 'front', occlusion: [], foot: { x: 0.3, y: 0.8 }, height: 0.4 };
  // The area is top, left, bottom, right in thousandths. The foot is at (200 + 400) / 2000 = 0.3
  // and 800 / 1000 = 0.8, and the height is (800 - 400) / 1000 = 0.4.
  expect(readFigure('seated', [400, 200, 800, 400])).toEqual(figure);
  expect(readFigure(figure, null)).toEqual(figure);
  expect(readFigure('seated', null)).toMatchObject({ type: 'seated', height: expect.any(Number) });
  // An area alone does not make a figure; the type is required.
  expect(readFigure(null, [400, 200, 800, 400])).toBeNull();
});

test('describes a figure without text, and explains the sketch', () => {
  const figure = {
    ...newFigure('walking', undefined),
    facing: 'back',
    occlusion: [{ edge: 'bottom', share: 0.4 }],
  } as const;
  const prompt = buildDetailEditPrompt({
    basePrompt: '',
    requests: [{ id: 'a', label: '', prompt: '', item: null, figure, maskLabel: 'mask', referenceLabel: null }],
    items: [],
    sketch: { guideLabel: 'guide', prompt: 'a shelf here' },
    globalReferences: [],
  });
  // Here "$" matches the end of a line, so an empty request must not leave a colon after the mask.
  expect(prompt).toMatch(/1\. Add a walking person, seen from behind, whose lower 40 % is hidden .* mask "mask"$/m);
  // Without the "m" flag, "$" is the end of the whole prompt, so nothing may follow the
  // explanation of the sketch.
  expect(prompt).toMatch(/\[Sketch\]\nThe image "guide" .*\na shelf here$/);
});

// Names are read from "label" or "name". The last case shows that "wall" inside a longer word
// decides nothing.
test.each([
  [[{ label: 'Wall' }, { label: 'facade' }], 'exterior'],
  [[{ name: 'Sofa' }], 'interior'],
  [[{ label: 'wallpaper' }], null],
])('detects the scene of %j', (items, scene) => {
  expect(classifySceneFromAnalysisItems(items)).toBe(scene);
});

test('limits an analysis to the picture, and gives each item a position', () => {
  const surfaces = Array.from({ length: 20 }, (_, index) => ({ label: `Item ${index}`, x: index * 40, y: 10 }));
  expect(normalizeAnalysis({ surfaces: [...surfaces, { label: 'Nowhere' }] })).toMatchObject({
    originalCount: 21,
    items: { length: 16 },
  });
  // The box starts with its top, so x is (200 + 600) / 2 and y is (100 + 300) / 2.
  expect(analysisItemCenter({ box_2d: [100, 200, 300, 600] })).toEqual({ x: 400, y: 200 });
});

// Each answer is normalized separately, so ids made up from the position in the list alone would
// collide after merging.
test('gives items without an id different ids if they come from several answers', () => {
  const [first, second] = ['sofa', 'floor'].map((surface) =>
    normalizeAnalysis([{ label: surface, surface, x: 500, y: 800 }]),
  );
  const merged = mergeAudit(first?.items ?? [], second?.items ?? [], 'floor');
  expect(new Set(merged.map(({ id }) => id)).size).toBe(2);
});

// Results are offsets, not positions. 10.2 and 9.8 both round to 10 and form a group of two, which
// moves to opposite sides of the circle. The pin at 90 is alone and gets no offset.
test('spreads pins at the same position, and leaves others in place', () => {
  const [first, alone, second] = spreadOverlappingPins([
    { x: 10.2, y: 5 },
    { x: 90, y: 5 },
    { x: 9.8, y: 5 },
  ]);
  expect(alone).toEqual({ x: 0, y: 0 });
  expect(first?.x).toBeGreaterThan(0);
  expect(second).toEqual({ x: -(first?.x ?? 0), y: 0 });
});
