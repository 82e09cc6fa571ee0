/*
 * Exercises the concept feature from the camera and the furniture to the prompt, the baked light
 * and the submitted job. The modules run for real; only the asset loader and the call to the main
 * process are faked, and both are passed in as arguments. Most briefs come from readConceptBrief,
 * which fills in what a test leaves out, and some go through settingsOf and back to prove that a
 * saved concept survives. The tests share one room, one picture size and a chair factory, so
 * changing these shifts the expected coordinates.
 */
import { describe, expect, it, test, vi } from 'vitest';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { hasSurfaceInput, readConceptBrief, recipeHasBriefContent, settingsOf, spaceOf } from './brief/conceptBrief.ts';
import {
  assembleConceptPrompt,
  buildFurnitureLine,
  buildPlaneCornerLines,
  buildSpaceLine,
  buildSurfaceLayouts,
  describeCameraAim,
} from './brief/conceptPrompt.ts';
import { applyDesignReference } from './brief/designReference.ts';
import { customDraftOf, resolveDimensionSelection } from './brief/dimensions.ts';
import { cutOutOf, validateSurfaceCropQuad } from './brief/surfaceCutOuts.ts';
import { EMPTY_HISTORY, recordHistoryEdit, stepHistory } from './furniture/editHistory.ts';
import { addFurniture, changeMockupLook } from './furniture/furnitureEdits.ts';
import { kindOfNames } from './furniture/kinds.ts';
import { clampMockup, duplicateMockup, type Mockup, normalizeMockups } from './furniture/mockups.ts';
import { snapLiftDrag, snapMove } from './furniture/moving.ts';
import { mockupTags } from './furniture/tags.ts';
import { clampCamera, firstCamera, moveCamera } from './room/camera.ts';
import { captureSizeFor, projectDepthVanishingPoint, surfacePolygonsOf } from './room/capture.ts';
import { faceVertices3D, type Space } from './room/roomShape.ts';
import { bakeLight, FINE_CELL } from './scene/bakeLight.ts';
import { lightRequestOf } from './scene/roomLightRequest.ts';
import { restoreConcept, submitConcept } from './submitConcept.ts';

/**
 * The origin is in the middle of the front wall: x runs from -2 to 2 here, and z from 0 at that
 * wall to 5 at the open back.
 */
const room: Space = { domain: 'interior', widthM: 4, depthM: 5, heightM: 2.5 };
const size = { width: 1536, height: 1024 };

/**
 * Goes through normalizeMockups so that omitted fields get their defaults. That function drops
 * invalid entries, so a change with an unknown kind would return undefined despite the cast.
 */
const chair = (changes: Partial<Mockup>): Mockup =>
  normalizeMockups([{ id: 'chair', kind: 'chair', x: 0, z: 2, widthMm: 500, depthMm: 500, ...changes }])[0] as Mockup;

describe('the camera', () => {
  // The first two poses lie far outside the limits, and the others are near the edges of the room
  // with a rotated view, where the open back is most likely to come into the picture.
  test.each([
    [{ x: 9, z: 9, height: 9, yaw: 9 }],
    [{ x: -9, z: 0, height: 0, yaw: -9 }],
    [{ x: 0, z: 5, height: 2.1, yaw: 0.4 }],
    [{ x: 1.7, z: 4.6, height: 0.4, yaw: 0.9 }],
  ])('never shows the open back of the room from %o', (wanted) => {
    const controls = clampCamera(room, wanted);
    const square = { width: 1000, height: 1000 };
    // The shoelace formula gives the area of each polygon in pixels. Taking the absolute value
    // makes the direction of the corners irrelevant.
    const areas = Object.values(surfacePolygonsOf(room, controls, square)).map((polygon) =>
      Math.abs(
        polygon.reduce((sum, [x, y], index) => {
          // The remainder leads from the last corner back to the first, which closes the polygon.
          const [nextX = 0, nextY = 0] = polygon[(index + 1) % polygon.length] ?? [];
          return sum + x * nextY - nextX * y;
        }, 0) / 2,
      ),
    );
    // Together, the surfaces cover the whole picture.
    expect(areas.reduce((sum, area) => sum + area, 0) / 1e6).toBeCloseTo(1, 2);
  });

  it('does not move into a wall, or without an input', () => {
    // The wanted x of 9 is clamped to the right limit, so a further step to the right changes
    // nothing and gives an empty object. Moving forward lowers z, from 3 to 2.5, because the front
    // wall is at 0.
    const controls = clampCamera(room, { x: 9, z: 3, height: 1.3, yaw: 0 });
    expect(moveCamera(room, controls, {})).toEqual({});
    expect(moveCamera(room, controls, { right: 1 })).toEqual({});
    expect(moveCamera(room, controls, { forward: 0.5 })).toMatchObject({ z: 2.5 });
  });

  it('finds the vanishing point of lines along the room', () => {
    // The first camera looks straight ahead, so the point is the center of the 1536 × 1024
    // picture. After a quarter turn, these lines run parallel to the picture and never meet in it,
    // hence null.
    expect(projectDepthVanishingPoint(firstCamera(room), size, 'interior')).toEqual([768, 512]);
    expect(projectDepthVanishingPoint({ ...firstCamera(room), yaw: Math.PI / 2 }, size, 'interior')).toBeNull();
  });

  // An unknown output size falls back to the same size as 1K instead of failing.
  test.each([
    ['1K', 1536, 1024],
    ['4K', 3840, 2560],
    ['huge', 1536, 1024],
  ])('captures %s at %i × %i', (output, width, height) => {
    expect(captureSizeFor('3:2', output).captureSize).toEqual({ width, height });
  });
});

describe('a building', () => {
  const building = readConceptBrief({ domain: 'architecture' });
  const space = spaceOf(building);

  it('shows two facades from the corner, and never its back', () => {
    expect(Object.keys(surfacePolygonsOf(space, building.cameraControls, size))).toEqual([
      'frontWall',
      'rightWall',
      'floor',
    ]);
    // This pose is behind the building and looks back at it. The clamp has to bring it to a place
    // from which the front is visible.
    const behind = clampCamera(space, { x: 0, z: -30, height: 1.6, yaw: Math.PI });
    expect(Object.keys(surfacePolygonsOf(space, behind, size))).toContain('frontWall');
    // At 9 m, the camera is above the 6.4 m envelope, so the top appears, which has the id
    // "ceiling" here too. This pose isn't clamped.
    const above = { ...building.cameraControls, height: 9 };
    expect(Object.keys(surfacePolygonsOf(space, above, size))).toContain('ceiling');
  });

  it('is described as a building, and can be reopened', () => {
    const { captureSize } = captureSizeFor('3:2', '1K');
    const surfacePolygons = surfacePolygonsOf(space, building.cameraControls, captureSize);
    const { positivePrompt } = assembleConceptPrompt({ brief: building, captureSize, surfacePolygons });
    expect(positivePrompt).toContain('Base: source_image (the 3D architectural view).');
    expect(positivePrompt).toContain(
      'The project is an architectural exterior concept with approximate envelope dimensions of 11 m width, 8 m depth, and 6.4 m height.',
    );
    // Both domains share the surface ids and the prompt builder, so words for interiors could slip
    // into the text about a building.
    expect(positivePrompt).not.toMatch(/room|ceiling|furniture/i);
    expect(readConceptBrief(settingsOf(building))).toEqual(building);
  });
});

describe('furniture', () => {
  it('is labeled with the number of its product, or as the photo of the user', () => {
    const brief = readConceptBrief({ furnitureMockups: [chair({}), chair({ id: 'other' }), chair({ id: 'open' })] });
    // changeMockupLook returns only the changed parts of the brief, so each result is spread over
    // the brief before it.
    const linked = { ...brief, ...changeMockupLook(brief, 'other', { itemId: 'oak', name: 'Oak chair' }) };
    const ownPhoto = { assetId: 'photo', name: 'My chair', boardId: null };
    const dressed = { ...linked, ...changeMockupLook(linked, 'chair', 'ownPhoto'), ownPhoto };
    expect([...mockupTags(dressed)]).toEqual([
      ['chair', '★'],
      ['other', '1'],
    ]);
    // The map assigns product ids to numbers on the furniture board. The third chair has neither a
    // product nor the photo, so it is named without a label.
    expect(buildFurnitureLine(dressed, new Map([['oak', 1]]))).toContain(
      'chair (as the picture "own photo" shows it, labeled ★), chair (number 1 on the furniture board), chair. ',
    );
    // The photo replaces the product, which is then no longer used.
    expect(changeMockupLook(dressed, 'other', 'ownPhoto').furniture).toEqual([]);
  });

  it('ignores damaged and duplicate volumes', () => {
    // The first id is trimmed to "a", which makes the second entry a duplicate. The third has an
    // unknown kind, and the fourth has a text as its x. In the entry that is kept, x is rounded to
    // three decimals, 270° becomes -90°, and the width comes from the defaults for a sofa.
    const kept = normalizeMockups([
      { id: ' a ', kind: 'sofa', x: 1.23456, z: 1, yaw: 270 },
      { id: 'a', kind: 'chair', x: 0, z: 0 },
      { id: 'b', kind: 'spaceship', x: 0, z: 0 },
      { id: 'c', kind: 'chair', x: '1', z: 0 },
    ]);
    expect(kept).toMatchObject([{ id: 'a', kind: 'sofa', x: 1.235, yaw: -90, widthMm: 2200, itemId: null }]);
  });

  it('places a copy beside the original, or slightly shifted if there is no free place', () => {
    const source = chair({});
    // The copy moves by the width of the chair plus a gap: 0.5 + 0.06 = 0.56.
    expect(duplicateMockup([source], 'chair', room)).toMatchObject({ x: 0.56, z: 2 });
    // Four chairs touch the original on all sides, so no place beside it is free, and the copy is
    // shifted by 0.3 m in both directions.
    const around = [
      [0.5, 0],
      [-0.5, 0],
      [0, 0.5],
      [0, -0.5],
    ].map(([x = 0, z = 0], index) => chair({ id: `${index}`, x, z: 2 + z }));
    expect(duplicateMockup([source, ...around], 'chair', room)).toMatchObject({ x: 0.3, z: 2.3 });
    expect(duplicateMockup([source], 'table', room)).toBeNull();
  });

  // The large volume covers all places around the original. A rug may lie under it, and an item
  // lifted to 600 mm stands on top of a sideboard of that height, so neither collides. A chair on
  // the floor does, and gets the slight shift.
  test.each([
    ['a rug beside the original', { kind: 'rug' }, { kind: 'sofa' }, { x: 0.56, z: 2 }],
    ['a lamp on the same sideboard', { liftMm: 600 }, { kind: 'sideboard', heightMm: 600 }, { x: 0.56, z: 2 }],
    ['a chair beside the table', {}, { kind: 'table' }, { x: 0.3, z: 2.3 }],
  ] as const)('copies %s', (_, changes, below, expected) => {
    const large = chair({ id: 'below', widthMm: 4000, depthMm: 4000, ...below });
    expect(duplicateMockup([large, chair(changes)], 'chair', room)).toMatchObject(expected);
  });

  it('snaps to walls and other furniture', () => {
    const other = chair({ id: 'other', x: 1, z: 2 });
    // The chair reaches 0.25 m from its center. Its left edge at -1.9 is close to the wall at -2,
    // and its edge at z 0.05 is close to the front wall, so both are pulled flush.
    expect(snapMove(chair({ x: -1.65, z: 0.3 }), [other], room).mockup).toMatchObject({ x: -1.75, z: 0.25 });
    // Here the centers align: 0.95 is close enough to the 1 of the other chair, and the guide
    // marks that line.
    expect(snapMove(chair({ x: 0.95, z: 3 }), [other], room)).toMatchObject({ mockup: { x: 1 }, guides: [{ at: 1 }] });
  });

  // With 100 pixels upward for each meter, a drag of 100 pixels lifts by 1000 mm. A downward drag
  // stops at the floor, and 73 pixels, or 0.73 m, snap to the offered height of 0.74 m.
  test.each([
    [0, [0, -100], 1000],
    [0, [0, 50], 0],
    [0, [0, -73], 740],
  ])('lifts from %i m by %o pixels to %i mm', (start, drag, lift) => {
    expect(snapLiftDrag(start, drag as [number, number], [0, -100], [0.74])).toBe(lift);
  });

  // "Coffee table" also contains "table", which is a kind of its own, so the more specific match
  // has to win. A name that matches nothing gives null instead of a default kind.
  test.each([
    ['Sage Coffee table', 'coffeeTable'],
    ['블루 라운지 체어', 'armchair'],
    ['식탁 세트', 'diningSet'],
    ['Pendant lamp', 'pendant'],
    ['Brick', null],
  ])('recognizes the kind of %s', (name, kind) => {
    expect(kindOfNames([name])).toBe(kind);
  });
});

describe('undo', () => {
  it('reverts a drag in one step, and never restores a state that was replaced since', () => {
    // The arguments are the state before, the state after and a group. Edits of the same group
    // merge, so the three drag edits from 1 to 4 become one step, while null keeps an edit
    // separate.
    let history = recordHistoryEdit<number>(EMPTY_HISTORY, 0, 1, null);
    for (const next of [2, 3, 4]) history = recordHistoryEdit(history, next - 1, next, 'drag');
    const back = stepHistory(history, 'undo', 4);
    expect(back.state).toBe(1);
    expect(stepHistory(back.history, 'redo', 1).state).toBe(4);
    expect(recordHistoryEdit(back.history, 1, 7, null).redo).toEqual([]);
    // The current state 99 isn't the one that the history ended with, so something else has
    // replaced it. The whole history is dropped, because undoing would overwrite that change.
    expect(stepHistory(history, 'undo', 99)).toEqual({ history: EMPTY_HISTORY, state: null });
  });
});

describe('the size of the room', () => {
  const draft = customDraftOf(room);
  // Each row changes one field of a valid draft. A comma is refused instead of being read as a
  // decimal point or a separator, and 8000 mm is the greatest height that still passes.
  test.each([
    ['custom', { ...draft, widthM: ' 2400 ' }, { isValid: true, dimensions: { widthM: 2.4 } }],
    ['custom', { ...draft, widthM: '240 cm' }, { isValid: true, dimensions: { widthM: 2.4 } }],
    ['custom', { ...draft, widthM: '2,4' }, { isValid: false, reason: 'number' }],
    ['custom', { ...draft, depthM: '' }, { isValid: false, reason: 'required', field: { id: 'depthM' } }],
    ['custom', { ...draft, heightM: '8001' }, { isValid: false, reason: 'range' }],
    ['custom', { ...draft, heightM: '8000' }, { isValid: true }],
    ['castle', draft, { isValid: false, reason: 'selectPreset' }],
  ])('%s with %o', (preset, typed, expected) => {
    expect(resolveDimensionSelection('interior', preset, typed)).toMatchObject(expected);
  });
});

describe('the prompt', () => {
  // Builds a front wall with a level top edge, so the two arguments are exactly the lengths of its
  // left and right edges in pixels.
  const wall = (left: number, right: number) =>
    buildSurfaceLayouts(
      'interior',
      {
        frontWall: [
          [0, 100],
          [1000, 100],
          [1000, 100 + right],
          [0, 100 + left],
        ],
      },
      { width: 1000, height: 1000 },
    );

  // The wall counts as angled from a ratio of 1.1: 440 / 400 reaches it and 439 / 400 = 1.0975
  // doesn't. The longer edge may be on either side.
  test.each([
    [400, 440, true],
    [400, 439, false],
    [440, 400, true],
  ])('describes a wall with edges of %i and %i as angled: %s', (left, right, isAngled) => {
    const lines = buildPlaneCornerLines('interior', wall(left, right));
    expect(lines.some((line) => line.includes('is angled'))).toBe(isAngled);
    expect(lines.at(-1)).toContain('Wall height lock');
  });

  // A positive yaw turns to the right. A rotation of 0.65 is still slight, and 0.66 is already
  // clear.
  test.each([
    [0.15, 'centered'],
    [0.65, 'turned slightly toward the right'],
    [-0.66, 'looking clearly into the left side'],
  ])('describes a camera that is rotated by %f', (yaw, words) => {
    expect(describeCameraAim({ yaw })).toContain(words);
  });

  it('omits missing furniture, and writes correct English about a room without a type', () => {
    expect(buildFurnitureLine({ furniture: [], furnitureMockups: [], ownPhoto: null })).toBe('');
    expect(buildSpaceLine({ domain: 'interior', spaceType: null, spaceTypeDetail: '', dimensions: room })).toBe(
      'The space is an interior room with approximate dimensions of 4 m width, 5 m depth, and 2.5 m ceiling height.',
    );
  });
});

it('replaces paint and materials with the surfaces of a photographed room', () => {
  const { domain, surfaces } = readConceptBrief({ surfaces: { floor: { color: '#3b4a5c', description: 'blue' } } });
  // Only the recipe has a text here, so this covers the path without cut-outs. The blue paint and
  // its description must both give way to it.
  const photo = { sourceMetadata: { recipe: { faces: { floor: 'oak planks' } } } } as never;
  const taken = applyDesignReference({ domain, surfaces }, photo, { assetId: 'room', name: '', boardId: null }, 'en');
  const brief = { ...readConceptBrief({}), ...taken };
  const { positivePrompt } = assembleConceptPrompt({ brief, captureSize: size, surfacePolygons: {} });
  expect(positivePrompt).toContain('floor: oak planks.');
});

it('uses the cut-out of a photographed surface until the user changes that surface', () => {
  const corners = [
    [0.1, 0.6],
    [0.9, 0.6],
    [1, 1],
    [0, 1],
  ];
  // Without a recipe, the caption of the crop becomes the description of the floor.
  const photo = {
    sourceMetadata: { surface_crops: { faces: { floor: corners }, text: { floor: 'oak planks' } } },
  } as never;
  const taken = applyDesignReference(readConceptBrief({}), photo, { assetId: 'room', name: '', boardId: null }, 'en');
  // The trip through the settings proves that the corners and the description beside them survive
  // saving. If either changed, the cut-out would be lost after reopening.
  const brief = readConceptBrief(settingsOf({ ...readConceptBrief({}), ...taken }));
  expect(cutOutOf(brief, 'floor')).toEqual(corners);
  expect(cutOutOf(brief, 'ceiling')).toBeNull();
  const { positivePrompt } = assembleConceptPrompt({
    brief,
    captureSize: size,
    surfacePolygons: {},
    boardSurfaces: ['floor'],
  });
  expect(positivePrompt).toContain('floor: as shown under "floor" on the material board. oak planks.');
  // The new description no longer equals the one stored with the cut-out, which is enough to give
  // it up, even with the color and material untouched.
  const floor = { ...brief.surfaces.floor, description: 'red carpet' };
  expect(cutOutOf({ ...brief, surfaces: { ...brief.surfaces, floor } }, 'floor')).toBeNull();
});

/**
 * The corners of the whole photo, clockwise from the top left, with y pointing down.
 */
const [a, b, c, d] = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
];
// The values are checked before the shape. In the opposite order, each cross product is -1 instead
// of 1, and three corners on one line give 0; both are below the limit for a convex corner.
it.each([
  ['the whole photo', [a, b, c, d], undefined],
  ['a corner outside the photo', [a, b, [1.0001, 1], d], 'surface_crop_invalid_quad'],
  ['three corners', [a, b, c], 'surface_crop_invalid_quad'],
  ['corners in the opposite order', [a, d, c, b], 'surface_crop_degenerate_quad'],
  ['three corners on one line', [a, [0.5, 0], b, c], 'surface_crop_degenerate_quad'],
])('checks a cut-out with %s', (_, quad, code) => {
  const check = () => validateSurfaceCropQuad(quad);
  if (code) expect(check).toThrow(code);
  else expect(check).not.toThrow();
});

it('reopens a result from the history', async () => {
  const fresh = readConceptBrief({});
  const item = { itemId: 'item', name: 'Sofa' };
  // Reading the brief once normalizes it, so the comparison at the end is with values that reading
  // has already settled.
  const planned = readConceptBrief(
    settingsOf({ ...fresh, ...addFurniture(fresh, { kind: 'sofa', item }), notes: 'warm ', aspectPresetId: '1:1' }),
  );
  const material = { assetId: 'oak', boardId: null, name: 'Oak', widthM: 2, heightM: 2, online: null };
  planned.surfaces.floor.materialSelection = material;
  expect(recipeHasBriefContent(settingsOf(planned))).toBe(true);
  expect(recipeHasBriefContent({})).toBe(false);
  expect(hasSurfaceInput('interior', planned.surfaces.floor)).toBe(true);

  // The spy records the arguments of the call, which serve below as the options of a job from the
  // history.
  const invoke = vi.fn(async (..._call: unknown[]) => ({ success: true }));
  const assets = { loadAsset: async () => 'data:image/png;base64,AAAA' } as unknown as ReadableAssets;
  const faceBoard = { assetId: 'board', ids: ['floor'], labels: ['floor'] };
  // The board is added to the settings only for sending, where it becomes a reference picture. The
  // restored settings must equal the plan without it.
  await submitConcept({
    request: { jobId: 'job', tempTaskId: 'task', boardId: 'b', expectedUserId: 'u' },
    settings: { ...settingsOf(planned), faceBoard },
    source: { nodeId: 'node', assetId: 'capture' },
    assets,
    invoke: invoke as unknown as InvokeMain,
  });
  const [channel, sent] = invoke.mock.calls[0] as [string, Parameters<typeof restoreConcept>[0]['options']];
  expect(channel).toBe('render:submit');
  expect(sent).toMatchObject({
    sourceAssetId: 'capture',
    refImages: [{ assetId: 'board', surfaceId: 'faceBoard' }],
    img2imgEdit: { feature: 'conceptToImage', conceptToImageRecipe: { sourceAssetId: 'capture', boardId: 'b' } },
  });
  expect(sent.prompt).toContain('floor: "Oak", as shown under "floor" on the material board.');
  const restored = restoreConcept({ options: sent } as Parameters<typeof restoreConcept>[0]);
  expect(restored).toEqual(settingsOf(planned));
});

it('is as deep as the user has entered it, also for furniture', () => {
  const small: Space = { ...room, widthM: 3.2, depthM: 4.1 };
  const corners = Object.values(faceVertices3D(small)).flat();
  expect(Math.max(...corners.map(([, , z]) => z))).toBe(4.1);
  // Turned by 90°, the 4 m width runs along the depth, so the wardrobe reaches 2 m from its
  // center. The greatest z is therefore 4.1 - 2 = 2.1.
  const wardrobe = chair({ kind: 'wardrobe', widthMm: 4000, depthMm: 600, yaw: 90, z: 9 });
  expect(clampMockup(wardrobe, small).z).toBe(2.1);
});

it('lights a room through its window, and darkens the floor below furniture', () => {
  const brief = readConceptBrief({});
  const request = (furnitureMockups: Mockup[]) => ({
    ...lightRequestOf({ ...brief, lightingPreset: 'soft', furnitureMockups }),
    cell: FINE_CELL,
  });
  const cabinet = chair({ kind: 'wardrobe', heightMm: 2000, x: 1.2, z: 2 });
  const [empty, furnished] = [bakeLight(request([])).floor, bakeLight(request([cabinet])).floor];
  const at = ({ width, height, values }: typeof empty, x: number, z: number) => {
    const { widthM } = brief.dimensions;
    const column = Math.floor((x / widthM + 0.5) * width);
    // The first row of the light map is the open back and the last is the front wall, so z is
    // inverted. The row is rounded down before it is multiplied by the width, as a fraction would
    // shift the column. Each cell has four values, and the first is read.
    return values[(Math.floor((1 - z / brief.dimensions.depthM) * height) * width + column) * 4] ?? 0;
  };
  // The window is in the left wall, so the left side is brighter.
  expect(at(empty, -1.4, 2.5)).toBeGreaterThan(1.2 * at(empty, 1.6, 2.5));
  // The point is right below the center of the cabinet, and the same point in the empty room is
  // the reference, so the distance from the window doesn't matter.
  expect(at(furnished, 1.2, 2)).toBeLessThan(0.6 * at(empty, 1.2, 2));
});
