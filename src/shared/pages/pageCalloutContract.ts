/** The tones of a callout block. Clicking the icon switches to the next one. */
export const PAGE_CALLOUT_TONES = Object.freeze(['info', 'tip', 'warning'] as const);
export type PageCalloutTone = (typeof PAGE_CALLOUT_TONES)[number];
export const DEFAULT_PAGE_CALLOUT_TONE: PageCalloutTone = 'info';

export function normalizePageCalloutTone(tone: unknown): PageCalloutTone {
  return PAGE_CALLOUT_TONES.find((known) => known === tone) ?? DEFAULT_PAGE_CALLOUT_TONE;
}

export function getNextPageCalloutTone(tone: unknown): PageCalloutTone {
  const next = PAGE_CALLOUT_TONES.indexOf(normalizePageCalloutTone(tone)) + 1;
  return PAGE_CALLOUT_TONES[next] ?? DEFAULT_PAGE_CALLOUT_TONE;
}
