import { cleanFileName } from '../../../../shared/files/fileNames.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

/** Returns the last part of a name or path without characters that file systems refuse. The result may be empty. */
export function displayFileName(name: unknown): string {
  if (typeof name !== 'string') return '';
  return cleanFileName(files.basename(name.trim()));
}

export function fileStem(name: string): string {
  return name.slice(0, name.length - files.extname(name).length).trim();
}
