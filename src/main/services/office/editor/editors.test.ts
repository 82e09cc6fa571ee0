import { EventEmitter } from 'node:events';
import { mkdir, mkdtemp, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { officeChildEnv } from '../officeChildEnv.ts';
import { isDocumentOpen } from './libreOfficeEditor.ts';
import { officeKindForFile, officeKindFromArgv, officeUserDataDir } from './officeProcess.ts';
import { openFileInOffice } from './openFileInOffice.ts';
import { judgeProfile, removeProfileAfterExit, sweepLogLines, sweepOfficeProfiles } from './profileCleanup.ts';

// Restarts wait for several seconds.
vi.mock('../../../../shared/async/pause.ts', () => ({ pause: async () => {} }));

let folder: string;
let base: string;
const app = { packaged: true, resourcesPath: '/nowhere', folder: () => folder };

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'office-'));
  base = join(folder, 'Tarvexbrd Office');
});
afterAll(() => rm(folder, { recursive: true }));

test.for([
  [['--tarvexbrd-office=hwp'], 'hwp'],
  [['--tarvexbrd-office=HWP'], 'invalid'],
  [['--tarvexbrd-office=toString'], 'invalid'],
  [['--tarvexbrd-office=', '--tarvexbrd-office=hwp'], 'invalid'],
  [['a.docx'], null],
] as const)('%s starts the editor %s', ([argv, kind]) => {
  expect(officeKindFromArgv(argv)).toBe(kind);
});

test("gives an editor its own profile, and none of this process's secrets", () => {
  expect([officeKindForFile('/a/b.HWPX'), officeKindForFile('a.csv'), officeKindForFile('a.ods')]).toEqual([
    'hwp',
    'sheets',
    null,
  ]);
  expect(officeUserDataDir(app, 'docs', '/Work/A.docx')).toBe(officeUserDataDir(app, 'docs', '/work/a.DOCX'));
  expect(officeChildEnv({ LANG: 'ko', SUPABASE_ANON_KEY: 'secret', OFFICE_DESKTOP_ENABLED: '1' })).toEqual({
    LANG: 'ko',
    OFFICE_DESKTOP_ENABLED: '1',
  });
});

test("prefers the bundled editor, then LibreOffice, then the system's default program", async () => {
  const root = join(folder, 'editors');
  await mkdir(join(root, 'apps/docs/out/main'), { recursive: true });
  await writeFile(join(root, 'apps/docs/out/main/index.mjs'), '');
  const files = { word: join(folder, 'a.docx'), hangul: join(folder, 'a.hwpx') };
  for (const file of Object.values(files)) await writeFile(file, 'x');
  const started: string[][] = [];
  const child = () => Object.assign(new EventEmitter(), { unref() {} });
  const open = (filePath: string, failure = '') =>
    openFileInOffice({
      app,
      shell: { openPath: async () => failure },
      filePath,
      root,
      findLibreOffice: async () => null,
      spawn: ((_program: string, args: string[]) => {
        started.push(args);
        return child();
      }) as never,
    });
  expect(await open(files.word)).toMatchObject({ ok: true, kind: 'docs', editing: 'editor' });
  expect(started[0]?.slice(-2)).toEqual(['--tarvexbrd-office=docs', files.word]);
  expect(await open(files.hangul)).toMatchObject({ ok: true, kind: 'hwp', editing: 'button' });
  expect(await open(files.hangul, 'no program')).toEqual({ ok: false, error: 'office_not_built' });
  expect(await open(join(folder, 'gone.docx'))).toEqual({ ok: false, error: 'office_file_missing' });
});

test('keeps following LibreOffice if its process id cannot be stored', async () => {
  const copy = join(folder, 'copy');
  // A folder with the name of the file makes the write fail.
  await mkdir(join(copy, '.editor'), { recursive: true });
  for (const name of ['a.docx', '.~lock.a.docx#']) await writeFile(join(copy, name), 'x');
  const child = Object.assign(new EventEmitter(), { pid: process.pid, unref() {} });
  const opened = await openFileInOffice({
    app: { ...app, folder: () => copy },
    shell: { openPath: async () => '' },
    filePath: join(copy, 'a.docx'),
    root: folder,
    findLibreOffice: async () => 'soffice',
    spawn: (() => {
      // It may exit before the write ends.
      setImmediate(() => child.emit('exit'));
      return child;
    }) as never,
  });
  expect(opened).toMatchObject({ ok: true, editing: 'editor' });
  await (opened.ok && opened.exited);
});

test('follows a document that LibreOffice is recovering after a crash', async () => {
  const [lock, profile] = [join(folder, 'session/.~lock.text.docx#'), join(folder, 'profile')];
  await mkdir(join(profile, 'user'), { recursive: true });
  const list = (change: string, file: string) =>
    writeFile(
      join(profile, 'user/registrymodifications.xcu'),
      `<node oor:name="recovery_item_1" oor:op="${change}"><value>file:///${file}</value></node>`,
    );
  await list('replace', 'session/text.docx');
  expect(await isDocumentOpen(lock, profile)).toBe(true);
  await list('replace', 'Documents/other.docx');
  expect(await isDocumentOpen(lock, profile)).toBe(false);
  await list('remove', 'session/text.docx');
  expect(await isDocumentOpen(lock, profile)).toBe(false);
});

test('shows a write-protected file in LibreOffice, which creates no lock file for it', async () => {
  const filePath = join(folder, 'read-only/text.docx');
  const profile = join(officeUserDataDir(app, 'docs', filePath), 'user');
  for (const path of [dirname(filePath), profile]) await mkdir(path, { recursive: true });
  await writeFile(filePath, 'x', { mode: 0o400 });
  const child = Object.assign(new EventEmitter(), { unref() {} });
  let started: string[] = [];
  const opened = await openFileInOffice({
    app,
    shell: { openPath: async () => '' },
    filePath,
    root: folder,
    findLibreOffice: async () => 'soffice',
    spawn: ((_program: string, args: string[]) => {
      started = args;
      const listed = `<node oor:name="recovery_item_1" oor:op="replace"><value>file://${filePath}</value></node>`;
      void writeFile(join(profile, 'registrymodifications.xcu'), listed);
      return child;
    }) as never,
  });
  expect(started.slice(-2)).toEqual(['--view', filePath]);
  child.emit('exit');
  await (opened.ok && opened.exited);
  await rm(dirname(profile), { recursive: true });
});

test('starts LibreOffice again if it was killed while it had unsaved text', async () => {
  const filePath = join(folder, 'killed.docx');
  for (const name of ['killed.docx', '.~lock.killed.docx#']) await writeFile(join(folder, name), 'x');
  const recoveryCopy = join(officeUserDataDir(app, 'docs', filePath), 'user/backup/killed.docx_0.odt');
  await mkdir(dirname(recoveryCopy), { recursive: true });
  await writeFile(recoveryCopy, 'text');
  // An earlier version, and a document that the user has opened in the same window.
  for (const name of ['killed.bak', 'other.docx_0.odt']) await writeFile(join(dirname(recoveryCopy), name), 'x');
  let starts = 0;
  const opened = await openFileInOffice({
    app,
    shell: { openPath: async () => '' },
    filePath,
    root: folder,
    findLibreOffice: async () => 'soffice',
    spawn: (() => {
      const child = Object.assign(new EventEmitter(), { unref() {} });
      starts += 1;
      if (starts === 2) throw new Error('The memory is full.');
      // The user recovers the text in the third run.
      setImmediate(async () => {
        if (starts === 3) await rm(recoveryCopy);
        if (starts > 3) await rm(dirname(recoveryCopy), { recursive: true, force: true });
        child.emit('exit');
      });
      return child;
    }) as never,
  });
  await (opened.ok && opened.exited);
  expect(starts).toBe(3);
  await rm(officeUserDataDir(app, 'docs', filePath), { recursive: true });
});

const nameOf = (digit: string) => `docs-${digit.repeat(16)}`;
const day = 24 * 60 * 60_000;

test("removes old profiles, and keeps those that may contain a user's work", async () => {
  const old = new Date(Date.now() - 2 * day);
  const make = async (digit: string, entry: string, isFile = false) => {
    const profile = join(base, nameOf(digit));
    await mkdir(join(profile, isFile ? entry : `${entry}/deep`), { recursive: true });
    if (isFile) await writeFile(join(profile, entry, 'draft.odt'), 'text');
    await utimes(join(profile, entry), old, old);
    await utimes(profile, old, old);
  };
  await make('0', 'cache');
  await make('1', 'recovery-autosave', true);
  await make('2', 'recovery-autosave');
  await make('3', 'Tarvexbrd Office', true);
  await make('4', '.lock');
  await make('5', 'cache');
  await make('9', 'user/backup/text.docx_0.odt');
  await mkdir(join(base, nameOf('6')));
  await symlink(folder, join(base, nameOf('7')));
  await mkdir(join(base, 'docs-TOO-SHORT'));
  const results = await sweepOfficeProfiles({ app, liveDirs: new Set([join(base, nameOf('5'))]) });
  const reasons = results.map((result) => (result.remove ? 'removed' : result.reason));
  expect(reasons).toEqual([
    'removed',
    'recovery',
    'removed',
    'documents',
    'locked',
    'open',
    'recent',
    'not_a_folder',
    'recovery',
  ]);
  expect(sweepLogLines(results)[0]).toBe(
    'sweep folders=9 removed=2 recovery=2 documents=1 locked=1 open=1 recent=1 not_a_folder=1',
  );
  expect(await judgeProfile({ app, name: nameOf('6'), profileBase: folder })).toMatchObject({ reason: 'base' });
});

test('waits until an editor that has just closed releases its lock', async () => {
  const profileDir = join(base, nameOf('8'));
  await mkdir(profileDir, { recursive: true });
  await writeFile(join(profileDir, 'SingletonLock'), '');
  const waited: number[] = [];
  const pause = async (ms: number) => {
    waited.push(ms);
    if (ms === 1_500) await rm(join(profileDir, 'SingletonLock'));
  };
  expect(await removeProfileAfterExit({ app, profileDir, liveDirs: new Set(), pause })).toMatchObject({
    removed: true,
  });
  expect(waited).toEqual([500, 1_500]);
});
