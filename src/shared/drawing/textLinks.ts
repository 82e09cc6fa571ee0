/**
 * Links in the texts of slides. They are stored next to the text and found by their words, so that they stay in place
 * while the user edits the rest of the text.
 */
import { isRecord, listOf } from '../records/looseValues.ts';
import { isSlideLink } from './slideLinks.ts';

export interface TextLink {
  /** The linked words. */
  text: string;
  /** Where the words were when the link was created. */
  start: number;
  url: string;
}

/** Links come from imported files and from other users, so only these may be opened. */
const SAFE_URL = /^(https?:\/\/|mailto:)\S+$/i;

export function isSafeLink(url: string | undefined): url is string {
  return url !== undefined && SAFE_URL.test(url);
}

/** Returns whether it is a link to a website, an e-mail address or another page of the slides. */
export function isLink(url: string | undefined): url is string {
  return isSafeLink(url) || isSlideLink(url);
}

/** Returns the links with their current positions. Leaves out links whose words the user has changed. */
export function linksIn(text: string, links: unknown): TextLink[] {
  const found = new Map<number, { link: TextLink; distance: number }>();
  for (const link of listOf(links).filter(isTextLink)) {
    let start = -1;
    for (let next = text.indexOf(link.text); next >= 0; next = text.indexOf(link.text, next + 1))
      if (start < 0 || Math.abs(next - link.start) < Math.abs(start - link.start)) start = next;
    const distance = Math.abs(start - link.start);
    // If one of two equal words was deleted, the other one keeps its own link.
    if (start >= 0 && distance < (found.get(start)?.distance ?? Infinity))
      found.set(start, { link: { ...link, start }, distance });
  }
  return [...found.values()].map(({ link }) => link);
}

function isTextLink(value: unknown): value is TextLink {
  if (!isRecord(value)) return false;
  const { text, start, url } = value;
  return typeof text === 'string' && text !== '' && typeof start === 'number' && isLink(String(url));
}
