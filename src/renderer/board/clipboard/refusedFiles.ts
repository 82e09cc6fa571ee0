/** Names the files that could not be added to a board, and tells the user how to add them. */
import { firstNames } from '../../locales/firstNames.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/** The formats that the programs behind these files can save, and that boards support. */
const FORMATS: readonly (readonly [extensions: RegExp, format: string])[] = [
  [/\.(docm?|dot[xm]?|rtf|odt|pages|wps)$/i, 'DOCX'],
  [/\.(xlsb|xlt[xm]?|numbers)$/i, 'XLSX'],
  [/\.(pot[xm]?|key)$/i, 'PPTX'],
  [/\.(dxf|dwt|dgn)$/i, 'DWG'],
  [/\.(ai|eps|indd|pub|vsdx?|xps)$/i, 'PDF'],
];
const IMAGE = /\.(jpe?g|png|gif|webp|bmp|tiff?|hei[cf]|avif|svg|ico|jfif|psd|raw|dng|cr[23]|nef|arw|orf|rw2|raf)$/i;

export function reportRefusedFiles(files: readonly Blob[]): void {
  for (const [reason, refused] of Map.groupBy(files, reasonOf)) {
    const message =
      reason === 'refusedImage' || reason === 'refusedFile'
        ? textOf(`canvas:notices.${reason}`)
        : textOf('canvas:notices.refusedFormat', { format: reason });
    const title = firstNames(refused.flatMap((file) => (file instanceof File ? [file.name] : [])));
    // Users look away while the other files of a large drop are added.
    addToast({ type: 'error', title, message, duration: 0, replaceKey: `refused ${title}` });
  }
}

function reasonOf(file: Blob): string {
  const name = file instanceof File ? file.name : '';
  const format = FORMATS.find(([extensions]) => extensions.test(name))?.[1];
  if (format) return format;
  return isImageFile(file) ? 'refusedImage' : 'refusedFile';
}

/** Browsers don't know the type of many image formats. Then the extension decides. */
export function isImageFile(file: Blob): boolean {
  const name = file instanceof File ? file.name : '';
  return file.type.startsWith('image/') || !name || IMAGE.test(name);
}
