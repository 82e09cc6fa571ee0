/** The formats of presentations that can become slides, for file dialogs. */
export const DECK_FILES = '.pptx,.pptm,.ppsx,.ppsm,.ppt,.pps,.odp';

export function isDeck({ name }: File): boolean {
  return /\.(pp[ts][xm]?|odp)$/i.test(name);
}

/**
 * Slide shows and files with macros have the same content as PPTX files. The slides of other formats become images,
 * because they can't be converted to editable objects.
 */
export function isEditableDeck({ name }: File): boolean {
  return /\.pp[ts][xm]$/i.test(name);
}
