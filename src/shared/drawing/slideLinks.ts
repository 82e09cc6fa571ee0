/**
 * Links to other pages of the same slides: "slide:" and the id of a page, or its place relative to the linked page.
 */
import type { LooseRecord } from '../records/looseValues.ts';

const PREFIX = 'slide:';
/** The links in the JSON of a page. A text can't match, because its quotes are escaped. */
const STORED_LINKS = /("(?:sornLink|url)":"slide:)([A-Za-z0-9_-]+)"/g;

interface LinkedPage {
  id: string;
  hidden?: boolean | undefined;
}

export function isSlideLink(url: string | undefined): url is string {
  return /^slide:(?:page_[A-Za-z0-9_-]+|next|previous|first|last)$/.test(url ?? '');
}

export function slideLink(target: string): string {
  return PREFIX + target;
}

/** Returns undefined if the page was deleted, or if there is no next or previous one. */
export function linkedPageId(
  link: string,
  pages: readonly LinkedPage[],
  currentId: string | undefined,
): string | undefined {
  const target = link.slice(PREFIX.length);
  const current = pages.findIndex(({ id }) => id === currentId);
  // Like in a slide show, hidden pages are skipped.
  const isShown = ({ hidden }: LinkedPage) => !hidden;
  switch (target) {
    case 'next':
      return pages.slice(current + 1).find(isShown)?.id;
    case 'previous':
      return pages.slice(0, Math.max(0, current)).findLast(isShown)?.id;
    case 'first':
      return pages.find(isShown)?.id;
    case 'last':
      return pages.findLast(isShown)?.id;
    default:
      return pages.find(({ id }) => id === target)?.id;
  }
}

/** Changes the targets of links. Call it when pages are copied to another document, where they get new ids. */
export function withNewPageLinks(overlay: LooseRecord, newIds: ReadonlyMap<string, string>): LooseRecord {
  const json = JSON.stringify(overlay);
  const linked = json.replace(STORED_LINKS, (_link, start: string, id: string) => `${start}${newIds.get(id) ?? id}"`);
  return linked === json ? overlay : (JSON.parse(linked) as LooseRecord);
}
