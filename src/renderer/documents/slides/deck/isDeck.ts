import { slideExtensionOf } from '../../../../shared/files/slideSources.ts';

export function isDeck({ name }: File): boolean {
  return ![null, 'pdf'].includes(slideExtensionOf(name));
}

/**
 * Slide shows and files with macros have the same content as PPTX files. The slides of other formats become images,
 * because they can't be converted to editable objects.
 */
export function isEditableDeck({ name }: File): boolean {
  return /\.pp[ts][xm]$/i.test(name);
}
