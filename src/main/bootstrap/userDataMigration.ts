/** Copies the user-data folder of an older installation once. The older folder is never changed. */
import { DatabaseSync } from 'node:sqlite';
import { protectFolder } from '../../desktop/application/privateFolder.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';

export const APP_DISPLAY_NAME = 'tarvexbrd';
export const APP_USER_DATA_DIR = 'tarvexbrd';
export const LEGACY_USER_DATA_DIR = 'sorn-app';
export const STAGING_SUFFIX = '.__migration_tmp__';
export const MIGRATION_MARKER_FILE = '.tarvexbrd-userdata-migration.json';
/** Lock files of a running program, at the top of its user-data folder. */
export const ROOT_TRANSIENT_ENTRY_NAMES = Object.freeze(['SingletonCookie', 'SingletonLock', 'SingletonSocket']);

const LOCK_SUFFIX = '.__migration_lock__';
/** Copying a folder of many gigabytes can take this long. */
const LOCK_PATIENCE_MS = 60 * 60 * 1000;

export interface AppIdentityPaths {
  appDataPath: string;
  legacyUserDataPath: string;
  targetUserDataPath: string;
  stagingUserDataPath: string;
}

export interface CopySummary {
  files: number;
  directories: number;
  /** Relative paths with "/" as separator. */
  skipped: string[];
}

export type MigrationOutcome =
  | { status: 'fresh_user_data_root'; markerPath: string }
  | { status: 'target_non_empty_skip'; reason: string }
  | { status: 'migrated_from_legacy_user_data'; markerPath: string; summary: CopySummary };

export function resolveAppIdentityPaths(appDataPath: string): AppIdentityPaths {
  return {
    appDataPath,
    legacyUserDataPath: files.join(appDataPath, LEGACY_USER_DATA_DIR),
    targetUserDataPath: files.join(appDataPath, APP_USER_DATA_DIR),
    stagingUserDataPath: files.join(appDataPath, `${APP_USER_DATA_DIR}${STAGING_SUFFIX}`),
  };
}

export function migrateUserData(paths: AppIdentityPaths): MigrationOutcome {
  const { appDataPath, legacyUserDataPath: legacy, targetUserDataPath: target } = paths;
  assertManagedPath(appDataPath, target, 'targetUserDataPath');
  if (pathKind(target) === 'other') throw new Error(`[appIdentity] target userData path is not a directory: ${target}`);
  if (pathKind(legacy) === 'missing') {
    files.ensureDirSync(target);
    return { status: 'fresh_user_data_root', markerPath: writeMarker(paths, target, 'fresh_user_data_root') };
  }
  if (pathKind(legacy) === 'other') throw new Error(`[appIdentity] legacy userData path is not a directory: ${legacy}`);
  if (holdsData(target)) return TARGET_NON_EMPTY;
  return runExclusively(paths, () => (holdsData(target) ? TARGET_NON_EMPTY : copyIntoPlace(paths)));
}

export function assertManagedPath(appDataPath: string, path: string, label: string): void {
  const root = files.resolve(appDataPath).toLowerCase();
  const tested = files.resolve(path).toLowerCase();
  if (tested === root || tested.startsWith(`${root}/`) || tested.startsWith(`${root}\\`)) return;
  throw new Error(`[appIdentity] ${label} must stay under appData: ${path}`);
}

export function pathKind(path: string): 'missing' | 'folder' | 'other' {
  if (!files.existsSync(path)) return 'missing';
  return files.statSync(path).isDirectory() ? 'folder' : 'other';
}

const TARGET_NON_EMPTY = Object.freeze({
  status: 'target_non_empty_skip',
  reason: 'target userData already contains data',
} as const);

function holdsData(folder: string): boolean {
  return files.existsSync(folder) && files.readDirSync(folder).length > 0;
}

/**
 * Two first starts may run at the same time, and the usual instance lock is in the folder that is being chosen here.
 * The second start waits for this lock and then finds the copy finished. The lock is a database, because the system
 * releases it when the process dies.
 */
function runExclusively<Result>({ appDataPath }: AppIdentityPaths, work: () => Result): Result {
  const lockPath = files.join(appDataPath, `${APP_USER_DATA_DIR}${LOCK_SUFFIX}`);
  const lock = new DatabaseSync(lockPath, { timeout: LOCK_PATIENCE_MS });
  let result: Result;
  try {
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    result = work();
  } finally {
    lock.close();
  }
  removeQuietly(lockPath);
  return result;
}

function removeQuietly(path: string): void {
  try {
    files.removeFileSync(path);
  } catch {
    // Another start may still have the file open. That is harmless: the empty file is not a lock.
  }
}

function copyIntoPlace(paths: AppIdentityPaths): MigrationOutcome {
  const { appDataPath, legacyUserDataPath: legacy, targetUserDataPath: target, stagingUserDataPath: staging } = paths;
  assertManagedPath(appDataPath, staging, 'stagingUserDataPath');
  files.removeDirSync(staging);
  let summary: CopySummary;
  try {
    protectFolder(staging);
    summary = copyDirectorySync(legacy, staging);
    writeMarker(paths, staging, 'migrated_from_legacy_user_data', summary);
    files.removeDirSync(target, { recursive: false });
    files.renameSync(staging, target);
  } catch (error) {
    // A partial copy would keep the disk full, and the program could save nothing.
    files.removeDirSync(staging);
    throw error;
  }
  return {
    status: 'migrated_from_legacy_user_data',
    markerPath: files.join(target, MIGRATION_MARKER_FILE),
    summary,
  };
}

function copyDirectorySync(source: string, destination: string, below = ''): CopySummary {
  files.ensureDirSync(destination);
  const summary: CopySummary = { files: 0, directories: 1, skipped: [] };
  for (const entry of files.readDirSync(source, { withFileTypes: true })) {
    const [from, to] = [files.join(source, entry.name), files.join(destination, entry.name)];
    const relative = `${below}${entry.name}`;
    const transient = below === '' && ROOT_TRANSIENT_ENTRY_NAMES.includes(entry.name);
    if (!transient && entry.isDirectory()) {
      const inner = copyDirectorySync(from, to, `${relative}/`);
      summary.files += inner.files;
      summary.directories += inner.directories;
      summary.skipped.push(...inner.skipped);
    } else if (!transient && entry.isFile()) {
      files.copyFileSync(from, to);
      summary.files += 1;
    } else {
      summary.skipped.push(relative);
    }
  }
  return summary;
}

/** Writes a record for support; the program never reads it. */
function writeMarker(
  { legacyUserDataPath: from, targetUserDataPath: to }: AppIdentityPaths,
  folder: string,
  status: MigrationOutcome['status'],
  summary?: CopySummary,
): string {
  const marker = { appDisplayName: APP_DISPLAY_NAME, status, migratedAt: new Date().toISOString(), from, to, summary };
  return files.writeFileSync(files.join(folder, MIGRATION_MARKER_FILE), `${JSON.stringify(marker, null, 2)}\n`);
}
