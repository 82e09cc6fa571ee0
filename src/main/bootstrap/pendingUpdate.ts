import { join } from 'node:path';
import { localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { logUpdateWarning } from './updateWarning.ts';

export const PENDING_UPDATE_FILE = 'desktop-update-pending.json';
const VERSION_PATTERN = /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;

export interface PendingUpdateRecord {
  version: string;
  /** How many starts have already tried to install that version. */
  launchInstalls: number;
}

export function validVersion(version: unknown): string | null {
  return typeof version === 'string' && VERSION_PATTERN.test(version) ? version : null;
}

/** Remembers a downloaded release, so that an installer that fails is not tried again at every start. */
export function createPendingUpdateStore(getFolder: () => string, files = localFileStorageService) {
  const path = () => join(getFolder(), PENDING_UPDATE_FILE);

  function read(): PendingUpdateRecord | null {
    try {
      const record = JSON.parse(files.readFileSync(path(), 'utf8'));
      const version = validVersion(record?.version);
      const { launchInstalls } = record;
      if (!version) return null;
      return {
        version,
        launchInstalls: Number.isSafeInteger(launchInstalls) && launchInstalls > 0 ? launchInstalls : 0,
      };
    } catch {
      // The record is missing or invalid.
      return null;
    }
  }

  function launchInstallsOf(version: string): number {
    const record = read();
    return record?.version === version ? record.launchInstalls : 0;
  }

  function write(version: string, launchInstalls: number): void {
    try {
      files.writeFileAtomicSync(path(), JSON.stringify({ version, launchInstalls }));
    } catch (error) {
      logUpdateWarning('pending update not saved', error);
    }
  }

  return {
    read,
    launchInstallsOf,
    remember: (version: string) => write(version, launchInstallsOf(version)),
    noteLaunchInstall: (version: string) => write(version, launchInstallsOf(version) + 1),
    clear(): void {
      try {
        files.removeFileSync(path());
      } catch {
        // Ignore errors: a leftover record only names a release that is no longer offered.
      }
    },
  };
}
