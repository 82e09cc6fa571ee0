/**
 * HTML parsers repeat tags such as <b> in each later paragraph until they are closed. A short text of somebody else could
 * become millions of elements, and freeze the window. Other names prevent that.
 */

const FORMATTING = /(<\/?)(?=(?:a|b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u)[\s/>])/gi;

/** Must be called before untrusted HTML is parsed. */
export const renameFormatting = (html: string): string => html.replace(FORMATTING, '$1x-');

export const restoreFormatting = (html: string): string => html.replace(/(<\/?)x-/g, '$1');

/** Only formatting tags get another name. With <x-li>, somebody could hide list items from the parser until the text is shown. */
export const withRenamed = (tags: readonly string[]): string[] =>
  tags.map((tag) => renameFormatting(`<${tag}>`).slice(1, -1));
