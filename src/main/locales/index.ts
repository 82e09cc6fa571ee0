import { promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { english } from './en.ts';
import { korean } from './ko.ts';

/** Pass `application.locale`. It changes when the user chooses another language. */
export function mainTexts(locale: string): typeof korean {
  return promptLanguage(locale) === 'ko' ? korean : english;
}
