import type { PageMatch } from './findTextMatches.ts';

/** The names of the highlights in FindBar.module.css. */
const ALL = 'page-matches';
const CURRENT = 'page-match';
const FIELD = 'data-match';

/** Highlights the matches instead of the previous ones, and scrolls to the current one. */
export function highlightMatches(matches: readonly PageMatch[], current?: PageMatch): void {
  CSS.highlights.set(ALL, new Highlight(...matches.filter(isRange)));
  CSS.highlights.set(CURRENT, new Highlight(...[current].filter(isRange)));
  for (const field of document.querySelectorAll(`[${FIELD}]`)) field.removeAttribute(FIELD);
  for (const field of matches) if (!isRange(field)) field.setAttribute(FIELD, field === current ? 'current' : '');
  const place = isRange(current) ? current.startContainer.parentElement : current;
  openToggles(place);
  place?.scrollIntoView({ block: 'center' });
}

/** Opens the closed toggle lists that hide this element. */
function openToggles(hidden: Element | null | undefined): void {
  for (const button of document.querySelectorAll<HTMLElement>('.bn-toggle-button[aria-expanded="false"]')) {
    const lines = button.parentElement?.querySelector('.bn-block-group');
    if (hidden && lines?.contains(hidden)) button.click();
  }
}

/** Selects the match, so that the user can continue to write there. */
export function selectMatch(match: PageMatch): void {
  if (!isRange(match)) {
    match.focus();
    return;
  }
  const text = match.startContainer.parentElement?.closest<HTMLElement>('[contenteditable="true"]');
  text?.focus({ preventScroll: true });
  const { startContainer, startOffset, endContainer, endOffset } = match;
  getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
}

function isRange(match: PageMatch | undefined): match is Range {
  return match instanceof Range;
}
