/** The files that can become slides. */

const DECK_EXTENSIONS = ['pptx', 'pptm', 'ppsx', 'ppsm', 'ppt', 'pps', 'odp'] as const;

/** All formats of presentations, for file dialogs. */
export const DECK_FILES = DECK_EXTENSIONS.map((extension) => `.${extension}`).join();

export type SlideExtension = 'pdf' | (typeof DECK_EXTENSIONS)[number];

/** Returns null for files that can't become slides. */
export function slideExtensionOf(fileName: string): SlideExtension | null {
  const name = fileName.toLowerCase();
  return (['pdf', ...DECK_EXTENSIONS] as const).find((extension) => name.endsWith(`.${extension}`)) ?? null;
}
