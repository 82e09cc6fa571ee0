import { promptLanguage } from '../../shared/constants/closePromptTexts.ts';
import { english } from './en.ts';
import { korean } from './ko.ts';

/** Pass `application.locale`, because the main process doesn't know the language of the windows. */
export function mainTexts(locale: string): typeof korean {
  return promptLanguage(locale) === 'ko' ? korean : english;
}
