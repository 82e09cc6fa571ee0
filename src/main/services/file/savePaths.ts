/** Prevents that two files that are saved at the same time get the same path. */
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';

/** The files that are being saved. They don't exist yet, so neither a dialog nor a check of the folder can find them. */
const reserved = new Set<string>();

/** Some disks ignore the case and the Unicode form of names. */
const keyOf = (path: string) => path.normalize('NFC').toLowerCase();

/**
 * Returns the path, or "Sofa (2).png" if another file is being saved as "Sofa.png". Call `releasePath` when the file has been
 * saved.
 */
export async function reservePath(wanted: string): Promise<string> {
  const extension = files.extname(wanted);
  const base = wanted.slice(0, wanted.length - extension.length);
  for (let copy = 1; ; copy += 1) {
    const path = copy === 1 ? wanted : `${base} (${copy})${extension}`;
    const isFree = copy === 1 || !(await files.exists(path));
    if (!isFree || reserved.has(keyOf(path))) continue;
    reserved.add(keyOf(path));
    return path;
  }
}

export function releasePath(path: string): void {
  reserved.delete(keyOf(path));
}
