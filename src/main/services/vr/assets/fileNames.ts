import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/** The last part of a name or path, without what file systems refuse. Empty when nothing is left. */
export function displayFileName(name: unknown): string {
  if (typeof name !== 'string') return '';
  return files
    .basename(name.trim())
    .replace(/[\u0000-\u001f<>:"/\\|?*]+/g, '_')
    .replace(/\s+/g, ' ')
    .trim();
}

export function fileStem(name: string): string {
  return name.slice(0, name.length - files.extname(name).length).trim();
}
