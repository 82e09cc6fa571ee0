import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';

export interface RotatingLog {
  folder: string;
  /** "name.log"; a full file moves on to "name.1.log" and replaces the one there. */
  name: string;
  maxBytes: number;
}

type Files = Pick<LocalFileStorage, 'appendFileSync' | 'join' | 'renameSync' | 'statSync'>;

/** The size is tested before the line is added, so a file may pass its limit by one line. */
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
