import { isSlideLink, slideLink } from '../../../../shared/drawing/slideLinks.ts';
import { isSafeLink } from '../../../../shared/drawing/textLinks.ts';

/**
 * Returns the link that a page can have, or undefined. The target of a link to a slide is the index of that slide until
 * the import has created its page.
 */
export function pageLink(hyperlink: string | undefined): string | undefined {
  if (isSafeLink(hyperlink) || /^slide:\d+$/.test(hyperlink ?? '')) return hyperlink;
  // The buttons of a slide show, such as "action:next".
  const [, target] = /^action:(\w+)$/.exec(hyperlink ?? '') ?? [];
  return target && isSlideLink(slideLink(target)) ? slideLink(target) : undefined;
}
