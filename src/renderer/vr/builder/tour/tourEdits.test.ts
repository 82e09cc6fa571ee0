import { expect, it } from 'vitest';
import type { VrProject } from '../../../../shared/vr/model.ts';
import {
  createEmptyVrProject,
  createVrLinkHotspot,
  createVrScene,
  normalizeVrProject,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../../shared/vr/vrTexts.ts';
import {
  addScene,
  changeShownTitle,
  initialViewOf,
  mergeVrLeadFormConfig,
  mergeVrViewerDesign,
  moveOptionSet,
  moveScene,
  patchScene,
  patchYawLimits,
  placeSceneOnFloorplan,
  removeOptionSet,
  removeScene,
  removeType,
  renameTour,
  setYawLimit,
} from './tourEdits.ts';

/** Scenes a, b and c, each linked to the next, and a plan. */
function tour(): VrProject {
  const empty = createEmptyVrProject('Loft');
  const typeId = empty.activeTypeId;
  const project = ['a', 'b', 'c'].reduce((current, id) => {
    const scene = createVrScene({ id, typeId, image: { assetId: `pano_${id}` } });
    const target = { a: 'b', b: 'c', c: 'a' }[id] ?? null;
    return addScene({ ...scene, linkHotspots: [createVrLinkHotspot({ target })] })(current);
  }, empty);
  const image = { assetId: 'plan', fileName: null, width: 10, height: 10 };
  return { ...project, floorplans: [{ id: 'plan', name: 'Plan', typeId, image }] };
}

it('shows a new scene in a tour whose base set has another id than usual', () => {
  const empty = createEmptyVrProject();
  const project = { ...empty, globalOptionSets: [{ id: 'evening', name: 'Evening', role: 'group' as const }] };
  const scene = createVrScene({ id: 'a', typeId: empty.activeTypeId, image: { assetId: 'pano' } });
  expect(normalizeVrProject(addScene(scene)(project)).scenes.a?.image.assetId).toBe('pano');
});

it('removes all references to a deleted scene', () => {
  const project = tour();
  const types = project.types.map((type) => ({ ...type, startSceneId: 'b' }));
  const { scenes, sceneOrder, types: after } = removeScene('b')({ ...project, types });
  expect([Object.keys(scenes), sceneOrder, after[0]?.startSceneId]).toEqual([['a', 'c'], ['a', 'c'], null]);
  expect(scenes.a?.linkHotspots[0]?.target).toBeNull();
});

it('moves a dragged scene to the position of its target, in both directions', () => {
  expect(moveScene('a', 'c')(tour()).sceneOrder).toEqual(['b', 'c', 'a']);
  expect(moveScene('c', 'a')(tour()).sceneOrder).toEqual(['c', 'a', 'b']);
});

it('moves the initial view into the limits only while they are on', () => {
  const yawOf = ({ scenes }: VrProject) => scenes.a && initialViewOf(scenes.a).yaw;
  const project = patchScene('a', { initialView: { yaw: 2, pitch: 0, fov: 1 } })(tour());
  const limited = patchYawLimits('a', { enabled: true, leftYaw: -1, rightYaw: 1 })(project);
  const turnedOff = patchYawLimits('a', { enabled: false })(limited);
  expect([project, limited, turnedOff].map(yawOf)).toEqual([2, 1, 2]);
});

it.each([
  ['widens the range', 'rightYaw', 2, { enabled: true, leftYaw: -1, rightYaw: 2 }],
  [
    'removes the other end if it is at the same place',
    'leftYaw',
    0.999,
    { enabled: false, leftYaw: 0.999, rightYaw: null },
  ],
] as const)('%s when an end of the rotation is set', (_, side, yaw, expected) => {
  const limited = patchYawLimits('a', { enabled: true, leftYaw: -1, rightYaw: 1 })(tour());
  expect(setYawLimit('a', side, yaw)(limited).scenes.a?.viewLimits.yaw).toEqual(expected);
});

it('keeps the only panorama of a scene when its option set is removed', () => {
  const globalOptionSets = ['base', 'oak'].map((id) => ({ id, name: id, role: 'group' as const }));
  const scene = createVrScene({ id: 'a', image: { assetId: 'pano' } });
  const scenes = { a: { ...scene, images: { oak: scene.image }, defaultSetId: 'oak' } };
  const project = normalizeVrProject({ ...createEmptyVrProject(), globalOptionSets, scenes });
  expect(project.scenes.a?.image.assetId).toBe('pano');
  expect(normalizeVrProject(removeOptionSet('oak')(project)).scenes.a?.image.assetId).toBe('pano');
});

it('reorders option sets, but keeps the base set first', () => {
  const globalOptionSets = ['base', 'oak', 'evening'].map((id) => ({ id, name: id, role: 'group' as const }));
  const orderAfter = (id: string, places: number) =>
    moveOptionSet(id, places)({ ...tour(), globalOptionSets }).globalOptionSets.map((set) => set.id);
  expect(orderAfter('evening', -1)).toEqual(['base', 'evening', 'oak']);
  for (const id of ['oak', 'base']) expect(orderAfter(id, -1)).toEqual(['base', 'oak', 'evening']);
});

it('does not remove the last type of a tour', () => {
  const project = tour();
  expect(removeType(project.activeTypeId)(project)).toBe(project);
});

it('places scenes only on plans of their own type, and keeps coordinates that are not in the patch', () => {
  const project = placeSceneOnFloorplan(tour(), 'a', 'plan', { x: 0.2, y: 0.3, headingOffset: 1 });
  const moved = placeSceneOnFloorplan(project, 'a', 'plan', { x: 2 });
  expect(moved.scenes.a?.floorplanPos).toEqual({ floorplanId: 'plan', x: 1, y: 0.3, headingOffset: 1 });

  const elsewhere = { ...project, floorplans: project.floorplans.map((plan) => ({ ...plan, typeId: 'other' })) };
  expect(placeSceneOnFloorplan(elsewhere, 'b', 'plan', { x: 0 })).toBe(elsewhere);
  expect(placeSceneOnFloorplan(project, 'b', 'gone', { x: 0 })).toBe(project);
});

it('enables the lead form only if the purpose of the data is given', () => {
  const { formConfig } = tour();
  const texts = VR_TEXTS.en.leadForm;
  const withoutPurpose = { ...texts, consentPurpose: ' ' };
  expect(mergeVrLeadFormConfig(formConfig, { enabled: true }, withoutPurpose)).toMatchObject({ enabled: false });
  const form = mergeVrLeadFormConfig(formConfig, { enabled: true }, texts);
  expect(form).toMatchObject({ enabled: true, consent: { purposeText: texts.consentPurpose, retentionDays: 365 } });
  expect(mergeVrLeadFormConfig(form, { consent: { purposeText: 'Visits' } }, texts).consent.purposeText).toBe('Visits');
});

it('translates only the texts of the lead form that nobody has changed', () => {
  const formConfig = { ...tour().formConfig, title: 'Visit us' };
  expect(mergeVrLeadFormConfig(formConfig, { enabled: true }, VR_TEXTS.en.leadForm)).toMatchObject({
    title: 'Visit us',
    submitLabel: 'Send',
    consent: { label: 'I agree to the collection and use of my personal data.' },
  });
});

it('renames the type that has the name of the tour', () => {
  const project = tour();
  const types = [...project.types, { id: 'b', name: 'Type B', startSceneId: null }];
  const renamed = renameTour('Penthouse')({ ...project, types });
  expect([renamed.title, ...renamed.types.map(({ name }) => name)]).toEqual(['Penthouse', 'Penthouse', 'Type B']);
  const published = changeShownTitle('Open house')(renamed);
  expect([published.title, ...published.types.map(({ name }) => name)]).toEqual(['Open house', 'Penthouse', 'Type B']);
});

it('merges single fields into the design', () => {
  const { design } = tour().settings.viewer;
  const changed = mergeVrViewerDesign(design, { menu: { scale: 1.5 }, hotspots: { link: { iconColor: '#aa0000' } } });
  expect(changed).toEqual({
    ...design,
    menu: { ...design.menu, scale: 1.5 },
    hotspots: { ...design.hotspots, link: { ...design.hotspots.link, iconColor: '#AA0000' } },
  });
});
