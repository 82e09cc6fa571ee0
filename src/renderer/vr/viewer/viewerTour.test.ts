import { expect, test } from 'vitest';
import { createEmptyVrProject } from '../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../shared/vr/vrTexts.ts';
import { withoutBlankTexts } from './viewerTour.ts';

test('labels the lead form and its buttons even if the author has deleted their texts', () => {
  const { formConfig } = createEmptyVrProject('Loft');
  const form = { ...formConfig, title: '', submitLabel: 'Go', consent: { ...formConfig.consent, label: ' ' } };
  const { title, consentLabel } = VR_TEXTS.en.leadForm;
  expect(withoutBlankTexts(form, VR_TEXTS.en.leadForm)).toEqual({
    ...form,
    title,
    consent: { ...form.consent, label: consentLabel },
  });
});
