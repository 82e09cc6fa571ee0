/*
 * Checks how stored tours, including those in older formats, are normalized. Most tests pass a
 * small partial project through normalizeVrProject and look at the resulting scenes, so they cover
 * the option sets, images, hotspots and floor plans together. The rest call single normalizers
 * with tables of values, or the functions that create scenes and hotspots. Many inputs are broken
 * on purpose, since normalizing must repair or drop them without throwing.
 */
import { describe, expect, it } from 'vitest';
import { normalizeVrSceneImageRef } from './assetRefs.ts';
import {
  createVrIndividualHotspot,
  createVrInfoHotspot,
  createVrLinkHotspot,
  createVrScene,
  normalizeRotationDeg,
  normalizeVrGlobalOptionSetsWithReport,
  normalizeVrInitialView,
  normalizeVrProject,
  type VrProject,
} from './vrProjectSchema.ts';

const picture = (assetId: string) => ({ assetId });
const normalized = (members: object) => normalizeVrProject({ id: 'p', ...members }) as VrProject;
/**
 * Stores one scene under the id "s" and returns it after the whole project was normalized, so
 * rules that need the option sets, types or floor plans apply too.
 */
const scene = (stored: object, members: object = {}) => normalized({ ...members, scenes: { s: stored } }).scenes.s!;
/** Returns the image that the scene shows for each option set, by name. */
function picturesByName(project: VrProject, sceneId = 's') {
  // An undefined asset id in the result means that the scene has no image for that set.
  const { images } = project.scenes[sceneId]!;
  return project.globalOptionSets.map(({ id, name }) => [name, images[id]?.assetId]);
}

describe('global option sets', () => {
  it('keeps as many sets of each role as the viewer supports, with names based on their position', () => {
    // The first set becomes a group whatever its stored role. Of the remaining five, one toggle
    // and two groups are kept, so the third and the sixth are dropped.
    const roles = ['toggle', 'toggle', 'toggle', 'group', 'group', 'group'];
    const stored = { globalOptionSets: roles.map((role) => ({ role })) };
    const { globalOptionSets, droppedSets } = normalizeVrGlobalOptionSetsWithReport(stored);
    // Names are numbered by the stored position, before sets are dropped: "디스플레이 5" is only the
    // fourth set that is kept.
    expect(globalOptionSets.map(({ name, role }) => `${name}: ${role}`)).toEqual([
      '디스플레이: group',
      '공실: toggle',
      '디스플레이 4: group',
      '디스플레이 5: group',
    ]);
    expect(globalOptionSets[0]?.id).toBe('vr_global_set_base');
    expect(droppedSets).toEqual([
      { id: null, name: '유상 옵션', role: 'toggle', reason: 'max_global_toggle_sets' },
      { id: null, name: '디스플레이 6', role: 'group', reason: 'max_global_group_sets' },
    ]);
  });

  it('keeps images only for existing sets', () => {
    const sets = { globalOptionSets: [{ id: 'a' }, { id: 'b' }, { id: 'b' }] };
    // "gone" belongs to no set and the image for "a" has no asset, so only "b" remains. The older
    // `image` isn't used for the base set "a" here, which leaves the scene's own image empty.
    const stored = { image: picture('old'), images: { b: picture('2'), gone: picture('3'), a: {} } };
    expect(scene(stored, sets)).toMatchObject({ image: { assetId: null }, images: { b: { assetId: '2' } } });
    expect(Object.keys(scene(stored, sets).images)).toEqual(['b']);
  });

  it('keeps the panorama of a new scene if the base set has an unusual id', () => {
    // The scene is created without knowing the option sets of the tour, so its image is stored
    // under the default base id. Normalizing must move it to "mine".
    const added = createVrScene({ name: ' ', image: picture('new') });
    const { image, images, name } = scene(added, { globalOptionSets: [{ id: 'mine' }] });
    expect([image.assetId, images.mine?.assetId, name]).toEqual(['new', 'new', 'Untitled Scene']);
  });
});

describe('versions in older tours', () => {
  const variants = (...labels: string[]) => labels.map((label) => ({ label, image: picture(label) }));

  it('are converted to option sets by name, and the rest to options of their scene', () => {
    // The first version becomes the image of the base set, the next two become sets of their own,
    // and "Z" no longer fits and stays with its scene.
    const tour = normalized({ scenes: { s: { options: variants('Base', 'X', 'Y', 'Z') } } });
    expect(picturesByName(tour)).toEqual([
      ['디스플레이', 'Base'],
      ['X', 'X'],
      ['Y', 'Y'],
    ]);
    expect(tour.scenes.s).toMatchObject({ individualOptions: [{ name: 'Z', image: { assetId: 'Z' } }] });
    expect(tour.scenes.s).not.toHaveProperty('options');
  });

  it('prefer the default names, whichever scene has them', () => {
    // "공실" gets a set before "X", although only the second scene has it, and "Y" no longer fits.
    // The second scene's own image fills its base set, so its "디스플레이" version becomes an
    // individual option.
    const scenes = {
      s: { options: variants('Base', 'X', 'Y') },
      t: { image: picture('own'), options: variants('B', '공실', '디스플레이') },
    };
    const tour = normalized({ scenes });
    expect(picturesByName(tour)).toEqual([
      ['디스플레이', 'Base'],
      ['공실', undefined],
      ['X', 'X'],
    ]);
    expect(picturesByName(tour, 't')).toEqual([
      ['디스플레이', 'own'],
      ['공실', '공실'],
      ['X', undefined],
    ]);
    const names = Object.values(tour.scenes).map((found) => found.individualOptions.map(({ name }) => name));
    expect(names).toEqual([['Y'], ['디스플레이']]);
  });

  it('are numbered if they have no name, and need an image', () => {
    // Numbers come from the position in the stored list, counting entries without an image: the
    // third and fifth entries become "옵션 3" and "옵션 5". The scene's own image takes the base set
    // instead of picture "1".
    const options = [{ image: {} }, { image: picture('1') }, { image: picture('2') }, {}, { image: picture('4') }];
    const tour = normalized({ scenes: { s: { image: picture('own'), options } } });
    expect(picturesByName(tour)).toEqual([
      ['디스플레이', 'own'],
      ['옵션 3', '2'],
      ['옵션 5', '4'],
    ]);
  });
});

// The rows cover numbers stored as text, older names such as `size` and `contentType`, nested
// thumbnails, of which only one level is kept, and an image without an asset id, which loses all
// its other fields.
it.each([
  [
    { assetId: 7, ext: 'jpg', bytes: '12', policyVersion: 0, kind: 'x' },
    { assetId: '7', ext: 'jpg', extension: 'jpg', bytes: 12 },
  ],
  [
    { assetId: 'a', size: 0, downscaled: 'true', contentType: 'image/png' },
    { assetId: 'a', mimeType: 'image/png', bytes: 0 },
  ],
  [
    { assetId: 'a', thumbnail: { assetId: 'b', thumbnail: picture('c') }, source: {}, variants: { high: {} } },
    { assetId: 'a', thumbnail: { assetId: 'b', fileName: null, width: null, height: null } },
  ],
  [{ fileName: 'a.jpg', thumbnail: picture('b') }, { assetId: null }],
])('normalizes the image %j', (stored, image) => {
  // The defaults come first, so a row lists only what differs from them. toEqual ignores
  // properties that are undefined.
  expect(normalizeVrSceneImageRef(stored)).toEqual({ fileName: null, width: null, height: null, ...image });
});

// A yaw of 4 is more than half a turn and wraps to 4 - 2π, about -2.28. A field of view of null
// counts as 0 and is raised to the smallest allowed value, while text that isn't a number gives
// the default.
it.each([
  [{ yaw: 4 }, { yaw: 4 - 2 * Math.PI, pitch: 0, fov: Math.PI / 2 }],
  [
    { yaw: 0.3, fov: 'wide' },
    { yaw: 0.3, fov: Math.PI / 2 },
  ],
  [
    { pitch: '1', fov: null },
    { pitch: 1, fov: 2 ** -52 },
  ],
])('normalizes the initial view %j', (stored, view) => {
  expect(normalizeVrInitialView(stored)).toMatchObject(view);
});

it('keeps positions only on existing floor plans', () => {
  const plans = { floorplans: [{ id: 'f', assetId: 'x' }] };
  // The id is trimmed before it is looked up, x is rounded to six decimals and y is limited to 1.
  const marker = { floorplanId: ' f ', x: 0.1234567, y: 7 };
  expect(scene({ floorplanPos: marker }, plans).floorplanPos).toEqual({
    floorplanId: 'f',
    x: 0.123457,
    y: 1,
    headingOffset: 0,
  });
  expect(scene({ floorplanPos: { floorplanId: 'gone' } }, plans).floorplanPos).toBeNull();
});

describe('hotspots', () => {
  // Rotations snap to steps of 45 degrees, and halves round up: -67.5 is -1.5 steps, which becomes
  // -1 step, or 315. 1e20 leaves 280 after full turns, which rounds to 270.
  it.each([
    [22.5, 45],
    [-22.5, 0],
    [-45, 315],
    [-67.5, 315],
    [400, 45],
    [360, 0],
    ['90', 90],
    [null, 0],
    [1e20, 270],
  ])('normalizes a rotation of %s to %s', (stored, rotation) => {
    // toBe distinguishes 0 from -0, so the result for -22.5 must not be a negative zero.
    expect(normalizeRotationDeg(stored)).toBe(rotation);
  });

  it('can only link to scenes of the same type, but are kept otherwise', () => {
    // "u" has another type and "gone" doesn't exist. "constructor" is a name that plain objects
    // inherit, and it must not count as a scene. A link to its own scene is kept.
    const links = ['t', 'u', 'gone', 'constructor', 's'].map((target) => ({ target }));
    const scenes = { s: { typeId: 'a', linkHotspots: links }, t: { typeId: 'a' }, u: { typeId: 'b' } };
    const { linkHotspots } = normalized({ types: [{ id: 'a' }, { id: 'b' }], scenes }).scenes.s!;
    expect(linkHotspots.map(({ target }) => target)).toEqual(['t', null, null, null, 's']);
  });

  it('can only select options of their own scene', () => {
    // Only three options are kept, so the hotspot for option "4" loses its selection. `optionId`
    // is read as an older name, and even the broken entry becomes a hotspot without an option.
    const stored = {
      individualOptions: ['1', '2', '3', '4'].map((id) => ({ id })),
      individualHotspots: [{ optionId: '3' }, { individualOptionId: '4' }, 'broken'],
    };
    const { individualOptions, individualHotspots } = scene(stored);
    expect(individualOptions.map(({ name }) => name)).toEqual(['옵션 1', '옵션 2', '옵션 3']);
    expect(individualHotspots.map(({ individualOptionId }) => individualOptionId)).toEqual(['3', null, null]);
  });

  it('convert older icon names, and accept only exact media types', () => {
    // " image" isn't trimmed, so it falls back to "text". Titles and labels are trimmed, but the
    // description keeps its spaces and line break. A photoPreview of 0 doesn't switch the preview
    // off.
    const { linkHotspots, infoHotspots } = scene({
      linkHotspots: [
        { icon: 'floor', photoPreview: 0 },
        { icon: 'constructor', label: ' a ' },
      ],
      infoHotspots: [
        {
          mediaType: ' image',
          iconStyle: 'question',
          title: ' a ',
          description: ' b\n',
          image: { assetId: 'x', contentType: 'c' },
        },
      ],
    });
    expect(linkHotspots).toMatchObject([
      { icon: 'floor-arrow', photoPreview: true },
      { icon: 'arrow', label: 'a' },
    ]);
    expect(infoHotspots[0]).toMatchObject({
      mediaType: 'text',
      iconStyle: 'help',
      title: 'a',
      description: ' b\n',
      image: { mimeType: null },
    });
  });

  it('are created with a new id and the default design', () => {
    // The id and the color must be ignored. The check below removes the UUID and compares the
    // prefix, so "taken" would fail it.
    const given = { yaw: 1, id: 'taken', iconColor: '#000000' };
    const made = [
      createVrLinkHotspot(given),
      createVrInfoHotspot(given),
      createVrIndividualHotspot({ ...given, individualOptionId: 'o' }),
    ];
    expect(made.map(({ id }) => id.replace(/_[0-9a-f-]{36}$/, ''))).toEqual([
      'vr_link',
      'vr_info',
      'vr_individual_hotspot',
    ]);
    for (const hotspot of made) expect(hotspot).not.toHaveProperty('iconColor');
    expect(made[2]).toMatchObject({ yaw: 1, pitch: 0, kind: 'individual', individualOptionId: 'o', showLabel: true });
  });
});
