import { type PromptLanguage, promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { createStoredChoice } from '../ui/storedChoice.ts';

export type Language = PromptLanguage;

export const languageSetting = createStoredChoice<Language>({
  key: 'sorn.language',
  values: ['ko', 'en'],
  system: () => promptLanguage(navigator.language),
  watchSystem: (changed) => addEventListener('languagechange', changed),
});
