/*
 * Checks normalization with two kinds of tests: properties that hold for generated records, and
 * fixed examples with exact results. The properties normalize a value once, then normalize both
 * that result and a copy read back from JSON, and compare the texts. The examples pin down the
 * rules for names, ids, types, start scenes, menus, notices and form fields. No test depends on
 * another, because each builds its own tour.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { MAX_TOUR_TITLE_LENGTH } from '../limits.ts';
import { normalizeFloorplanImageRef, normalizeMediaAssetRef, normalizeVrSceneImageRef } from './assetRefs.ts';
import { hostile, storedHotspot, storedPicture, storedTour, storedViewer } from './testTours.ts';
import { normalizeVrIndividualHotspot, normalizeVrInfoHotspot, normalizeVrLinkHotspot } from './vrHotspotFactory.ts';
import {
  createEmptyVrProject,
  getActiveTypeId,
  getDefaultTypeId,
  normalizeSceneYawLimits,
  normalizeVrGlobalOptionSetsWithReport,
  normalizeVrInitialView,
  normalizeVrProject,
  normalizeVrProjectFormConfig,
  normalizeVrProjectMenu,
  normalizeVrProjectNotice,
  normalizeVrProjectWithReport,
  normalizeVrTypes,
  normalizeVrViewerSettings,
  resolveVrProjectStartSceneId,
  touchVrProject,
  type VrProject,
} from './vrProjectSchema.ts';

/**
 * Comparing JSON text also compares the order of the members, which toEqual ignores. The order
 * matters because tours are compared by a hash of their normalized form.
 */
const written = (value: unknown) => JSON.stringify(value);
/**
 * The round trip drops undefined members and turns NaN into null, so the next normalization gets
 * what a saved tour would contain.
 */
const readBack = (value: unknown) => JSON.parse(written(value));
/**
 * The id is needed because normalizeVrProject returns a record without one unchanged, and the cast
 * would then be wrong. The members come last, so a test can replace the id.
 */
const normalized = (members: object) => normalizeVrProject({ id: 'p', ...members }) as VrProject;

describe('a normalized tour', () => {
  it('does not change when it is normalized again, also after saving it', async () => {
    // The first result may differ from the stored tour in many ways; what counts is that a second
    // pass has no further effect. 200 runs are twice the default of fast-check.
    await fc.assert(
      fc.property(storedTour, (tour) => {
        const first = normalizeVrProject(tour);
        expect(written(normalizeVrProject(first))).toBe(written(first));
        expect(written(normalizeVrProject(readBack(first)))).toBe(written(first));
      }),
      { numRuns: 200 },
    );
  });

  // The text has 5 × 100 = 500 characters, so the limit has to stay below that for this test to
  // work. Expecting the exact length also catches titles that are cut too short.
  it('has a title that fits into the lists and pages that show it', () => {
    const title = 'Loft '.repeat(100);
    // Both ways are checked because createEmptyVrProject shortens the title itself, without
    // calling normalizeVrProject.
    const titles = [normalized({ title }).title, createEmptyVrProject(title).title];
    expect(titles.map((shortened) => shortened?.length)).toEqual([MAX_TOUR_TITLE_LENGTH, MAX_TOUR_TITLE_LENGTH]);
  });

  // Each row has a name, a generator and a normalizer whose result must be valid input for the
  // same normalizer. Option sets and types are therefore wrapped in a record again: their
  // normalizers read a list from a member of the tour, but the list alone would not be such a
  // record.
  it.each<[string, fc.Arbitrary<unknown>, (value: unknown) => unknown]>([
    ['viewer settings', storedViewer, normalizeVrViewerSettings],
    ['pictures', storedPicture, normalizeVrSceneImageRef],
    ['media', storedPicture, normalizeMediaAssetRef],
    ['floor plan images', storedPicture, normalizeFloorplanImageRef],
    ['link hotspots', storedHotspot, normalizeVrLinkHotspot],
    ['info hotspots', storedHotspot, normalizeVrInfoHotspot],
    ['individual hotspots', storedHotspot, (value) => normalizeVrIndividualHotspot(value)],
    [
      'option sets',
      storedTour,
      (value) => ({ globalOptionSets: normalizeVrGlobalOptionSetsWithReport(value).globalOptionSets }),
    ],
    ['types', storedTour, (value) => ({ types: normalizeVrTypes(value) })],
    ['menu', fc.record({ links: fc.array(hostile) }), normalizeVrProjectMenu],
    ['notice', fc.record({ text: hostile, blocks: hostile }), normalizeVrProjectNotice],
    [
      'lead form',
      fc.record({ title: hostile, consent: fc.record({ retentionDays: hostile }) }),
      normalizeVrProjectFormConfig,
    ],
    [
      'initial view',
      fc.record({ yaw: hostile, pitch: hostile, fov: hostile }),
      (value) => normalizeVrInitialView(value),
    ],
    ['yaw limits', fc.record({ enabled: fc.boolean(), leftYaw: hostile, rightYaw: hostile }), normalizeSceneYawLimits],
  ])('%s do not change when they are normalized again', async (_, stored, normalize) => {
    // About nine in ten values have the shape that the row names. The others replace the whole
    // record by a hostile value, so normalizers must also cope without a record.
    await fc.assert(
      fc.property(fc.oneof({ weight: 9, arbitrary: stored }, { weight: 1, arbitrary: hostile }), (value) => {
        const first = normalize(value);
        expect(written(normalize(first))).toBe(written(first));
        // JSON.parse throws for undefined, so a normalizer that returns undefined fails here even
        // if its two results are equal.
        expect(written(normalize(readBack(first)))).toBe(written(first));
      }),
    );
  });

  it('contains only valid references', async () => {
    await fc.assert(
      fc.property(storedTour, (tour) => {
        const { types, activeTypeId, scenes, floorplans, globalOptionSets } = normalized(tour);
        const typeIds = types.map(({ id }) => id);
        // A set drops duplicates, so the ids ['a', 'a'] would give 1 instead of 2.
        expect(new Set(typeIds).size).toBe(types.length);
        // This also proves that there is at least one type, even if the stored tour had none.
        expect(typeIds).toContain(activeTypeId);
        expect(globalOptionSets.length).toBeGreaterThan(0);
        for (const { typeId } of [...floorplans, ...Object.values(scenes)]) expect(typeIds).toContain(typeId);
        for (const { id, startSceneId } of types) {
          // The scene must exist and also belong to this very type; a scene of another type is not
          // a valid start. Null is allowed for a type without a start scene.
          if (startSceneId !== null)
            expect(Object.entries(scenes)).toContainEqual([startSceneId, expect.objectContaining({ typeId: id })]);
        }
        for (const scene of Object.values(scenes)) {
          for (const { target } of scene.linkHotspots) {
            // Reading the own property avoids finding inherited members for a target such as
            // "toString". A missing scene gives undefined, which can't equal the type id checked
            // above.
            if (target !== null)
              expect(Object.getOwnPropertyDescriptor(scenes, target)?.value.typeId).toBe(scene.typeId);
          }
        }
      }),
    );
  });
});

describe('normalizeVrProject', () => {
  it.each([null, 'tour', [1], { startSceneId: 'a' }, { id: '' }])(
    'returns values that are not tours unchanged: %j',
    (value) => {
      // toBe compares identity: the caller gets the same object back, not the copy that
      // normalizeVrProject makes first.
      expect(normalizeVrProject(value)).toBe(value);
    },
  );

  it('keeps unknown fields and does not modify its argument', () => {
    const stored = {
      title: ' A ',
      notes: { deep: [1] },
      schemaVersion: 2,
      sceneOrder: ['gone'],
      globalOptionToggle: 1,
    };
    // An id of one space is truthy, so this is a tour, and the id isn't trimmed. Scenes that
    // aren't records are removed, but scene c stays although its group is a number.
    const project = { id: ' ', ...stored, scenes: { a: null, b: 'text', c: { group: 5 } } };
    const before = written(project);
    // The toggle is split off because normalization removes it. The rest must stay as it is: the
    // title keeps its spaces, the version stays 2 until touchVrProject sets it, and the order may
    // name a scene that doesn't exist.
    const { globalOptionToggle, ...carried } = stored;
    expect(normalizeVrProject(project)).toMatchObject({ id: ' ', ...carried });
    expect(Object.keys(normalized(project).scenes)).toEqual(['c']);
    expect(normalized(project)).not.toHaveProperty('globalOptionToggle');
    expect(written(project)).toBe(before);
  });

  // The first type falls back to the trimmed title, or to "기본" if that is blank. Later ones get
  // their position, so the second becomes "기본 2". A label is used if there is no name, but a blank
  // name hides it: the fourth type becomes "기본 4", not "D".
  it.each([
    ['nothing', { title: ' Loft ' }, ['Loft']],
    ['a blank title', { title: ' ', types: [] }, ['기본']],
    [
      'invalid types',
      { title: 'Loft', types: [null, { id: 'b' }, { label: ' C ' }, { name: ' ', label: 'D' }] },
      ['Loft', '기본 2', 'C', '기본 4'],
    ],
  ])('names types after %s', (_, stored, names) => {
    expect(normalized(stored).types.map(({ name }) => name)).toEqual(names);
  });

  it('keeps the first of two records with the same id', () => {
    const image = { assetId: 'x' };
    // Ids are compared after trimming, so " a " and "a" are duplicates, and the second type gets a
    // new id.
    const { types, floorplans } = normalized({
      types: [{ id: ' a ' }, { id: 'a' }],
      floorplans: [{ id: 'f' }, { id: 'f', image }, { id: 'f', assetId: 'y', typeId: 'gone' }],
    });
    expect(types.map(({ id }) => id)).toEqual(['a', expect.stringMatching(/^vr_type_/)]);
    // The first floor plan has no image and is removed, so it doesn't claim the id "f", but it
    // still counts for the default names, which start at 2 here. The unknown type "gone" becomes
    // the active type "a".
    expect(floorplans).toEqual([
      { id: 'f', name: 'Floorplan 2', typeId: 'a', image: { assetId: 'x', fileName: null, width: null, height: null } },
      expect.objectContaining({ id: expect.stringMatching(/^vr_floorplan_/), name: 'Floorplan 3', typeId: 'a' }),
    ]);
  });

  it('finds the type of a scene in the scene, an older list or the active type', () => {
    const { scenes, types } = normalized({
      types: [{ id: 'a', sceneIds: ['listed', 'lost'] }, { id: 'b', sceneIds: ['listed', 'start'] }, { id: 'c' }],
      activeTypeId: 'c',
      startSceneId: 'start',
      scenes: { own: { typeId: ' b ' }, listed: {}, lost: { typeId: 'gone' }, start: {}, other: {} },
    });
    // "listed" is in two lists, and the first one wins. "lost" has a type of its own that doesn't
    // exist, so it gets the active type "c" although the list of "a" names it.
    expect(Object.values(scenes).map(({ typeId }) => typeId)).toEqual(['b', 'a', 'c', 'b', 'c']);
    // The start scene of the whole tour moves to the type that owns this scene, here "b".
    expect(types.map(({ startSceneId }) => startSceneId)).toEqual([null, 'start', null]);
  });

  it('reports removed design fields of hotspots', () => {
    const tour = {
      id: 'p',
      scenes: { a: { infoHotspots: ['x', { id: 'h', iconScale: null, iconColor: 'red', iconBgEnabled: false }] } },
    };
    // The index counts invalid entries too: "x" has index 0, so the hotspot has index 1.
    const drop = {
      sceneId: 'a',
      hotspotKind: 'info',
      hotspotId: 'h',
      hotspotIndex: 1,
      reason: 'hotspot_instance_design_invalid',
    };
    // A field set to null is reported as well, while iconBgEnabled is not. The order of the report
    // differs from the order in the stored hotspot.
    expect(normalizeVrProjectWithReport(tour).droppedHotspotDesignFields).toEqual([
      { ...drop, field: 'iconColor' },
      { ...drop, field: 'iconScale' },
    ]);
  });
});

it('creates new tours in normalized form and sets their version', () => {
  const project = createEmptyVrProject('  ');
  expect(project).toMatchObject({
    title: 'Untitled VR Project',
    types: [{ name: 'Untitled VR Project' }],
    status: 'draft',
  });
  // Otherwise the text of a new tour, and with it the hash, would change when it is read for the
  // first time.
  expect(written(normalizeVrProject(project))).toBe(written(project));
  const touched = touchVrProject({ ...project, schemaVersion: 2, updatedAt: '' });
  expect(touched).toEqual({ ...project, updatedAt: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/) });
});

it('starts in the first type that has scenes, whichever type is open in the builder', () => {
  const scenes = { s1: { typeId: 'b' }, s2: { typeId: 'a' }, s3: { typeId: 'a' } };
  const project = {
    types: [{ id: 'a', startSceneId: 's1' }, { id: 'b' }],
    activeTypeId: 'b',
    scenes,
    sceneOrder: ['s3'],
  };
  // Type "a" names s1, which belongs to "b", so its start scene is ignored. The first scene of "a"
  // is s3, because sceneOrder puts it before s2.
  expect(resolveVrProjectStartSceneId(project)).toBe('s3');
  expect(resolveVrProjectStartSceneId({ ...project, types: [{ id: 'a', startSceneId: 's2' }] })).toBe('s2');
  // The type "empty" has no scenes and is skipped, so "b" provides s1. Without types, as in the
  // next check, the first scene of the tour is used.
  expect(resolveVrProjectStartSceneId({ ...project, types: [{ id: 'empty' }, { id: 'b' }, { id: 'a' }] })).toBe('s1');
  expect(resolveVrProjectStartSceneId({ scenes })).toBe('s1');
  expect(resolveVrProjectStartSceneId(null)).toBeNull();
  expect([getActiveTypeId(project), getDefaultTypeId({ types: [{ id: 'a' }] }), getDefaultTypeId(null)]).toEqual([
    'b',
    'a',
    null,
  ]);
});

describe('menu, notice and lead form', () => {
  it.each([
    [{ text: '' }, { text: '', html: '' }],
    [{ blocks: [{ text: 'a' }, { text: '  ' }, { text: 'b ' }] }, { text: 'a\nb ', html: '' }],
    [
      { html: '<p>a</p>', blocks: [{ text: ' ' }] },
      { text: '', html: '<p>a</p>' },
    ],
  ])('normalizes the notice %j', (stored, notice) => {
    // Blank blocks are left out and the others are joined by line breaks without trimming, so "a",
    // "  " and "b " give "a\nb ".
    expect(normalizeVrProjectNotice(stored)).toEqual({ enabled: false, ...notice });
  });

  it('accepts only booleans as flags and only records as links', () => {
    const link = { label: 'Home', url: 'https://example.com' };
    // The text "false" isn't a boolean, so the flag gets its default, true. Unknown members such
    // as "more" are removed.
    const menu = normalizeVrProjectMenu({ enabled: 'false', showSceneMenu: false, links: [null, link, 'x'], more: 1 });
    expect(menu).toEqual({ enabled: true, showTypeSelector: true, showSceneMenu: false, links: [link] });
    expect(menu.links[0]).not.toBe(link);
  });

  it('removes data that somebody has entered into the form', () => {
    const defaults = normalizeVrProjectFormConfig();
    const entered = { ...defaults, answers: ['Kim'], fields: { ...defaults.fields, name: { value: 'Kim' }, age: {} } };
    // Neither the extra member, the value inside a known field nor the unknown field may survive.
    expect(normalizeVrProjectFormConfig(entered)).toEqual(defaults);
  });

  // An empty title is kept because it is text, but a number gives the default. The emoji takes two
  // UTF-16 units, so a cut after 60 would split it, and 59 remain. Days are rounded down to at
  // least 1: 3.9 gives 3, and 0.5 gives 1.
  it.each([
    ['title', '', ''],
    ['title', 5, '상담 신청'],
    ['title', `${'x'.repeat(59)}😀`, 'x'.repeat(59)],
    ['fabTextColor', ' #a1b2c3 ', '#A1B2C3'],
    ['fabTextColor', '#abc', '#FFFFFF'],
    ['consent', { retentionDays: 3.9 }, expect.objectContaining({ retentionDays: 3 })],
    ['consent', { retentionDays: 0.5 }, expect.objectContaining({ retentionDays: 1 })],
    ['consent', { retentionDays: '30' }, expect.objectContaining({ retentionDays: 365 })],
  ])('normalizes the form field %s from %j', (field, stored, value) => {
    expect(normalizeVrProjectFormConfig({ [field]: stored })).toMatchObject({ [field]: value });
  });
});
