/*
 * Checks two helpers of the viewer on projects made by the shared factories: one fills blank form
 * texts with standard ones, the other counts hotspots that visitors can't see.
 */
import { expect, test } from 'vitest';
import {
  createEmptyVrProject,
  createVrIndividualHotspot,
  createVrLinkHotspot,
  createVrScene,
} from '../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../shared/vr/vrTexts.ts';
import { countHiddenHotspots, withoutBlankTexts } from './viewerTour.ts';

test('labels the lead form and its buttons even if the author has deleted their texts', () => {
  const { formConfig } = createEmptyVrProject('Loft');
  // The empty title and the label of one space both count as blank, while "Go" must survive
  // unchanged.
  const form = { ...formConfig, title: '', submitLabel: 'Go', consent: { ...formConfig.consent, label: ' ' } };
  const { title, consentLabel } = VR_TEXTS.en.leadForm;
  expect(withoutBlankTexts(form, VR_TEXTS.en.leadForm)).toEqual({
    ...form,
    title,
    consent: { ...form.consent, label: consentLabel },
  });
});

test('counts the hotspots without a scene or a photo, which visitors do not see', () => {
  // Only "kitchen" leads to an existing scene, so two links are hidden. The individual hotspot has
  // no option with a photo and makes three.
  const linkHotspots = ['kitchen', null, 'deleted'].map((target) => createVrLinkHotspot({ target }));
  const individualHotspots = [createVrIndividualHotspot()];
  const scenes = { hall: { ...createVrScene(), linkHotspots, individualHotspots }, kitchen: createVrScene() };
  expect(countHiddenHotspots({ ...createEmptyVrProject('Loft'), scenes })).toBe(3);
});
