import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

export interface RotatingLog {
  folder: string;
  /** The file name, "name.log". A full file is renamed to "name.1.log", replacing the previous one. */
  name: string;
  maxBytes: number;
}

type Files = Pick<LocalFileStorage, 'appendFileSync' | 'join' | 'renameSync' | 'statSync'>;

/** Appends a line. The size is checked before writing, so a file can exceed its limit by one line. */
export function appendToRotatingLog(
  { folder, name, maxBytes }: RotatingLog,
  line: string,
  files: Files = localFileStorageService,
): void {
  const current = files.join(folder, name);
  if (sizeOf(current, files) >= maxBytes) {
    files.renameSync(current, files.join(folder, name.replace(/\.log$/, '.1.log')));
  }
  files.appendFileSync(current, `${line}\n`);
}

function sizeOf(file: string, files: Files): number {
  try {
    return files.statSync(file).size;
  } catch {
    return 0;
  }
}
