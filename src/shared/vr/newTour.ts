/** New tours, and the texts that visitors see in them, in the language of the user. */
import { VR_PROJECT_DEFAULT_FORM_CONFIG } from './constants/vrProjectConstants.ts';
import type { VrProject, VrProjectFormConfig } from './model.ts';
import { createEmptyVrProject } from './project.ts';
import { VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY } from './vrProjectSchema.ts';
import { VR_TEXTS, type VrTexts } from './vrTexts.ts';

export type VrTextLanguage = keyof typeof VR_TEXTS;

export function createVrProjectIn(language: unknown, title?: unknown): VrProject {
  const { optionSetNames, leadForm } = VR_TEXTS[language === 'en' ? 'en' : 'ko'];
  const name = optionSetNames[VR_GLOBAL_OPTION_PRESET_NAME_DISPLAY];
  const project = createEmptyVrProject(title);
  return {
    ...project,
    globalOptionSets: project.globalOptionSets.map((set) => ({ ...set, name })),
    formConfig: withLeadFormTexts(project.formConfig, leadForm),
  };
}

/** Replaces the texts that are still those of a new tour, which are Korean. */
export function withLeadFormTexts(form: VrProjectFormConfig, texts: VrTexts['leadForm']): VrProjectFormConfig {
  const { title, submitLabel, consent } = VR_PROJECT_DEFAULT_FORM_CONFIG;
  return {
    ...form,
    title: form.title === title ? texts.title : form.title,
    submitLabel: form.submitLabel === submitLabel ? texts.submitLabel : form.submitLabel,
    consent: { ...form.consent, label: form.consent.label === consent.label ? texts.consentLabel : form.consent.label },
  };
}
