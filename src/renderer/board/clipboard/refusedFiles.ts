import { firstNames } from '../../locales/firstNames.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { isImageFile } from './importPictures.ts';

/** Names the files that could not be added to a board. */
export function reportRefusedFiles(files: readonly Blob[]): void {
  for (const [isImage, refused] of Map.groupBy(files, isImageFile)) {
    const title = firstNames(refused.flatMap((file) => (file instanceof File ? [file.name] : [])));
    const message = textOf(isImage ? 'canvas:notices.refusedImage' : 'canvas:notices.refusedFile');
    // Users look away while the other files of a large drop are added.
    addToast({ type: 'error', title, message, duration: 0 });
  }
}
