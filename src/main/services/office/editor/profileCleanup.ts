/**
 * Removes the profiles of closed editors. Each profile is made for one copy of a file and never used again. Profiles
 * that can't be read or may contain a user's work are kept, and the reason is logged.
 */
import type { Dirent } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Application } from '../../../../desktop/contract.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { listRecoveryCopies } from './libreOfficeEditor.ts';
import { officeProfileBase } from './officeProcess.ts';

export const SWEEP_DELAY_MS = 60_000;
export const SWEEP_MIN_AGE_MS = 24 * 60 * 60_000;

const PROFILE_NAME = /^(hwp|docs|sheets|slides)-[0-9a-f]{16}$/;
const BASE_NAMES = ['Tarvexbrd Office', 'Tarvexbrd Office-Dev'];
/** The last name is used by LibreOffice. */
const LOCK_NAMES = ['lockfile', 'SingletonLock', '.lock'];
/** Contains unsaved work of an editor that ended abnormally. */
const RECOVERY_DIR = /-autosave$/;
/** An editor saves here if there is neither a documents folder nor a home folder. */
const SAVE_DIR = 'Tarvexbrd Office';
const EXIT_RETRY_MS = [0, 500, 1_500, 3_000];
const LOG_MAX_BYTES = 256 * 1024;
const MAX_MESSAGE = 200;

type App = Pick<Application, 'packaged' | 'folder'>;

export type CleanupResult =
  { remove: true; path: string; removed?: true } | { remove: false; reason: string; error?: unknown };

export interface JudgeOptions {
  app: App;
  name: string;
  /** Profiles of editors that were started in this run and are still open. */
  liveDirs?: ReadonlySet<string>;
  minAgeMs?: number;
  now?: number;
  profileBase?: string;
}

/** Decides whether a folder may be removed. The first failed check determines the reason. */
export async function judgeProfile(options: JudgeOptions): Promise<CleanupResult> {
  const { app, name, liveDirs = new Set(), minAgeMs = 0, now = Date.now() } = options;
  if (!PROFILE_NAME.test(name)) return keep('name');
  const base = await safeBase(app, options.profileBase);
  if (!base) return keep('base');
  const folder = path.join(base, name);
  try {
    if (!(await isRealFolder(folder))) return keep('not_a_folder');
    // The system may redirect the application data folder, but the last two names stay the same.
    const real = (await files.realpath(folder)).split(path.sep).slice(-2).join(path.sep);
    if (!samePath(real, path.join(path.basename(base), name))) return keep('outside');
    if ([...liveDirs].some((live) => samePath(path.resolve(live), folder))) return keep('open');
    const entries = await files.readDir(folder, { withFileTypes: true });
    if (entries.some((entry) => LOCK_NAMES.includes(entry.name))) return keep('locked');
    let newest = (await files.lstat(folder)).mtimeMs;
    for (const entry of entries) {
      const isSaves = entry.name === SAVE_DIR;
      if ((isSaves || RECOVERY_DIR.test(entry.name)) && (await holdsFile(folder, entry))) {
        return keep(isSaves ? 'documents' : 'recovery');
      }
      newest = Math.max(newest, (await files.lstat(path.join(folder, entry.name))).mtimeMs);
    }
    if ((await listRecoveryCopies(folder)).length > 0) return keep('recovery');
    return minAgeMs > 0 && now - newest < minAgeMs ? keep('recent') : { remove: true, path: folder };
  } catch (error) {
    return { ...keep('unreadable'), error };
  }
}

/** Retries only while the profile is locked: the lock disappears when the editor's processes have exited. */
export async function removeProfileAfterExit({
  app,
  profileDir,
  liveDirs,
  pause = wait,
}: {
  app: App;
  profileDir: string;
  liveDirs: ReadonlySet<string>;
  pause?: (ms: number) => Promise<unknown>;
}): Promise<CleanupResult> {
  let result: CleanupResult = keep('unknown');
  for (const delay of EXIT_RETRY_MS) {
    if (delay > 0) await pause(delay);
    result = await removeJudged({ app, name: path.basename(profileDir), liveDirs });
    if (result.remove || !['locked', 'remove_failed'].includes(result.reason)) break;
  }
  return result;
}

/** Removes every profile that has not changed for a day. */
export async function sweepOfficeProfiles({
  app,
  liveDirs,
  minAgeMs = SWEEP_MIN_AGE_MS,
  now = Date.now,
  profileBase,
}: Pick<JudgeOptions, 'app' | 'liveDirs' | 'minAgeMs' | 'profileBase'> & { now?: () => number }): Promise<
  (CleanupResult & { name: string })[]
> {
  const base = await safeBase(app, profileBase);
  const names = base ? await files.readDir(base).catch(() => []) : [];
  const results: (CleanupResult & { name: string })[] = [];
  for (const name of names.filter((found) => PROFILE_NAME.test(found))) {
    const options = {
      app,
      name,
      minAgeMs,
      now: now(),
      ...(liveDirs && { liveDirs }),
      ...(base && { profileBase: base }),
    };
    results.push({ name, ...(await removeJudged(options)) });
  }
  return results;
}

async function removeJudged(options: JudgeOptions): Promise<CleanupResult> {
  const verdict = await judgeProfile(options);
  if (!verdict.remove) return verdict;
  try {
    await files.removeDir(verdict.path);
    return { ...verdict, removed: true };
  } catch (error) {
    return { ...keep('remove_failed'), error };
  }
}

function keep(reason: string): { remove: false; reason: string } {
  return { remove: false, reason };
}

async function safeBase(app: App, given = officeProfileBase(app)): Promise<string | null> {
  const [parent, base] = [path.resolve(app.folder('appData')), path.resolve(given)];
  const isExpected = BASE_NAMES.includes(path.basename(base)) && samePath(path.dirname(base), parent);
  return isExpected && (await isRealFolder(base)) ? base : null;
}

async function isRealFolder(folder: string): Promise<boolean> {
  return files.lstat(folder).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

/** Everything that is not a folder counts as a file, including links. */
async function holdsFile(folder: string, entry: Dirent): Promise<boolean> {
  if (!entry.isDirectory()) return true;
  const inner = path.join(folder, entry.name);
  for (const below of await files.readDir(inner, { withFileTypes: true })) {
    if (await holdsFile(inner, below)) return true;
  }
  return false;
}

function samePath(one: string, other: string): boolean {
  return process.platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other;
}

export function exitLogLine(profileDir: string, result: CleanupResult): string {
  return `close ${path.basename(profileDir)} ${describe(result)}`;
}

export function sweepLogLines(results: readonly (CleanupResult & { name: string })[]): string[] {
  const counts = Map.groupBy(results, (result) => (result.remove ? 'removed' : result.reason));
  const summary = [...counts].map(([key, { length }]) => `${key}=${length}`).join(' ') || 'nothing';
  const remarkable = results.filter(
    (result) => !result.remove && !['recent', 'open', 'locked'].includes(result.reason),
  );
  return [
    `sweep folders=${results.length} ${summary}`,
    ...remarkable.map((result) => `sweep ${result.name} ${describe(result)}`),
  ];
}

function describe(result: CleanupResult): string {
  if (result.remove) return 'removed';
  const { reason, error } = result;
  return `kept reason=${reason}${error ? ` error=${codeOf(error) ?? ''} ${messageOf(error).slice(0, MAX_MESSAGE)}` : ''}`;
}

/** Never throws, because the log is optional. */
export async function logCleanup(lines: readonly string[]): Promise<void> {
  const file = path.join(PATHS.LOG_DIR(), 'office-profile-cleanup.log');
  const text = lines.map((line) => `${new Date().toISOString()} ${line}\n`).join('');
  try {
    const size = await files.stat(file).then(
      (status) => status.size,
      () => 0,
    );
    await files.writeFile(file, text, { flag: size > LOG_MAX_BYTES ? 'w' : 'a' });
  } catch {
    // Ignore errors: the next start writes to the log again.
  }
}
