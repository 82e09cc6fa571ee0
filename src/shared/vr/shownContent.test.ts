import { expect, it } from 'vitest';
import { buildVrExportManifest } from './exports/vrExportManifest.ts';
import { createPublicVrProjectConfig } from './publicForm.ts';
import { withoutHiddenContent } from './shownContent.ts';
import { normalizeVrProject } from './vrProjectSchema.ts';

const image = (assetId: string) => ({ assetId, fileName: `${assetId}.jpg` });

it('removes notices, photos and options that visitors can not see', () => {
  const tour = normalizeVrProject({
    id: 'vr_project_1',
    notice: { enabled: false, text: 'hidden', html: '<p>hidden</p>' },
    scenes: {
      a: {
        individualOptions: [
          { id: 'oak', image: image('shown_oak') },
          { id: 'unused', image: image('hidden_option') },
        ],
        individualHotspots: [{ id: 'h', individualOptionId: 'oak' }],
        infoHotspots: [
          { id: 'text', mediaType: 'text', image: image('hidden_a'), video: image('hidden_b') },
          { id: 'image', mediaType: 'image', image: image('shown_photo'), video: image('hidden_c') },
        ],
      },
    },
  });
  const shown = tour?.id ? withoutHiddenContent(tour) : null;
  expect(JSON.stringify(shown)).not.toContain('hidden');
  expect(buildVrExportManifest(shown).assets.map(({ assetId }) => assetId)).toEqual(['shown_oak', 'shown_photo']);
});

it.each([true, false])('keeps floor plans and menu links only if visitors can see them (%s)', (isShown) => {
  const tour = normalizeVrProject({
    id: 'vr_project_1',
    settings: { viewer: { minimapEnabled: isShown } },
    menu: { enabled: isShown, links: [{ label: 'Prices', url: 'https://example.com/prices' }] },
    floorplans: [{ id: 'plan', image: image('plan_photo') }],
    scenes: { a: { floorplanPos: { floorplanId: 'plan', x: 0.5, y: 0.5 } } },
  });
  const shown = tour?.id ? withoutHiddenContent(tour) : null;
  expect(buildVrExportManifest(shown).assets).toHaveLength(isShown ? 1 : 0);
  expect(shown?.menu.links).toHaveLength(isShown ? 1 : 0);
  expect(createPublicVrProjectConfig(shown).scenes.a?.floorplanPos?.floorplanId).toBe(isShown ? 'plan' : undefined);
});

it.each([
  ['all types that have scenes, with their names, if visitors can choose one', true, ['hall', 'kitchen'], 2, 'Kim 84A'],
  ['only the type of the start scene, if the choice is hidden', false, ['hall'], 1, 'Garden house'],
])('keeps %s', (_, showTypeSelector, scenes, optionSets, firstName) => {
  const panorama = (assetId: string, ...sets: string[]) => Object.fromEntries(sets.map((set) => [set, image(assetId)]));
  const tour = normalizeVrProject({
    id: 'vr_project_1',
    title: 'Kim 84A',
    settings: { viewer: { viewerTitle: 'Garden house' } },
    menu: { enabled: true, showTypeSelector },
    types: [{ id: 'kim', name: 'Kim 84A' }, { id: 'lee' }, { id: 'empty', name: 'Kim, not signed' }],
    globalOptionSets: [{ id: 'base' }, { id: 'night' }],
    scenes: {
      hall: { typeId: 'kim', images: panorama('hall_photo', 'base') },
      kitchen: { typeId: 'lee', images: panorama('kitchen_photo', 'base', 'night') },
    },
    sceneOrder: ['kitchen', 'hall'],
  });
  const shown = tour?.id ? withoutHiddenContent(tour) : null;
  expect(Object.keys(createPublicVrProjectConfig(shown).scenes)).toEqual(scenes);
  expect(shown?.types).toHaveLength(scenes.length);
  expect(shown?.globalOptionSets).toHaveLength(optionSets);
  expect(shown?.sceneOrder).toHaveLength(scenes.length);
  expect(buildVrExportManifest(shown).assets).toHaveLength(scenes.length);
  expect(shown?.types[0]?.name).toBe(firstName);
  expect(shown?.title).toBe('Garden house');
  expect(JSON.stringify(shown)).not.toContain('not signed');
});
