/*
 * Runs the identity setup against a real temporary folder that stands for the system's application
 * data, and checks which user-data folder is chosen and what ends up on disk. The tests build a
 * starting state with write, call configure, then read back the returned identity and the folders.
 * They cover permissions, copying an older folder, falling back when the copy fails, and
 * development profiles. Since the code works on real files, a fresh folder is made before a test
 * and removed after it.
 */
import { execFile } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Application } from '../../desktop/contract.ts';
import { PATHS } from '../utils/appPaths.ts';
import { configureAppIdentity } from './appIdentity.ts';

let appData: string;
const at = (...names: string[]): string => path.join(appData, ...names);

beforeEach(() => {
  appData = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-identity-'));
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(appData, { recursive: true, force: true });
});

/**
 * Runs the setup with a minimal application object. The environment is empty by default, so a
 * profile suffix set on the developer's computer cannot change the result.
 */
function configure({ argv = [] as string[], developmentLaunch = false, env = {} } = {}) {
  const app = {
    argv,
    developmentLaunch,
    userDataFolder: null as string | null,
    folder: () => appData,
    setName: vi.fn(),
    setUserDataFolder(folder: string) {
      app.userDataFolder = folder;
    },
  };
  return configureAppIdentity(app as unknown as Application, { env });
}

/**
 * Creates a file whose content is its own relative path. With a single name, the file lies
 * directly in the application data folder.
 */
function write(...names: string[]): void {
  fs.mkdirSync(path.dirname(at(...names)), { recursive: true });
  fs.writeFileSync(at(...names), names.join('/'));
}

it('closes the user data to other users, also if it existed before', () => {
  write('tarvexbrd', 'tarvexboard', 'tarvex.db');
  // Set explicitly, because the mode of a newly made folder depends on the umask of the process.
  fs.chmodSync(at('tarvexbrd'), 0o755);
  configure();
  expect(fs.statSync(at('tarvexbrd')).mode & 0o777).toBe(0o700);
});

describe('older user-data folder', () => {
  it('is copied once, without links and without the lock files of a running program', () => {
    write('sorn-app', 'tarvexboard', 'tarvex.db');
    write('sorn-app', 'SingletonLock');
    write('sorn-app', 'inner', 'SingletonLock');
    fs.symlinkSync('/etc', at('sorn-app', 'link'));
    // Stands for the remains of an interrupted copy. They must neither reach the result nor
    // survive the next start.
    write('tarvexbrd.__migration_tmp__', 'half', 'copied');

    const identity = configure();
    expect(identity).toMatchObject({ userDataPath: at('tarvexbrd'), appName: 'tarvexbrd' });
    // The two files are tarvex.db and inner/SingletonLock; the three directories are sorn-app
    // itself, tarvexboard and inner.
    expect(identity.migration).toMatchObject({
      status: 'migrated_from_legacy_user_data',
      summary: { files: 2, directories: 3, skipped: expect.arrayContaining(['SingletonLock', 'link']) },
    });
    expect(fs.existsSync(PATHS.DB_PATH())).toBe(true);
    // Only the lock file at the top level is left out; a file of the same name deeper down counts
    // as user data.
    expect(fs.existsSync(at('tarvexbrd', 'inner', 'SingletonLock'))).toBe(true);
    expect(fs.readdirSync(appData).sort()).toEqual(['sorn-app', 'tarvexbrd']);
    // The older folder keeps its four entries: the copy removes nothing from its source.
    expect(fs.readdirSync(at('sorn-app'))).toHaveLength(4);

    // The second start finds a filled target and leaves it alone, so later changes in the older
    // folder are not carried over.
    write('sorn-app', 'written-later');
    expect(configure().migration.status).toBe('target_non_empty_skip');
    expect(fs.existsSync(at('tarvexbrd', 'written-later'))).toBe(false);
  });

  it('is copied by only one of several simultaneous first starts, and the others use that copy', async () => {
    // Spreads 400 files over 20 folders, 20 in each, so that the copy lasts long enough for the
    // starts to overlap.
    for (let index = 0; index < 400; index += 1) write('sorn-app', `folder-${index % 20}`, `file-${index}`);
    const script = `
      import { migrateUserData, resolveAppIdentityPaths } from ${JSON.stringify(path.join(import.meta.dirname, 'userDataMigration.ts'))};
      console.log(migrateUserData(resolveAppIdentityPaths(${JSON.stringify(appData)})).status);`;
    // Separate processes are needed: synchronous copies within one process would run one after
    // another and never compete.
    const start = () => promisify(execFile)(process.execPath, ['--no-warnings', '--input-type=module', '-e', script]);
    const statuses = (await Promise.all([start(), start(), start()])).map(({ stdout }) => stdout.trim());
    expect(statuses.sort()).toEqual([
      'migrated_from_legacy_user_data',
      'target_non_empty_skip',
      'target_non_empty_skip',
    ]);
    // The 20 copied folders and one entry that does not come from the older folder.
    expect(fs.readdirSync(at('tarvexbrd'))).toHaveLength(21);
  });

  it('stays in use while it cannot be copied', () => {
    write('sorn-app', 'data');
    // Puts a file where the target folder belongs, so the migration fails while the older folder
    // is still a usable choice.
    write('tarvexbrd');
    const identity = configure();
    expect(identity.userDataPath).toBe(at('sorn-app'));
    expect(identity.migration.status).toBe('migration_failed_fallback_legacy');
  });

  it('stays in use without a partial copy when the disk is full', () => {
    write('sorn-app', 'data');
    // Makes file copies fail after the migration has begun, so the temporary folder has to be
    // cleared away as well.
    vi.spyOn(fs, 'copyFileSync').mockImplementation(() => {
      throw new Error('no space left on device');
    });
    expect(configure().userDataPath).toBe(at('sorn-app'));
    expect(fs.readdirSync(appData)).not.toContain('tarvexbrd.__migration_tmp__');
  });
});

it('stays on the current folder and its data when the marker cannot be written', () => {
  write('tarvexbrd', 'tarvexboard', 'tarvex.db');
  // A folder at the marker's path makes writing the marker fail. As there is no older folder,
  // fallbackFolder returns the current one.
  fs.mkdirSync(at('tarvexbrd', '.tarvexbrd-userdata-migration.json'));
  expect(configure()).toMatchObject({
    userDataPath: at('tarvexbrd'),
    migration: { status: 'migration_failed_fallback_legacy' },
  });
});

describe('development profile', () => {
  const named = (suffix: string) => `--tarvexbrd-dev-profile=${suffix}`;

  // The argument counts only in a development launch, and a blank one gives way to the
  // environment. The primary marker selects the folder without a suffix even though the
  // environment says "b". Spaces around the environment value are dropped, which lets " a " match
  // the argument "a". A suffix of 64 characters is still accepted.
  it.each([
    { launch: true, argv: [named('a')], env: undefined, folder: 'tarvexbrd-a' },
    { launch: true, argv: [named('a')], env: ' a ', folder: 'tarvexbrd-a' },
    { launch: true, argv: [named('__tarvexbrd_primary__')], env: 'b', folder: 'tarvexbrd' },
    { launch: true, argv: [named('  ')], env: 'b', folder: 'tarvexbrd-b' },
    { launch: false, argv: [named('a')], env: 'b', folder: 'tarvexbrd-b' },
    { launch: false, argv: [named('a')], env: undefined, folder: 'tarvexbrd' },
    { launch: false, argv: [], env: 'x'.repeat(64), folder: `tarvexbrd-${'x'.repeat(64)}` },
  ])('$argv and $env choose $folder', ({ launch, argv, env, folder }) => {
    const identity = configure({ argv, developmentLaunch: launch, env: { VR_DEV_USERDATA_SUFFIX: env } });
    expect(identity.userDataPath).toBe(at(folder));
    expect(fs.statSync(at(folder)).isDirectory()).toBe(true);
  });

  it.each([
    { argv: [named('a'), named('a')], message: 'argument must appear at most once' },
    { argv: ['--tarvexbrd-dev-profile'], message: 'argument requires a suffix' },
    { argv: [named('a')], env: 'b', message: 'argument and environment must match' },
    { argv: [named('../other')], message: 'must be 1-64 ASCII letters' },
    { argv: [], env: 'ends.', message: 'must be 1-64 ASCII letters' },
    { argv: [], env: 'x'.repeat(65), message: 'must be 1-64 ASCII letters' },
  ])('$argv and $env end the start before any folder is made', ({ argv, env, message }) => {
    // A development launch, so that the argument is examined at all. The suffix is resolved before
    // a folder is chosen or created, which is why the application data folder must still be empty
    // after the error.
    const start = () => configure({ argv, developmentLaunch: true, env: { VR_DEV_USERDATA_SUFFIX: env } });
    expect(start).toThrow(message);
    expect(fs.readdirSync(appData)).toEqual([]);
  });
});
