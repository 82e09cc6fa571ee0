import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/** The last part of a name or path, without what file systems refuse. Empty when nothing is left. */
export function displayFileName(name: unknown): string {
  if (typeof name !== 'string') return '';
  return cleanFileStem(files.basename(name.trim()));
}

/** A text as people write it, such as a title, as the name of a file. Empty when nothing is left. */
export function cleanFileStem(text: string): string {
  return text
    .replace(/[\u0000-\u001f<>:"/\\|?*]+/g, '_')
    .replace(/\s+/g, ' ')
    .trim();
}

/** File systems count bytes, and one letter may have several. */
export function cutToBytes(text: string, maxBytes: number): string {
  let cut = '';
  for (const character of text) {
    if (Buffer.byteLength(cut + character) > maxBytes) break;
    cut += character;
  }
  return cut;
}

export function fileStem(name: string): string {
  return name.slice(0, name.length - files.extname(name).length).trim();
}
