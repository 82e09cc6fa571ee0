/** The names with which items are stored that have none. Windows show a text in the user's language instead. */
export const UNTITLED = 'Untitled';
export const UNTITLED_SLIDES = 'Untitled Drawing';

/** Returns an empty text if the user has not chosen a title. */
export function ownTitle(stored: string): string {
  return stored === UNTITLED || stored === UNTITLED_SLIDES ? '' : stored;
}
