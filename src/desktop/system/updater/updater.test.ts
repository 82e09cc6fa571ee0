/*
 * Exercises the updater against a local HTTP server that plays the feed, with real archives,
 * signatures, folders and child processes. `publish` builds a package, signs its description and
 * puts both into `feed`; `options` points an updater at that server and at folders under `root`.
 * The tests go through `check`, `download` and `installAfterExit` in this order, because each step
 * uses what the one before left in the updater. The last tests call `replaceProgram` directly with
 * a hand-made plan. Server, folders and feed are made anew for each test, while the key pair is
 * shared.
 */
import { spawn } from 'node:child_process';
import { createHash, generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { takeInstanceLock } from '../../application/instanceLock.ts';
import { type Release, type SignedRelease, signRelease } from './release.ts';
import { folderFingerprint, folderIdentity, replaceProgram } from './replaceProgram.ts';
import { createUpdater, type UpdaterOptions } from './updater.ts';

const keys = generateKeyPairSync('ed25519');
/**
 * Bare base64 without PEM lines, so the tests also pass through the branch of `readPublicKey` that
 * adds them.
 */
const publicKey = keys.publicKey.export({ type: 'spki', format: 'der' }).toString('base64');

let root: string;
let installFolder: string;
let server: Server;
/** The files in the feed, by path. */
let feed: Map<string, Buffer>;
/** The requested byte ranges, and the number of bytes that are sent before the connection breaks. */
let ranges: (string | undefined)[];
let breakAfter: number;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'updater-'));
  // The program gets its own folder inside `root`, because the updater puts `.program.update` and
  // `.program.previous` beside it. This way the cleanup removes them too.
  installFolder = join(root, 'program');
  await mkdir(installFolder);
  await writeFile(join(installFolder, 'version'), '1.0.0');
  feed = new Map();
  ranges = [];
  breakAfter = Number.POSITIVE_INFINITY;
  server = createServer((request, response) => {
    const content = feed.get(request.url ?? '');
    if (!content) {
      response.writeHead(404).end();
      return;
    }
    // Requests for the description are left out, so an empty list means that no package was
    // requested. A request from the start of the package is recorded as undefined.
    if (request.url?.endsWith('.zip')) ranges.push(request.headers.range);
    // "bytes=5000-" gives 5000 and status 206; without the header the start is 0 and the status
    // 200.
    const start = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    // The length promises the whole remainder even when the connection is about to break, so the
    // client can tell that the body was cut short.
    response.writeHead(start ? 206 : 200, { 'Content-Length': content.length - start });
    const end = start + breakAfter;
    if (end >= content.length) response.end(content.subarray(start));
    else response.write(content.subarray(start, end), () => response.destroy());
  });
  // Port 0 lets the system pick a free port. `options` reads it from the server, so it can be
  // called only once the server is listening.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterEach(async () => {
  // Connections that the client keeps alive would otherwise hold the server open after `close`.
  server.closeAllConnections();
  server.close();
  await rm(root, { recursive: true, force: true });
});

function options(changes: Partial<UpdaterOptions> = {}): UpdaterOptions {
  return {
    feed: `http://127.0.0.1:${(server.address() as AddressInfo).port}/desktop`,
    publicKey,
    version: '1.0.0',
    installFolder,
    userDataFolder: join(root, 'data'),
    cacheFolder: join(root, 'cache'),
    launch: { command: process.execPath, args: [join(installFolder, 'main.mjs')] },
    platform: 'test-x64',
    ...changes,
  };
}

async function publish(files: Record<string, string>, changes: Partial<Release> = {}) {
  const zip = new ZipFile();
  for (const [name, content] of Object.entries(files)) {
    // The mode includes the file type, which `unpackProgram` checks. Without compression the
    // archive is at least as long as its content; 300,000 equal letters would otherwise shrink so
    // far that the download test could not break off after 100,000 bytes.
    zip.addBuffer(Buffer.from(content), name, { mode: name.startsWith('bin/') ? 0o100755 : 0o100644, compress: false });
  }
  zip.end();
  const archive = await buffer(zip.outputStream);
  const release: Release = {
    version: '1.1.0',
    platform: 'test-x64',
    package: 'program.zip',
    size: archive.length,
    sha256: createHash('sha256').update(archive).digest('hex'),
    ...changes,
  };
  // Signed after the changes are applied, so a changed version still has a valid signature. Tests
  // that need an invalid one alter the description afterwards.
  describeRelease(signRelease(release, keys.privateKey));
  feed.set('/desktop/program.zip', archive);
  return archive;
}

function describeRelease(release: SignedRelease) {
  feed.set('/desktop/test-x64.json', Buffer.from(JSON.stringify(release)));
}

describe('the release feed', () => {
  // 0.9.9 is older although its later numbers are larger, because the first differing number
  // decides: 0 against 1. The beta is newer by its numbers, but `check` skips versions with a
  // hyphen.
  it.each([
    ['1.1.0', true],
    ['1.0.10', true],
    ['1.0.0', false],
    ['0.9.9', false],
    ['2.0.0-beta.1', false],
  ])('offers %s to 1.0.0: %s', async (version, offered) => {
    const { length } = await publish({ version }, { version });
    expect(await createUpdater(options()).check()).toEqual(offered ? { version, size: length } : null);
  });

  // Most of these changes leave the old signature in place, so it no longer fits or is missing.
  // The release for another system is signed with the right key, so only the comparison of
  // platforms can refuse it.
  it.each<[string, (release: SignedRelease) => SignedRelease]>([
    ['names another version than was signed', (release) => ({ ...release, version: '9.0.0' })],
    ['names another package', (release) => ({ ...release, sha256: '0'.repeat(64) })],
    ['is signed by a stranger', (release) => signRelease(release, generateKeyPairSync('ed25519').privateKey)],
    ['is meant for another system', (release) => signRelease({ ...release, platform: 'other-x64' }, keys.privateKey)],
    ['has no signature', ({ signature: _, ...release }) => release as SignedRelease],
    ['leads out of the feed', (release) => ({ ...release, package: '../../elsewhere.zip' })],
  ])('refuses a release when it %s', async (_, forge) => {
    await publish({ version: '1.1.0' });
    describeRelease(forge(JSON.parse(String(feed.get('/desktop/test-x64.json')))));
    const updater = createUpdater(options());
    await expect(updater.check()).rejects.toMatchObject({ code: 'update_feed_untrusted' });
    // A refused release must not stay behind as the one to download.
    await expect(updater.download(() => {})).rejects.toMatchObject({ code: 'update_not_ready' });
  });

  it('is disabled without an address or a key, and may have no release for this system', async () => {
    // Nothing has been published here, so the server answers 404, which counts as no update and
    // not as an error.
    expect(await createUpdater(options()).check()).toBeNull();
    expect(createUpdater(options({ feed: null })).feed).toBeNull();
    expect(createUpdater(options({ publicKey: null })).feed).toBeNull();
  });
});

describe('the download', () => {
  it('resumes an interrupted download, also after a restart, and downloads only once', async () => {
    const archive = await publish({ version: '1.1.0', data: 'x'.repeat(300_000) });
    breakAfter = 100_000;
    const broken = createUpdater(options());
    await broken.check();
    await expect(broken.download(() => {})).rejects.toThrow();
    const [partial = ''] = await readdir(join(root, 'cache'));
    // The length is read from the file and not assumed to be 100,000, because the client may have
    // stored fewer bytes than the server sent.
    const kept = (await readFile(join(root, 'cache', partial))).length;
    expect(kept).toBeGreaterThan(0);

    breakAfter = Number.POSITIVE_INFINITY;
    // The first round must ask for the missing rest only. The second finds the complete package in
    // the cache and must not request it at all.
    for (const start of [`bytes=${kept}-`, undefined]) {
      ranges = [];
      const percents: number[] = [];
      // A new updater remembers nothing of the earlier one, which stands for a restart, so it has
      // to call `check` again.
      const updater = createUpdater(options());
      await updater.check();
      await updater.download((percent) => percents.push(percent));
      expect(ranges).toEqual(start ? [start] : []);
      expect(percents).toEqual(percents.toSorted((a, b) => a - b));
      // The download accounts for 90 percent and unpacking for the rest, so 100 is reached only
      // after the last entry is unpacked.
      expect(percents.at(-1)).toBe(100);
    }
    expect(await readFile(join(root, 'cache', (await readdir(join(root, 'cache')))[0]!))).toEqual(archive);
  });

  it('deletes a package that does not match its signature', async () => {
    const archive = await publish({ version: '1.1.0', data: 'x'.repeat(1000) });
    // Overwrites 100 bytes in a copy. The length still matches the description, so the size alone
    // can't reveal the damage.
    feed.set('/desktop/program.zip', Buffer.from(archive).fill('y', 200, 300));
    const updater = createUpdater(options());
    await updater.check();
    await expect(updater.download(() => {})).rejects.toMatchObject({ code: 'update_package_damaged' });
    expect(() => updater.installAfterExit({ relaunch: false })).toThrow('update_not_ready');
    feed.set('/desktop/program.zip', archive);
    // Works without another `check`, because the failed download keeps the release that was found.
    // It would fail again if the damaged bytes were reused.
    await updater.download(() => {});
  });

  it('stops when it is aborted', async () => {
    await publish({ data: 'x'.repeat(5_000_000) });
    const updater = createUpdater(options());
    await updater.check();
    const abort = new AbortController();
    // Aborts at the first report of progress. The package is large, so that there is still work
    // left to stop.
    const download = updater.download(() => abort.abort(), abort.signal);
    await expect(download).rejects.toMatchObject({ name: 'AbortError' });
  });

  it.runIf(process.platform === 'linux')('does not start when the program cannot be replaced', async () => {
    await publish({ version: '1.1.0' });
    // Not even root can create a folder in /proc.
    const updater = createUpdater(options({ installFolder: '/proc/self' }));
    await updater.check();
    await expect(updater.download(() => {})).rejects.toMatchObject({ code: 'update_folder_not_writable' });
    // The folder is tested before the package is requested, so nobody waits for a download that
    // can't be installed.
    expect(ranges).toEqual([]);
  });
});

describe('the installation', () => {
  /** Runs a program that installs an update and ends with this exit code. */
  async function run(exitCode: number, copyRuntime: boolean) {
    // Lies outside the program folder, so replacing that folder can't touch it. Only the new
    // `main.mjs` writes it, which proves that the new version was started.
    const started = join(root, 'started');
    await publish({
      'main.mjs': `import { writeFileSync } from 'node:fs'; writeFileSync(${JSON.stringify(started)}, '1.1.0');`,
      'bin/tool': 'new',
    });
    // An absolute address, because the program that imports it runs from a temporary folder.
    const module = JSON.stringify(new URL('./updater.ts', import.meta.url).href);
    const program = `
      import { createUpdater } from ${module};
      const updater = createUpdater(${JSON.stringify(options({ copyRuntime }))});
      await updater.check();
      await updater.download(() => {});
      updater.installAfterExit({ relaunch: true });
      process.exit(${exitCode});`;
    await writeFile(join(installFolder, 'main.mjs'), program);
    // Missing from the package, so it shows whether the folder was replaced as a whole or left
    // alone.
    await writeFile(join(installFolder, 'only-in-the-old-version'), '');
    const process_ = spawn(process.execPath, [join(installFolder, 'main.mjs')], { stdio: 'inherit' });
    expect(await once(process_, 'exit')).toEqual([exitCode, null]);
    return started;
  }

  it.each([false, true])('replaces the program after it has ended and starts it (own runtime: %s)', async (copied) => {
    const started = await run(0, copied);
    // The installer is detached and still at work when the first process has ended, so the file is
    // polled until it appears.
    await vi.waitFor(async () => expect(await readFile(started, 'utf8')).toBe('1.1.0'));
    expect((await readdir(installFolder)).toSorted()).toEqual(['bin', 'main.mjs']);
    // Would also list a leftover `.program.update` or `.program.previous`.
    expect((await readdir(root)).toSorted()).toEqual(['cache', 'program', 'started']);
    expect(await readFile(join(root, 'cache', 'install.log'), 'utf8')).toContain('installed');
  });

  it('is skipped after a crash', async () => {
    const started = await run(1, false);
    // The exit handler returns before it creates the log, and it runs before the process ends, so
    // there is nothing to wait for.
    expect(existsSync(join(root, 'cache', 'install.log'))).toBe(false);
    expect(existsSync(started)).toBe(false);
  });

  it('is skipped if the user has started the program again', async () => {
    const secondStart = vi.fn(() => true);
    // The test process holds the lock in the same `userDataFolder` that the install plan names,
    // and so plays the restarted program.
    await takeInstanceLock(options().userDataFolder, { argv: [], workingFolder: '/' }, secondStart);
    await run(0, false);
    const log = () => readFile(join(root, 'cache', 'install.log'), 'utf8');
    await vi.waitFor(async () => expect(await log()).toContain('running again'));
    expect(secondStart).toHaveBeenCalledOnce();
    expect(await readdir(installFolder)).toContain('only-in-the-old-version');
  });

  // Identity and fingerprint are taken at the time of the call, so whatever a test changes
  // afterwards counts as a change since planning.
  async function plan() {
    const staged = join(root, 'staged');
    await mkdir(staged);
    await writeFile(join(staged, 'version'), '1.1.0');
    return {
      installed: installFolder,
      installedIdentity: await folderIdentity(installFolder),
      staged,
      stagedFingerprint: await folderFingerprint(staged),
      previous: join(root, 'previous'),
    };
  }

  it('refuses an update that was changed after its verification', async () => {
    const replacement = await plan();
    await writeFile(join(replacement.staged, 'version'), '6.6.6');
    await expect(replaceProgram(replacement)).rejects.toThrow('has changed since it was verified');
    expect(await readFile(join(installFolder, 'version'), 'utf8')).toBe('1.0.0');
  });

  it('refuses to replace a program that another update has already replaced', async () => {
    const [first, second] = [await plan(), { staged: join(root, 'second') }];
    await mkdir(second.staged);
    // Has the right fingerprint but the identity of the original folder. The first update moves
    // another folder into its place, so the identity check is what refuses this plan.
    const late = { ...first, ...second, stagedFingerprint: await folderFingerprint(second.staged) };
    await replaceProgram(first);
    await expect(replaceProgram(late)).rejects.toThrow('installed program has changed');
    expect(await readFile(join(installFolder, 'version'), 'utf8')).toBe('1.1.0');
  });

  it.runIf(existsSync('/dev/shm'))('restores the old program when the new one cannot replace it', async () => {
    const replacement = await plan();
    // A folder can't be renamed to another disk.
    const elsewhere = await mkdtemp('/dev/shm/updater-');
    try {
      const stagedFingerprint = await folderFingerprint(elsewhere);
      // EXDEV is not among the codes that are retried, so this fails at once. By then the old
      // program has already been moved away and has to be moved back.
      await expect(replaceProgram({ ...replacement, staged: elsewhere, stagedFingerprint })).rejects.toThrow('EXDEV');
      expect(await readFile(join(installFolder, 'version'), 'utf8')).toBe('1.0.0');
    } finally {
      // This folder is outside `root`, so `afterEach` does not delete it.
      await rm(elsewhere, { recursive: true });
    }
  });
});
